#pragma once

#include "CompanionServices.h"
#include "base/DelayedAction.h"
#include "projects/ProjectContext.h"

// Keeps what came of each live session: an entry of the session history, and in each project that
// it ran in a live run with the messages that were said there, and its summary, which tells the
// project's next session where this one stopped. Of a deleted project nothing is kept, and what is
// said then goes to the history alone. While a session runs, a draft of all that is on the disk: a
// program that is killed loses its last few seconds.
class SessionRecorder {
public:
    explicit SessionRecorder(const CompanionServices& services);

    // What the live session reports, in its order: the entry of a session may come while its run is
    // open or after it has ended.
    void handleProjectLiveRunEvent(const QString& name, const Json& properties);
    void handleSessionHistoryEntry(const GeminiLiveSessionHistoryEntry& entry);

    // Up to now, or from a line of the transcript on: only a greeting, and what the user wants to
    // go on with.
    bool hasHardlyBegun(qint64 firstLineID = 0) const;
    // For a session that has left its project: what is said from now on belongs to the new one. Of
    // a talk that had hardly begun, in an untouched project, all does. Tells whether that is so.
    bool goOnInProjectAtWork();
    // What was said and led there is filed with the project before. Typed questions know it, too.
    void noteRequest();
    // Where the session was before, the latest first.
    std::vector<QuillfernProjectSelection> placesOfSession() const;

    // A thought-out answer, which is longer than what is said of it. It is stored with the talk
    // that asked for it: before that, a new project would no longer be taken for one.
    void keepAnswer(const WorkPlace& asked, const QuillfernProjectMessage& answer);

    // Those of the project at work, which isn't told of them before the end of the talk.
    std::vector<QuillfernProjectMessage> unsavedAnswers() const;

    // What was said and written there in this talk, which is stored only when that has ended.
    std::vector<QuillfernProjectMessage> unsavedMessages(QUuid sessionID) const;

    // What is known of the projects that get the summary of this talk, for whoever writes it. What
    // is noted from then on, they haven't read. Nor do they read former summaries after only one or
    // two things that were said: so those stay.
    QString readNotes();

    // Gives a project and its session their first names.
    void nameIfUntitled(
        const QuillfernProjectSelection& place, const QString& title, QDateTime now);

    void deleteSessionHistoryEntry(QUuid id);
    void clearSessionHistory();

    void forgetUser();

private:
    using Messages = std::multimap<qint64, QuillfernProjectMessage>; // by their place in the talk

    // A session is kept in parts, one for each project that it ran in.
    struct Part {
        QuillfernProjectSelection place;
        QUuid runID;
        qint64 firstLineID = 0; // of the transcript
        qint64 arrivalLineID = 0; // what was said before has come along
        Messages answers; // behind the line with that id
        bool isNew = false; // nothing was noted of its project before the talk came there
        std::optional<QDateTime> endedAt;
        ProjectContext read; // of its project, by whoever sums the talk up
    };

    void beginProjectLiveRun(qint64 firstLineID, qint64 arrivalLineID, Messages answers = {});
    void endProjectLiveRun(const QString& endReason, const Json& properties);
    void recordFinishedSessionInProjects(const GeminiLiveSessionHistoryEntry& entry);
    qint64 endOfPart(std::size_t at) const; // the first line behind it
    std::vector<QuillfernProjectMessage> transcriptOfPart(
        std::size_t at, const std::vector<GeminiLiveTranscriptEntry>& lines) const;
    // What the user says in a project stays known until a summary has read it; in one without a
    // name only where it is more than a greeting.
    QString wordsToKeep(std::size_t at, const std::vector<GeminiLiveTranscriptEntry>& lines) const;
    // The summary goes to each project once, and to none that was only touched on the way. Where
    // something was noted before, that takes more than two things that were said.
    bool isSummedUpIn(std::size_t at, const std::vector<GeminiLiveTranscriptEntry>& lines) const;
    void recordPart(std::size_t at, const GeminiLiveSessionHistoryEntry& entry);
    void complete(
        const Part& part, std::vector<QuillfernProjectMessage>& messages, QDateTime time) const;
    void saveDraft();
    void draftTranscript(QDateTime now);

    const CompanionServices& m_services;
    std::vector<Part> m_parts; // of the current session, or of the last one
    bool m_isTalking = false; // as far as the session has reported: its state is a turn ahead
    bool m_isRunOpen = false; // the last part's
    // The entry that the session gets if it is interrupted; none when it needs none any more.
    std::optional<GeminiLiveSessionHistoryEntry> m_draft;
    DelayedAction m_draftSaving;
    Observation m_transcriptChanges;
};
