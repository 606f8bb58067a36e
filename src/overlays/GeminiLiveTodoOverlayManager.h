#pragma once

#include "LiveOverlayWindow.h"
#include "live/values/TodoPlan.h"

// Shows the model's todo plan.
class GeminiLiveTodoOverlayManager {
public:
    GeminiLiveTodoOverlayManager(
        WebPanelEngine& engine, const QuillfernAppearanceSettings& appearance, Clock& clock);

    // To be called once.
    void follow(const LiveSessionState& session);
    void apply(const GeminiLiveTodoPlanDirective& directive);
    void hide();
    const std::optional<GeminiLiveTodoPlan>& currentPlan() const { return m_plan; }

private:
    Json pageState() const;

    std::optional<GeminiLiveTodoPlan> m_plan;
    WebPanelPage m_page;
    LiveOverlayWindow m_window;
    std::vector<Observation> m_observations;
};
