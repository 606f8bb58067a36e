#pragma once

#include "CompanionServices.h"

// Keeps what came of each live session: an entry of the session history, and in each project that
// it ran in a live run with the messages that were said there. Of a deleted project nothing is
// kept, and what is said then goes to the history alone.
class SessionRecorder {
public:
    explicit SessionRecorder(const CompanionServices& services) : m_services(services) { }

    // What the live session reports, in its order: the entry of a session may come while its run is
    // open or after it has ended.
    void handleProjectLiveRunEvent(const QString& name, const Json& properties);
    void handleSessionHistoryEntry(const GeminiLiveSessionHistoryEntry& entry);

    // For a session that has left its project: what is said from now on belongs to the new one.
    void goOnInProjectAtWork();
    // Where the session was before, the latest first.
    std::vector<QuillfernProjectSelection> placesOfSession() const;

    void deleteSessionHistoryEntry(QUuid id);
    void clearSessionHistory();

    void forgetUser() { m_parts.clear(), m_isRunOpen = false; }

private:
    // A session is kept in parts, one for each project that it ran in.
    struct Part {
        QuillfernProjectSelection place;
        QUuid runID;
        qint64 firstLineID = 0; // of the transcript
    };

    void beginProjectLiveRun(qint64 firstLineID);
    void endProjectLiveRun(const QString& endReason, const Json& properties);
    void recordFinishedSessionInProjects(const GeminiLiveSessionHistoryEntry& entry);
    void recordPart(
        const Part& part, std::vector<QuillfernProjectMessage> messages, QDateTime time);

    const CompanionServices& m_services;
    std::vector<Part> m_parts; // of the current session, or of the last one
    bool m_isRunOpen = false; // the last part's
};
