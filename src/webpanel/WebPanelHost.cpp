#include "WebPanelHost.h"

#include "TextMenu.h"
#include "WebPanelBridge.h"
#include "base/Failure.h"
#include "base/JsonText.h"

#include <QGuiApplication>
#include <QWebEngineNewWindowRequest>
#include <QWebEngineScript>
#include <QWebEngineScriptCollection>

namespace {
class PanelPage : public QWebEnginePage {
public:
    using QWebEnginePage::QWebEnginePage;

private:
    bool acceptNavigationRequest(const QUrl& url, NavigationType, bool isMainFrame) override
    {
        return isMainFrame && isPanelAddress(url);
    }
};

std::vector<QRectF> rectanglesIn(const Json& payload, const char* key)
{
    std::vector<QRectF> rectangles;
    const auto list = payload.find(key);
    if (list == payload.end() || !list->is_array()) return rectangles;
    for (const Json& item : *list) {
        const auto side = [&item](const char* name) { return fromJson<double>(item.at(name)); };
        try {
            rectangles.emplace_back(side("x"), side("y"), side("width"), side("height"));
        } catch (const std::exception&) {
            // Not a rectangle: the others still count.
        }
    }
    return rectangles;
}
}

// A page that takes longer comes back as it is.
static constexpr std::chrono::seconds longestPainting(1);

void WebPanelCompletion::succeed(const Json& value) const { m_reply(jsonText(value), {}); }

void WebPanelCompletion::fail(const std::exception& error) const
{
    m_reply({}, failureText(error));
}

WebPanelHost::WebPanelHost(WebPanelEngine& engine, const QString& surface,
    WebPanelActionHandler& actionHandler, std::unique_ptr<WindowDragRegionView> dragOverlay)
    : m_engine(engine)
    , m_surface(surface)
    , m_actionHandler(&actionHandler)
    , m_bridge(std::make_unique<WebPanelBridge>(
          [this](int id, const QString& text) { receive(id, text); }))
    , m_dragOverlay(std::move(dragOverlay))
{
    m_channel.registerObject("bridge", m_bridge.get());
    openPage({bridgeScript()});
    setFocusProxy(&webView());
    offerTextMenu(webView());
    m_comeBack.setSingleShot(true);
    m_comeBack.callOnTimeout([this] {
        webView().move(0, 0);
        // Qt was told the field's place when it got the focus, which may have been out of sight.
        if (webView().hasFocus()) QGuiApplication::inputMethod()->setInputItemTransform({});
        refreshHover();
        m_page->runJavaScript("window.__quillfernComeIntoSight?.("
            + placeForPage(mapFromGlobal(QCursor::pos())) + ");");
    });
    m_dragOverlay->setParent(this);
    m_dragOverlay->raise();
    follow(*m_dragOverlay);
    actionHandler.connectTo(*this);
}

void WebPanelHost::openPage(const QList<QWebEngineScript>& scripts)
{
    auto page = std::make_unique<PanelPage>(&m_engine.profile());
    page->setBackgroundColor(Qt::transparent);
    page->scripts().insert(scripts);
    page->setWebChannel(&m_channel, QWebEngineScript::MainWorld);
    QObject::connect(page.get(), &QWebEnginePage::newWindowRequested,
        [this](const QWebEngineNewWindowRequest& request) {
            if (request.isUserInitiated()) m_engine.openLink(request.requestedUrl());
        });
    // Not at once: the view is still dealing with the end of the process.
    QObject::connect(
        page.get(), &QWebEnginePage::renderProcessTerminated, this, [this](auto, int exitCode) {
            qWarning("The page of the panel %s has crashed with code %d.", qPrintable(m_surface),
                exitCode);
            later(this, [this] { loadAgain(); });
        });
    webView().setPage(page.get());
    m_page = std::move(page);
}

WebPanelHost::~WebPanelHost()
{
    onHoverChanged = nullptr; // its owner may be half gone
    onKeyboardWanted = nullptr;
    tearDown();
}

void WebPanelHost::load()
{
    m_hasGivenUp = false;
    m_engine.longTexts().forget(this);
    m_page->load(QUrl("app://webui/index.html?surface=" + m_surface));
}

void WebPanelHost::sendMessage(const QString& type, const Json& payload)
{
    sendMessageText(type, jsonText(payload));
}

void WebPanelHost::sendMessageText(const QString& type, const QByteArray& jsonPayload)
{
    const QByteArray message =
        "{\"type\":" + jsonText(toJson(type)) + ",\"payload\":" + jsonPayload + "}";
    if (LongTexts::isLong(message)) {
        m_page->runJavaScript("window.__quillfernReceiveAt?.('" + addressFor(message) + "');");
    } else {
        m_page->runJavaScript("window.__quillfernReceive?.(" + QString::fromUtf8(message) + ");");
    }
    if (!areContentsVisible()) askForPainted();
}

QString WebPanelHost::addressFor(const QByteArray& text)
{
    return m_engine.longTexts().addressFor(text, this);
}

void WebPanelHost::tearDown()
{
    stopTracking();
    m_bridge->close();
    m_engine.longTexts().forget(this);
    m_page->triggerAction(QWebEnginePage::Stop);
}

void WebPanelHost::setHasRim(bool hasRim)
{
    const QString script = QString("document.documentElement?.toggleAttribute('data-opaque', %1);")
                               .arg(hasRim ? "false" : "true");
    QWebEngineScript onLoad; // there is no document element before
    onLoad.setInjectionPoint(QWebEngineScript::DocumentReady);
    onLoad.setWorldId(QWebEngineScript::MainWorld);
    onLoad.setSourceCode(script);
    onLoad.setName("rim");
    for (const QWebEngineScript& last : m_page->scripts().find(onLoad.name()))
        m_page->scripts().remove(last);
    m_page->scripts().insert(onLoad);
    // An empty page would get a process of its own for this, and keep it.
    if (!m_page->url().isEmpty()) m_page->runJavaScript(script);
}

