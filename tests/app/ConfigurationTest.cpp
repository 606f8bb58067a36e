#include "app/Configuration.h"

#include <gtest/gtest.h>

namespace {

QProcessEnvironment environment(const std::map<QString, QString>& variables)
{
    QProcessEnvironment result;
    for (const auto& [name, value] : variables) result.insert(name, value);
    return result;
}

TEST(Configuration, WebsiteFollowsTheEnvironment)
{
    const QString hosted = Configuration().website.toString();
    const QString local = "http://127.0.0.1:8787";
    const struct {
        QString baseURL;
        QString target;
        QString website;
    } cases[] = {
        {"", "", hosted},
        {" https://other.example/sub// \n", "local", "https://other.example/sub"},
        {" \n", " /LocalHost/ ", local},
        {"", "Development", local},
        {"", "production", hosted},
        {"", "elsewhere", hosted},
        {"http://[broken", "local", hosted},
        {"//", "local", hosted},
    };
    for (const auto& [baseURL, target, website] : cases)
        EXPECT_EQ(websiteBaseURL(environment({{"QUILLFERN_WEBSITE_BASE_URL", baseURL},
                                     {"QUILLFERN_WEBSITE_TARGET", target}}))
                      .toString(),
            website)
            << qPrintable(baseURL + target);
}

TEST(Configuration, ServiceFollowsTheEnvironment)
{
    const QString hosted = Configuration().api.toString();
    const QString local = "http://127.0.0.1:54321/functions/v1/quillfern-api";
    const struct {
        QString baseURL;
        QString target;
        QString api;
    } cases[] = {
        {"", "", hosted},
        {" https://other.example/api/ ", "local", "https://other.example/api"},
        {" \n", " /LocalHost/ ", local},
        {"", "remote", hosted},
        {"", "elsewhere", hosted},
        {"http://127.0.0.1:1/api", "", "http://127.0.0.1:1/api"},
        {"http://other.example/api", "", hosted},
        {"https://", "dev", local},
    };
    for (const auto& [baseURL, target, api] : cases)
        EXPECT_EQ(apiBaseURL(environment({{"QUILLFERN_API_BASE_URL", baseURL},
                                 {"QUILLFERN_API_TARGET", target}}))
                      .toString(),
            api)
            << qPrintable(baseURL + target);
}

TEST(Configuration, KeysOfTheUserOnlyGoToProvidersByASafeRoad)
{
    const QString standard = Configuration().gemini.toString();
    const std::pair<QString, QString> cases[] = {
        {"", standard},
        {"http://127.0.0.1:54321/", "http://127.0.0.1:54321"},
        {"http://localhost:1", "http://localhost:1"},
        {"https://proxy.example", "https://proxy.example"},
        {"http://proxy.example", standard},
        {"http://127.0.0.1.proxy.example", standard},
        {"proxy.example", standard},
    };
    for (const auto& [text, address] : cases)
        EXPECT_EQ(geminiBaseURL(environment({{"QUILLFERN_GEMINI_URL", text}})).toString(), address)
            << qPrintable(text);
}

}
