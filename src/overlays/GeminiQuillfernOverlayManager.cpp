#include "GeminiQuillfernOverlayManager.h"

using Phase = GeminiLiveInteractionPhase;

GeminiQuillfernOverlayManager::GeminiQuillfernOverlayManager(
    WebPanelEngine& engine, const QuillfernAppearanceSettings& appearance, Clock& clock)
    : m_page(
          "liveGuide/state", [this] { return pageState(); }, appearance, clock)
    , m_window(engine, "live-guide", m_page, LiveOverlayWindow::Corner::Bottom)
{
}

void GeminiQuillfernOverlayManager::follow(const LiveSessionState& session)
{
    m_session = &session;
    m_page.follow(session.interactionPhase, session.conversationTranscriptEntries);
    m_observations = {
        session.sharedScreen.observe([this](const auto& screen) { m_window.setScreen(screen); }),
        session.interactionPhase.observe([this](Phase phase) {
            if (phase == Phase::Idle) m_card = std::nullopt;
            m_window.setVisible(phase != Phase::Idle);
        })};
}

void GeminiQuillfernOverlayManager::apply(const GeminiQuillfernDirective& directive)
{
    m_card = directive.shouldHidePanel ? std::nullopt : std::optional(directive);
    m_page.stateChanged();
}

std::optional<QString> GeminiQuillfernOverlayManager::actionCardSummaryText() const
{
    if (!m_card) return std::nullopt;
    QStringList lines;
    for (const auto* text : {&m_card->titleText, &m_card->bodyText, &m_card->linkTitleText,
             &m_card->linkURLText, &m_card->copyableTitleText, &m_card->copyableText})
        if (*text && !(*text)->isEmpty()) lines << **text;
    return lines.isEmpty() ? std::nullopt : std::optional(lines.join('\n'));
}

// The state of the page's frond
static const char* frondState(Phase phase)
{
    switch (phase) {
    case Phase::Idle:
        return "ready";
    case Phase::Listening:
        return "listening";
    case Phase::Speaking:
        return "speaking";
    case Phase::Connecting:
    case Phase::Thinking:
    case Phase::Searching:
        break;
    }
    return "thinking";
}

Json GeminiQuillfernOverlayManager::pageState() const
{
    if (!m_session) return Json::object();
    const Phase phase = m_session->interactionPhase();
    Json state = {{"frond", frondState(phase)}, {"phaseText", toJson(titleText(phase))}};
    const auto& entries = m_session->conversationTranscriptEntries();
    state["newestText"] = entries.empty() ? Json() : toJson(entries.back().text);
    const GeminiQuillfernDirective card = m_card.value_or(GeminiQuillfernDirective());
    state["card"] = {{"titleText", toJson(card.titleText)}, {"bodyText", toJson(card.bodyText)},
        {"linkTitleText", toJson(card.linkTitleText)}, {"linkURL", toJson(card.linkURLText)},
        {"copyableTitleText", toJson(card.copyableTitleText)},
        {"copyableText", toJson(card.copyableText)}};
    return state;
}
