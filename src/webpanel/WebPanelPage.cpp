#include "WebPanelPage.h"

#include "WebPanelHost.h"
#include "app/WebUILocale.h"
#include "base/JsonText.h"
#include "live/values/LenientValues.h"

WebPanelPage::WebPanelPage(QString stateMessage, std::function<Json()> state,
    const QuillfernAppearanceSettings& appearance, Clock& clock)
    : m_stateMessage(std::move(stateMessage))
    , m_gatherState(std::move(state))
    , m_appearance(appearance)
    , m_send(clock,
          [this] {
              if (isVisible()) sendNow();
          })
    , m_showAtLast(clock, [this] { showContents(); })
{
    follow(appearance.mode);
    onRequest("ready", [this](const Json&, const WebPanelCompletion& completion) {
        m_waiting.push_back(completion);
        answerReady();
    });
    on("contentReady", [this](const Json& payload) {
        const auto version = lenientInteger(payload, "version", OuterSpace::Refused);
        if (version >= m_awaitedVersion) showContents();
    });
}

void WebPanelPage::setPart(const QString& key, QByteArray json)
{
    m_parts[key] = {.json = std::move(json)};
    m_hasNewParts = true;
    answerReady();
    stateChanged();
}

void WebPanelPage::answerReady()
{
    const auto isMissing = [](const auto& part) { return part.second.json.isEmpty(); };
    if (m_waiting.empty() || std::ranges::any_of(m_parts, isMissing)) return;
    for (auto& [key, part] : m_parts) part.address.clear(); // it may be another page
    m_hasNewParts = false;
    Json state = gather();
    m_lastState = state;
    state["version"] = ++m_version;
    const QByteArray text = textOf(std::move(state));
    for (const auto& completion : std::exchange(m_waiting, {})) completion.succeedWithText(text);
}

void WebPanelPage::stateChanged()
{
    // Most changes come in bursts. The first one counts, so that a steady stream is shown, too.
    if (isVisible()) m_send.scheduleNoLaterThan(std::chrono::milliseconds(24));
}

bool WebPanelPage::isVisible() const { return m_host && m_host->isVisible(); }

void WebPanelPage::sendNow()
{
    m_send.cancel();
    if (!m_host || !m_lastState) return;
    Json state = gather();
    if (state == *m_lastState && !m_hasNewParts) return;
    if (m_lookKey && state[*m_lookKey] != (*m_lastState)[*m_lookKey]) hideUntilDrawn();
    m_lastState = state;
    m_hasNewParts = false;
    state["version"] = m_version + 1;
    if (onSending) onSending(state);
    ++m_version;
    m_host->sendMessageText(m_stateMessage, textOf(state));
}

void WebPanelPage::hideUntilDrawn()
{
    m_awaitedVersion = m_version + 1;
    m_showAtLast.schedule(std::chrono::milliseconds(350));
    m_host->setContentsVisible(false);
}

void WebPanelPage::showContents()
{
    m_showAtLast.cancel();
    if (onDrawn) onDrawn();
    if (m_host) m_host->setContentsVisible(true);
}

void WebPanelPage::on(const QString& type, Handler handler)
{
    onRequest(type,
        [handler = std::move(handler)](const Json& payload, const WebPanelCompletion& completion) {
            handler(payload);
            completion.succeed();
        });
}

void WebPanelPage::onRequest(const QString& type, RequestHandler handler)
{
    m_handlers[type] = std::move(handler);
}

void WebPanelPage::handleWebPanelAction(
    const QString& type, const Json& payload, const WebPanelCompletion& completion)
{
    const auto handler = m_handlers.find(type);
    if (handler == m_handlers.end()) throw WebPanelError::unknownAction(type);
    handler->second(payload, completion);
}

void WebPanelPage::connectTo(WebPanelHost& host)
{
    m_host = &host;
    m_lastState.reset();
    m_waiting.clear();
    host.installEventFilter(this);
    m_paper = m_appearance.mode.observe([this](auto mode) {
        if (m_host) m_host->setPaper(panelPaperColor(mode));
    });
}

// What changed while the page was hidden goes out before its window is on the screen.
bool WebPanelPage::eventFilter(QObject* watched, QEvent* event)
{
    // In this order: a host that is being destroyed has events, too, but is none any more.
    if (event->type() == QEvent::Show && watched == m_host) sendNow();
    return WebPanelActionHandler::eventFilter(watched, event);
}

Json WebPanelPage::gather() const
{
    Json state = m_gatherState();
    state["appearanceMode"] = toJson(m_appearance.mode());
    state["locale"] = toJson(preferredWebUILocale());
    return state;
}

QByteArray WebPanelPage::textOf(Json state)
{
    QByteArray shortParts;
    for (auto& [key, part] : m_parts) {
        if (!LongTexts::isLong(part.json)) {
            shortParts += "," + jsonText(toJson(key)) + ":" + part.json;
        } else {
            if (part.address.isEmpty()) part.address = m_host->addressFor(part.json);
            state["longParts"][key.toStdString()] = toJson(part.address);
        }
    }
    QByteArray text = jsonText(state);
    text.chop(1); // the brace
    return text + shortParts + "}";
}
