#include "webpanel/WebUISchemeHandler.h"

#include <gtest/gtest.h>

TEST(WebUISchemeHandler, ServesOnlyFilesInsideTheRoot)
{
    const struct {
        QString path;
        std::optional<QString> file;
    } cases[] = {
        {"/index.html", "/x/WebUI/index.html"},
        {"/parts/../panels.js", "/x/WebUI/panels.js"},
        {"/%2e%2e/secret", "/x/WebUI/%2e%2e/secret"}, // decoded once, before
        {"/../secret", std::nullopt},
        {"/a/../../secret", std::nullopt},
        {"/../WebUI-other/index.html", std::nullopt},
        {QString("/index.html") + QChar::Null, std::nullopt},
    };
    for (const auto& [path, file] : cases)
        EXPECT_EQ(containedWebUIFileURL(path, "/x/WebUI/"), file) << path.toStdString();
}

TEST(WebUISchemeHandler, TellsTheTypeByTheExtension)
{
    const std::pair<QString, QString> cases[] = {
        {"html", "text/html"},
        {"MJS", "text/javascript"},
        {"css", "text/css"},
        {"png", "image/png"},
        {"quillfern", "application/octet-stream"},
        {"", "application/octet-stream"},
    };
    for (const auto& [extension, type] : cases) EXPECT_EQ(webUIMimeType(extension), type);
}
