#pragma once

#include "CompanionPermissions.h"
#include "CompanionProjects.h"

// Starts live sessions in a project, and ends them.
class LiveMode {
public:
    LiveMode(const CompanionServices& services, const CompanionPermissions& permissions,
        CompanionProjects& projects);

    // Called before a session starts, and before the user's session is stopped or discarded.
    std::function<void()> onStarting = [] { };
    std::function<void()> onStopping = [] { };

    enum class WhenRunning { Refuse, Restart };
    // In the given project, else in the one at work. Tells whether a session starts.
    bool startLiveMode(WhenRunning whenRunning = WhenRunning::Refuse,
        const std::optional<QuillfernProjectSelection>& place = {});
    // In a new project.
    void startQuickLiveMode();
    // It may be gone by now.
    bool hasBegunInNewProject() const { return m_isDisposable; }
    // Takes a session that runs to the given project, by a new connection. One that is being summed
    // up ends where it is, and the project is at work afterwards.
    void moveLiveSessionIfRunning(const QuillfernProjectSelection& place);
    // On the bar, in place of what it shows of another one.
    void presentProjectAtWork();
    void stopSession();
    void summarizeAndEndSession();
    // To be called when the session may have ended, so that its project stays at work. A project
    // that was only made for it and in which nothing happened goes.
    void leaveEndedSession();
    void dropUntouchedProject();
    // The same for sessions whose program was killed. To be called when the projects are loaded.
    void dropProjectsOfKilledSessions();

    // For developers: ends the session and removes the project that was made for it.
    bool canDiscardSessionWithoutSummary() const;
    void discardSessionWithoutSummary();

    void showAdaptiveBar(const std::optional<AdaptiveBarScreen>& centeredOn = {});

    void forgetProject(QUuid id);
    void forgetUser() { setMadeForSession(std::nullopt); }

private:
    void setMadeForSession(std::optional<QUuid> projectID);
    std::vector<QUuid> projectsMadeForSessions() const;
    Task<> followDays(std::stop_token stop);

    const CompanionServices& m_services;
    const CompanionPermissions& m_permissions;
    CompanionProjects& m_projects;
    std::optional<QUuid> m_madeForSession; // the project that this session alone has made
    bool m_isDisposable = false; // the session, which has begun in that project
    std::optional<QuillfernProjectSelection> m_placeAfterSummary;
    Observation m_sessionEnds;
    TaskSlot m_cleaning;
    TaskSlot m_days;
};
