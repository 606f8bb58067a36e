#pragma once

#include "TalkCompanion.h"
#include "bar/windows/AdaptiveBarWindows.h"
#include "live/inputs/keys/GeminiLiveShortcutMonitor.h"

// Shows the session in the adaptive bar.
class BarDisplay : public LiveSessionDisplay {
public:
    void setBar(AdaptiveBarManager& bar) { m_bar = &bar; }

    void show(const LiveDirective& directive) override
    {
        std::visit([this](const auto& one) { apply(one); }, directive);
    }
    void apply(const GeminiQuillfernDirective& card) { m_bar->change(applyGuideDirective, card); }
    void apply(const GeminiLiveTodoPlanDirective& plan)
    {
        m_bar->change(applyTodoPlanDirective, plan, PlanOrigin::Live);
    }
    void apply(const GeminiLiveAdaptiveBarQuickActionsDirective& chips)
    {
        m_bar->change(applyQuickActions, chips);
    }
    std::optional<QString> cardText() const override;
    std::optional<QString> planText() const override;

private:
    AdaptiveBarManager* m_bar = nullptr;
};

// The bar with all that it needs beside a session. It is shown at once.
class TalkBar {
public:
    struct Services {
        LiveSessionManager& session;
        TalkCompanion& companion;
        BarDisplay& display;
        WebPanelEngine& engine;
        const QuillfernAppearanceSettings& appearance;
        const ChallengeMilestoneManager& challenges;
        QuillfernAnalytics& analytics;
        Notifications& notifications;
        Settings& settings; // keep the bar's place
        Clock& clock;
    };
    explicit TalkBar(const Services& services);

private:
    GeminiLiveShortcutMonitor m_shortcuts;
    QuillfernProjectStore m_projects; // stays empty
    const ProjectAtWork m_atWork;
    const QuillfernPalette m_palette;
    AdaptiveBarManager m_manager;
    AdaptiveBarWindows m_windows;
};
