#pragma once

#include "CompanionPermissions.h"
#include "CompanionProjects.h"
#include "SessionRecorder.h"

// What a start does with the working plan.
enum class LiveStartPlanMode {
    FreshUnlessPlanned, // keeps it where the selected project's plan is still to do
    KeepCurrentPlan,
    RestoreProjectPlan // takes the selected project's
};

// Starts live sessions in a project, and ends them.
class LiveMode {
public:
    struct Services {
        const BetaAccessManager& account;
        CompanionMemory& memory;
        CompanionStorage& storage;
        LiveSessionManager& session;
        const GeminiLiveShortcutMonitor& shortcuts;
        AdaptiveBarManager& bar;
        AdaptiveBarWindowManager& barWindows;
        const CompanionPermissions& permissions;
        SessionRecorder& recorder;
        CompanionProjects& projects;
        Clock& clock;
    };
    explicit LiveMode(const Services& services) : m_services(services) { }

    // Called before a session starts, and before the user's session is stopped or discarded.
    std::function<void()> onStarting = [] { };
    std::function<void()> onStopping = [] { };

    enum class WhenRunning { Refuse, Restart };
    // In the selected project. One that was made for this session alone is given as `madeForIt`.
    // Tells whether a session starts.
    bool startLiveMode(WhenRunning whenRunning = WhenRunning::Refuse,
        LiveStartPlanMode planMode = LiveStartPlanMode::FreshUnlessPlanned,
        const std::optional<QuillfernProjectSelection>& madeForIt = {});
    // In a new project.
    void startQuickLiveMode();
    // Without a selection, in the selected project.
    void restartLiveSessionIfRunning(std::optional<QuillfernProjectSelection> selection = {});
    void stopSession();

    // For developers: ends the session and removes the project that was made for it.
    bool canDiscardSessionWithoutSummary() const;
    void discardSessionWithoutSummary();
    void keepDisposableProject() { m_disposableProject = std::nullopt; }

    void showAdaptiveBar(const std::optional<AdaptiveBarScreen>& centeredOn = {});

    void forgetProject(QUuid id);
    void forgetUser() { m_disposableProject = std::nullopt; }

private:
    void applyLiveStartPlanMode(LiveStartPlanMode mode);
    void presentSessionStartCardIfMinimized();

    const Services m_services;
    std::optional<QuillfernProjectSelection> m_disposableProject;
};
