#include "TextActions.h"

#include "WebPanelEngine.h"
#include "live/values/LenientValues.h"

#include <QClipboard>
#include <QGuiApplication>

void answerTextActions(WebPanelPage& page, const WebPanelEngine& engine)
{
    page.on("copyText", [](const Json& payload) {
        const auto text = textValue(payload, {"text"});
        if (text && !text->isEmpty()) QGuiApplication::clipboard()->setText(*text);
    });
    page.on("openLink", [&engine](const Json& payload) {
        if (const auto url = textValue(payload, {"url"})) engine.openLink(QUrl(*url));
    });
}
