#pragma once

#include "support/WaitUntil.h"
#include "webpanel/WebPanelHost.h"
#include "webpanel/WebPanelPage.h"

#include <unistd.h>

// The sample page's controller, for tests and benchmarks of the web panels.
class SampleController {
public:
    SampleController()
    {
        page.follow(state);
        page.on("sample/close",
            [this](const Json& payload) { actions.emplace_back("sample/close", payload); });
        page.onRequest(
            "sample/press", [this](const Json& payload, const WebPanelCompletion& completion) {
                actions.emplace_back("sample/press", payload);
                completion.succeed({{"count", 7}});
            });
    }

    QString lastAction() const { return actions.empty() ? QString() : actions.back().first; }

    Published<Json> state{Json{{"name", "Ada"}, {"steps", Json::array()}}};
    std::vector<std::pair<QString, Json>> actions;
    Settings settings;
    QuillfernAppearanceSettings appearance{settings};
    SystemClock clock;
    WebPanelPage page{"sample/state", [this] { return state(); }, appearance, clock};
};

// To be called before the application object is built. Chromium's sandbox refuses to work for root.
inline void prepareWebPanels()
{
    if (geteuid() == 0) qputenv("QTWEBENGINE_DISABLE_SANDBOX", "1");
    WebPanelEngine::prepare();
}

// The value of a script in the page.
inline QVariant evaluate(WebPanelHost& host, const QString& script)
{
    std::optional<QVariant> result;
    host.webView().page()->runJavaScript(
        script, [&result](const QVariant& value) { result = value; });
    return waitUntil([&] { return result.has_value(); }) ? *result : QVariant("no answer");
}

inline bool waitForPage(WebPanelHost& host, const QString& condition)
{
    return waitUntil([&] { return evaluate(host, "Boolean(" + condition + ")") == true; });
}

// The middle of the element that the script finds, once the page is in sight.
inline QPoint pointOf(WebPanelHost& host, const QString& element)
{
    waitForPage(host, "!('unseen' in document.documentElement.dataset)");
    const QVariantList point = evaluate(host,
        "(() => { const r = (" + element
            + ").getBoundingClientRect();"
              " return [r.x + r.width / 2, r.y + r.height / 2]; })()")
                                   .toList();
    return point.size() == 2 ? QPoint(point[0].toInt(), point[1].toInt()) : QPoint(-1, -1);
}
