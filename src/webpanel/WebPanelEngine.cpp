#include "WebPanelEngine.h"

#include "StillPointer.h"
#include "platform/AssistiveTechnology.h"
#include "platform/DesktopHabits.h"

#include <QFile>
#include <QQuickWindow>
#include <QWebEngineScript>
#include <QWebEngineUrlScheme>

namespace {
constexpr char scheme[] = "app";
constexpr char openGL[] = "QT_XCB_GL_INTEGRATION";
constexpr char flags[] = "QTWEBENGINE_CHROMIUM_FLAGS";
// By itself Chromium shows screen readers an empty window.
constexpr char showToReaders[] = " --force-renderer-accessibility";
// Nor does it ask the desktop about this.
constexpr char reduceMotion[] = "--force-prefers-reduced-motion";

// Pages have no business with the network.
class PagesOnly : public QWebEngineUrlRequestInterceptor {
    void interceptRequest(QWebEngineUrlRequestInfo& request) override
    {
        const QString requested = request.requestUrl().scheme();
        request.block(requested != scheme && requested != "data");
    }
};

QString resource(const QString& path)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) qFatal("%s is not built in", qPrintable(path));
    return QString::fromUtf8(file.readAll());
}

}

QWebEngineScript bridgeScript()
{
    QWebEngineScript script;
    script.setInjectionPoint(QWebEngineScript::DocumentCreation);
    script.setWorldId(QWebEngineScript::MainWorld);
    script.setRunsOnSubFrames(false);
    // The empty page before ours would take an answer that is meant for it.
    script.setSourceCode("(() => { if (location.protocol !== 'app:') return;"
        + resource(":/qtwebchannel/qwebchannel.js") + resource(":/webpanel/bridge.js")
        + resource(":/webpanel/focus.js") + resource(":/webpanel/hover.js")
        + QString("const doubleClickTime = %1, reach = %2;")
            .arg(StillPointer::doubleClickTime().count())
            .arg(StillPointer::reach)
        + resource(":/webpanel/clicks.js") + resource(":/webpanel/painted.js")
        + (qgetenv(flags).contains(showToReaders) ? resource(":/webpanel/news.js") : QString())
        + "})();");
    return script;
}

void WebPanelEngine::prepare()
{
    QWebEngineUrlScheme app(scheme);
    app.setSyntax(QWebEngineUrlScheme::Syntax::Host);
    app.setFlags(QWebEngineUrlScheme::SecureScheme | QWebEngineUrlScheme::CorsEnabled);
    QWebEngineUrlScheme::registerScheme(app);

    // Pages as small as ours are painted as fast without OpenGL, whose libraries take 70 MB and a
    // third of the start.
    QQuickWindow::setSceneGraphBackend("software");
    qputenv(openGL, "none");

    // Panels share one process, which saves 10 MB for each.
    qputenv(flags, qgetenv(flags) + " --process-per-site");
    if (isAssistiveTechnologyInUse()) qputenv(flags, qgetenv(flags) + showToReaders);
    if (areAnimationsSwitchedOff()) qputenv(flags, qgetenv(flags) + ' ' + reduceMotion);
}

bool WebPanelEngine::isMotionReduced() { return qgetenv(flags).contains(reduceMotion); }

WebPanelEngine::WebPanelEngine(
    const QString& webRoot, std::function<void(const QUrl&)> openInBrowser)
    : m_openInBrowser(std::move(openInBrowser))
    , m_schemeHandler(webRoot)
    , m_interceptor(std::make_unique<PagesOnly>())
{
    qunsetenv(openGL); // the browser that a link starts may need it
    m_profile.setHttpCacheType(QWebEngineProfile::NoCache);
    m_profile.installUrlSchemeHandler(scheme, &m_schemeHandler);
    m_profile.setUrlRequestInterceptor(m_interceptor.get());
}

void WebPanelEngine::openLink(const QUrl& url) const
{
    if (url.scheme() == "http" || url.scheme() == "https") m_openInBrowser(url);
}

bool isPanelAddress(const QUrl& url) { return url.scheme() == scheme && url.host() == "webui"; }