void WebPanelHost::setPaper(const QColor& paper)
{
    m_paper = paper;
    window()->update();
}

void WebPanelHost::setContentsVisible(bool isVisible)
{
    if (!isVisible) {
        m_page->runJavaScript("document.documentElement.dataset.waiting = '';"
                              "document.documentElement.dataset.unseen = '';");
        m_comeBack.stop();
        webView().move(0, 10000); // a hidden view wouldn't draw
        window()->repaint(); // before it gets another size
        askForPainted();
    } else if (!areContentsVisible() && !m_comeBack.isActive()) {
        m_page->runJavaScript("delete document.documentElement.dataset.waiting;");
        if (this->isVisible())
            m_comeBack.start(m_isPainted ? std::chrono::seconds(0) : longestPainting);
    }
}

void WebPanelHost::askForPainted()
{
    m_isPainted = false;
    m_page->runJavaScript(QString("window.__quillfernTellPainted?.(%1, %2, %3);")
            .arg(++m_askedForPainted)
            .arg(width())
            .arg(height()));
}

// After a menu the page wouldn't be told that its window has no keyboard any more.
void WebPanelHost::clearFocus()
{
    m_page->runJavaScript("document.activeElement?.blur(); dispatchEvent(new Event('blur'));");
}

void WebPanelHost::deselect() { m_page->runJavaScript("window.__quillfernDeselect?.();"); }

void WebPanelHost::takeFocus(Qt::FocusReason reason)
{
    m_page->runJavaScript("window.__quillfernHasKeyboard?.();");
    webView().clearFocus();
    webView().setFocus(reason);
}

void WebPanelHost::click(QPoint place)
{
    m_page->runJavaScript("window.__quillfernClickAt?.(" + placeForPage(place) + ");");
}

void WebPanelHost::resizeEvent(QResizeEvent* event)
{
    NativeHoverTrackingView::resizeEvent(event);
    m_dragOverlay->setGeometry(rect());
    m_dragOverlay->updateHitRegion(); // which may go by the size
    if (!areContentsVisible()) askForPainted();
}

void WebPanelHost::showEvent(QShowEvent*)
{
    if (m_hasGivenUp) replacePage();
    if (areContentsVisible()) return;
    askForPainted();
    setContentsVisible(true);
}

// The next time the page would first show its last picture: an earlier state, and the row that was
// below the pointer.
void WebPanelHost::hideEvent(QHideEvent* event)
{
    NativeHoverTrackingView::hideEvent(event);
    setContentsVisible(false);
}

// All panels share the process, and a page that ends it would do so again and again.
void WebPanelHost::loadAgain()
{
    if (!m_bridge->isOpen()) return;
    if (onKeyboardWanted) onKeyboardWanted(false);
    std::erase_if(m_recentDeaths, [](const auto& minute) { return minute.hasExpired(); });
    m_recentDeaths.emplace_back(std::chrono::minutes(1));
    constexpr int mostInAMinute = 3;
    m_hasGivenUp = m_recentDeaths.size() > mostInAMinute;
    if (!m_hasGivenUp) return replacePage();
    qWarning("The page of the panel %s keeps crashing.", qPrintable(m_surface));
}

// The old page would come back too, but now and then without its scripts.
void WebPanelHost::replacePage()
{
    openPage(m_page->scripts().toList());
    load();
}

void WebPanelHost::receive(int id, const QString& text)
{
    const WebPanelCompletion completion([this, id, bridge = QPointer(m_bridge.get())](
                                            const QByteArray& value, const QString& error) {
        if (!bridge || !bridge->isOpen()) return;
        if (LongTexts::isLong(value))
            bridge->replyWithTextAt(id, addressFor(value));
        else
            bridge->reply(id, QString::fromUtf8(value), error);
    });
    try {
        // A script can leave our pages without asking, and the page there would still have the
        // channel.
        if (!isPanelAddress(m_page->url())) throw WebPanelError::invalidMessage();

        const Json message = Json::parse(text.toStdString(), nullptr, false);
        if (!message.is_object() || !message.contains("type") || !message["type"].is_string())
            throw WebPanelError::invalidMessage();
        const auto type = fromJson<QString>(message["type"]);
        Json payload = message.value("payload", Json::object());
        if (!payload.is_object()) payload = Json::object();

        if (type == "dragRegions") {
            applyDragRegions(payload);
            completion.succeed();
        } else if (type == "painted") {
            m_isPainted = payload.at("number") == m_askedForPainted;
            if (m_isPainted && m_comeBack.isActive()) m_comeBack.start(0);
            completion.succeed();
        } else if (type == "news") {
            m_news.tell(fromJson<QString>(payload.at("words")));
            completion.succeed();
        } else if (type == "keyboard") {
            if (onKeyboardWanted) onKeyboardWanted(fromJson<bool>(payload.at("isWanted")));
            completion.succeed();
        } else if (m_actionHandler) {
            m_actionHandler->handleWebPanelAction(type, payload, completion);
        } else {
            throw WebPanelError::invalidMessage();
        }
    } catch (const std::exception& error) {
        completion.fail(error);
    }
}

void WebPanelHost::applyDragRegions(const Json& payload)
{
    m_dragOverlay->setRegions(rectanglesIn(payload, "drag"), rectanglesIn(payload, "noDrag"));
}
