#include "GeminiLiveTodoOverlayManager.h"

GeminiLiveTodoOverlayManager::GeminiLiveTodoOverlayManager(
    WebPanelEngine& engine, const QuillfernAppearanceSettings& appearance, Clock& clock)
    : m_page(
          "livePlan/state", [this] { return pageState(); }, appearance, clock)
    , m_window(engine, "live-plan", m_page, LiveOverlayWindow::Corner::Top)
{
}

void GeminiLiveTodoOverlayManager::follow(const LiveSessionState& session)
{
    m_observations = {
        session.sharedScreen.observe([this](const auto& screen) { m_window.setScreen(screen); }),
        session.interactionPhase.observe([this](GeminiLiveInteractionPhase phase) {
            if (phase == GeminiLiveInteractionPhase::Idle) hide();
        })};
}

void GeminiLiveTodoOverlayManager::apply(const GeminiLiveTodoPlanDirective& directive)
{
    if (directive.shouldHidePlan || !directive.plan) return hide();
    m_plan = directive.plan;
    m_page.sendNow();
    m_window.setVisible(true);
}

void GeminiLiveTodoOverlayManager::hide()
{
    m_plan = std::nullopt;
    m_window.setVisible(false);
}

Json GeminiLiveTodoOverlayManager::pageState() const
{
    const GeminiLiveTodoPlan plan = m_plan.value_or(GeminiLiveTodoPlan());
    Json tasks = Json::array();
    for (const GeminiLiveTodoTask& task : plan.tasks) {
        const bool isActive = task.id == plan.activeTaskID;
        tasks.push_back(
            {{"status", toJson(isActive ? GeminiLiveTodoTaskStatus::Active : task.status)},
                {"title", toJson(task.labelText)}, {"detail", toJson(task.detailText)}});
    }
    return {{"titleText", toJson(plan.titleText)}, {"tasks", tasks}};
}
