#include "AdaptiveBarWebContentController.h"

#include "bar/control/AdaptiveBarPageState.h"
#include "bar/control/AdaptiveBarPlacement.h"
#include "webpanel/PageRequests.h"

static Json lookOf(const AdaptiveBarState& state)
{
    return {toJson(state.content.mode), adaptiveBarOverlayName(state), isMenuAboveLine(state)};
}

AdaptiveBarWebContentController::AdaptiveBarWebContentController(AdaptiveBarManager& manager,
    const WebPanelEngine& engine, const AdaptiveBarTextHeight& textHeight,
    const QuillfernAppearanceSettings& appearance, Clock& clock, std::function<QSize(QSize)> resize)
    : m_manager(manager)
    , m_page(
          "adaptiveBar/state",
          [this, &manager, textHeight, resize = std::move(resize)] {
              hideGreatChange();
              const AdaptiveBarState& state = manager.state();
              AdaptiveBarPageLayout layout = pageLayout(state, textHeight);
              layout.panelSize = resize(layout.panelSize.toSize());
              return adaptiveBarPageState(
                  state, layout, manager.companion().canDiscardSessionWithoutSummary());
          },
          appearance, clock)
    , m_lastLook(lookOf(manager.state()))
{
    m_page.follow(manager.state);
    answerSurfaceActions();
    answerPromptActions();
    answerSessionActions();
    m_page.on("resize", [](const Json&) { });
    answerTextActions(m_page, engine);
}

// Another mode or cover changes the size, too. The old contents aren't to be seen in it.
void AdaptiveBarWebContentController::hideGreatChange()
{
    const Json look = lookOf(m_manager.state());
    if (std::exchange(m_lastLook, look) != look) m_page.hideUntilDrawn();
}

void AdaptiveBarWebContentController::on(const QString& type, WebPanelPage::Handler handler)
{
    m_page.on(type, [this, handler = std::move(handler)](const Json& payload) {
        handler(payload);
        m_page.sendNow();
    });
}

void AdaptiveBarWebContentController::on(
    const QString& type, void (AdaptiveBarManager::*operation)())
{
    on(type, [this, operation](const Json&) { (m_manager.*operation)(); });
}

void AdaptiveBarWebContentController::on(const QString& type, void (*rule)(AdaptiveBarState&))
{
    on(type, [this, rule](const Json&) { m_manager.change(rule); });
}

void AdaptiveBarWebContentController::answerSurfaceActions()
{
    using Manager = AdaptiveBarManager;
    on("expand", expand);
    on("minimize", &Manager::minimize);
    on("closeOverlay", &Manager::closeFromSideControl);
    on("setMinimizedTextCollapsed", [this](const Json& payload) {
        m_manager.change(setMinimizedTextCollapsed, flagIn(payload, "isCollapsed").value_or(false));
    });
    on("selectSurface", [this](const Json& payload) {
        if (const auto tab = namedValueIn<AdaptiveBarSurfaceTab>(payload, "surface"))
            m_manager.selectSurfaceFromPage(*tab);
    });

    on("previousStep", showPreviousStep);
    on("nextStep", showNextStep);
    on("jumpToStep", [this](const Json& payload) {
        if (const auto index = wholeNumberIn(payload, "index")) m_manager.change(showStep, *index);
    });
    on("previousTask", &Manager::showPreviousTask);
    on("nextTask", &Manager::showNextTask);
    on("jumpToTask", [this](const Json& payload) {
        if (const auto index = wholeNumberIn(payload, "index")) m_manager.jumpToTask(*index);
    });
    on("togglePlanExpanded", &Manager::toggleStepsExpanded);
    on("returnToPlan", &Manager::returnToPlanFromPage);
    on("performPlanTaskAction", [](const Json&) { }); // no task offers one yet

    on("setTranscriptExpanded", [this](const Json& payload) {
        m_manager.change(setTranscriptExpanded, flagIn(payload, "isExpanded").value_or(true));
    });
    on("toggleTranscriptExpanded", &Manager::toggleTranscriptExpanded);
    on("toggleScreenQuestionTranscript", &Manager::toggleScreenQuestionTranscript);
    on("startNewScreenQuestionThread",
        [this](const Json&) { m_manager.companion().startScreenQuestionThread(); });
    on("performQuickAction", [this](const Json& payload) {
        if (const auto id = namedValueIn<GeminiLiveAdaptiveBarQuickActionID>(payload, "id"))
            m_manager.performQuickAction(*id);
    });
}

void AdaptiveBarWebContentController::answerPromptActions()
{
    m_page.onRequest("sendPrompt", [this](const Json& payload, const WebPanelCompletion& done) {
        const bool isAccepted =
            m_manager.sendComposerMessage(textIn(payload, "text").value_or(QString()));
        m_manager.change(setTextPromptLineCount, 1);
        m_page.sendNow();
        done.succeed({{"accepted", isAccepted}});
    });
    on("setTextPromptLineCount", [this](const Json& payload) {
        if (const auto count = wholeNumberIn(payload, "lineCount"))
            m_manager.change(setTextPromptLineCount, *count);
    });
    on("toggleTextPromptMode", &AdaptiveBarManager::toggleTextPromptMode);
    on("toggleMinimizedTextPrompt", &AdaptiveBarManager::toggleMinimizedTextPrompt);
}

void AdaptiveBarWebContentController::answerSessionActions()
{
    using Manager = AdaptiveBarManager;
    on("startLiveSession", [this](const Json& payload) {
        if (const auto kind = namedValueIn<AdaptiveBarLiveStartKind>(payload, "kind"))
            m_manager.startLiveSession(*kind);
    });
    on("toggleLiveSession", &Manager::toggleLiveSession);
    on("continueLostSession", &Manager::continueLostSession);
    on("signInAgain", &Manager::signInAgain);
    on("toggleLiveStartChooser", &Manager::toggleLiveStartChooser);
    on("dismissLiveStartChooser", &Manager::dismissLiveStartChooser);
    on("openProjectHistory", &Manager::openProjectHistory);
    on("openProjectTemplates", &Manager::openProjectTemplates);
    on("openProjectRoute", &Manager::openProjectRoute);
    on("setListeningActive", [this](const Json& payload) {
        m_manager.companion().setListeningActive(
            flagIn(payload, "isActive").value_or(false), "adaptive_bar");
    });

    on("summarizeAndEnd", &Manager::summarizeAndEndLiveSession);
    on("discardWithoutSummary", &Manager::discardLiveSessionWithoutSummary);
    on("cancelEndConfirm", cancelEndLiveSessionConfirmation);
    on("keepRunning", [this](const Json&) { m_manager.liveSession().recordUserActivity(); });
    on("endFromIdle", [this](const Json&) { m_manager.companion().stopSession(); });
    on("dismissSummary", dismissSessionSummary);
}
