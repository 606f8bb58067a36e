#pragma once

#include "GeminiLiveTodoOverlayManager.h"
#include "GeminiQuillfernOverlayManager.h"
#include "live/session/LiveSessionDisplay.h"

// Shows a live session where there is no adaptive bar. Chips need the bar.
class LiveOverlays : public LiveSessionDisplay {
public:
    LiveOverlays(
        WebPanelEngine& engine, const QuillfernAppearanceSettings& appearance, Clock& clock)
        : m_guide(engine, appearance, clock)
        , m_plan(engine, appearance, clock)
    {
    }
    void follow(const LiveSessionState& session)
    {
        m_guide.follow(session);
        m_plan.follow(session);
    }

    void show(const LiveDirective& directive) override
    {
        if (const auto* card = std::get_if<GeminiQuillfernDirective>(&directive))
            m_guide.apply(*card);
        if (const auto* plan = std::get_if<GeminiLiveTodoPlanDirective>(&directive))
            m_plan.apply(*plan);
    }
    std::optional<QString> cardText() const override { return m_guide.actionCardSummaryText(); }
    std::optional<QString> planText() const override
    {
        const auto& plan = m_plan.currentPlan();
        return plan ? std::optional(plan->summaryText()) : std::nullopt;
    }

private:
    GeminiQuillfernOverlayManager m_guide;
    GeminiLiveTodoOverlayManager m_plan;
};
