#pragma once

#include "FirstProjectStart.h"
#include "LiveHandoff.h"
#include "OnboardingSpotlight.h"

// The way out of onboarding: the first time the bar shows itself in a spotlight, and the first
// session starts. Where that fails, or somebody stops it, everything is as it was before.
class OnboardingCompletion {
public:
    OnboardingCompletion(const PanelServices& services, Panel& panel,
        Published<OnboardingStep>& step, FirstProjectStart& firstProject);

    // Called at the end, to close the panel for good.
    std::function<void()> onFinished = [] { };
    // Called after that when nothing else follows.
    std::function<void()> onCompleted = [] { };

    // Goes to the step that asks for a permission instead if one is missing.
    void finishOnboarding(OnboardingCompletionHandoff handoff);
    // Also ends the session that may have started. The panel stays as it is.
    void cancel();
    bool isRunning() const { return m_job.isRunning(); }

private:
    Task<> run(OnboardingCompletionHandoff handoff, std::stop_token stop);
    Task<> revealBar(std::stop_token stop);
    Task<> fadeSpotlight(std::stop_token stop);
    void giveUp(const LiveHandoffFailure& failure);
    void takeBack();

    const PanelServices m_services;
    Panel& m_panel;
    Published<OnboardingStep>& m_step;
    FirstProjectStart& m_firstProject;
    LiveHandoff m_liveHandoff;
    bool m_hasShownBar = false;
    std::unique_ptr<OnboardingSpotlight> m_spotlight;
    Observation m_compositorChanges;
    TaskSlot m_barHiding;
    TaskSlot m_job;
};
