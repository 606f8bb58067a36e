#pragma once

#include "LaunchSurface.h"
#include "OnboardingStarterSessions.h"
#include "Panel.h"
#include "PanelServices.h"

// What the user has chosen as the first project, by the ids of the starter sessions.
struct FirstProject {
    std::optional<QString> selectedID; // chosen last
    std::optional<QString> startingID; // until its session runs, or it has failed
    std::optional<QString> errorMessage;

    bool isStarting() const { return startingID.has_value(); }
    bool operator==(const FirstProject&) const = default;
};

bool isBusy(const GeminiLiveSessionStatus& status);
// For somebody who has to end the running session first.
QString endCurrentSessionText();

// Prepares the first project that the user chooses on the last page, and hands it on.
class FirstProjectStart {
public:
    FirstProjectStart(
        const PanelServices& services, const Panel& panel, Published<OnboardingStep>& step);

    PublishedBy<FirstProjectStart, FirstProject> project;

    // Called when the selected project is ready for its session. Then call finish().
    std::function<void()> onPrepared = [] { };

    bool canStart() const;
    void start(const QString& id);
    // Stops a start that has become impossible. To be called when something has changed.
    void check();
    void cancel();
    void finish(const std::optional<QString>& errorMessage = {});
    void forgetChoice();

private:
    bool isLiveBusy() const;
    Task<> prepare(QString slug, std::stop_token stop);
    void handOver();

    const PanelServices m_services;
    const Panel& m_panel;
    Published<OnboardingStep>& m_step;
    bool m_isHandedOver = false;
    TaskSlot m_preparation;
};
