#pragma once

#include "CompanionStorage.h"
#include "live/session/LiveSessionState.h"

// Keeps what came of each live session: an entry of the session history, and in the project a live
// run with the messages that were said.
class SessionRecorder {
public:
    struct Services {
        CompanionMemory& memory;
        CompanionStorage& storage;
        const LiveSessionState& session;
        Clock& clock;
    };
    explicit SessionRecorder(const Services& services) : m_services(services) { }

    // Where the next session belongs. Else it goes to the selected project.
    void setPendingSelection(std::optional<QuillfernProjectSelection> selection)
    {
        m_pending = selection;
    }

    // What the live session reports, in its order: the entry of a session may come while its run is
    // open or after it has ended.
    void handleProjectLiveRunEvent(const QString& name, const Json& properties);
    void handleSessionHistoryEntry(const GeminiLiveSessionHistoryEntry& entry);

    // None while no session runs.
    std::optional<QUuid> projectOfSession() const
    {
        return m_active ? std::optional(m_active->selection.projectID) : std::nullopt;
    }

    void deleteSessionHistoryEntry(QUuid id);
    void clearSessionHistory();

    // A session that runs in it goes on; what it says is kept in the history alone.
    void forgetProject(QUuid id);
    void forgetUser();

private:
    struct Run {
        QUuid id;
        QuillfernProjectSelection selection;
    };

    void beginProjectLiveRun(const QuillfernProjectSelection& selection);
    void endProjectLiveRun(const QString& endReason, const Json& properties);
    void recordFinishedSessionInProject(const GeminiLiveSessionHistoryEntry& entry);

    const Services m_services;
    std::optional<QuillfernProjectSelection> m_pending;
    std::optional<Run> m_active;
    std::optional<Run> m_lastCompleted; // until its session has been recorded
};
