#pragma once

#include "ChallengeMilestoneDirective.h"
#include "ChallengeProgressSnapshot.h"
#include "ChallengeRecordStore.h"
#include "base/Clock.h"
#include "base/Published.h"

// Holds the user's challenges while the program runs, and knows the current one, which the live
// session coaches. The server keeps them: it learns of changes through `onRecordPersisted`, and its
// records come back through loadRecords() and applySyncReply().
//
// Ids are taken by value: a reference could lie in a snapshot that the operation replaces.
class ChallengeMilestoneManager {
public:
    explicit ChallengeMilestoneManager(Clock& clock, ChallengeRecordStore store = {});

    // Called with each record that the server must learn of.
    std::function<void(const ChallengeRecord&)> onRecordPersisted;

    PublishedBy<ChallengeMilestoneManager, std::optional<ChallengeProgressSnapshot>>
        activeChallenge;
    // The current one first, the others by title.
    PublishedBy<ChallengeMilestoneManager, std::vector<ChallengeProgressSnapshot>> allChallenges;
    // Those that are active or paused.
    PublishedBy<ChallengeMilestoneManager, std::vector<ChallengeProgressSnapshot>>
        availableChallenges;

    std::optional<ChallengeRecord> record(const QString& id) const;
    bool isCurrentChallenge(const QString& id) const;
    // The current challenge for the live session's instructions.
    std::optional<QString> activeChallengeContextText() const;

    // Starts a challenge from outside, or goes on with the user's own of the same id.
    void startChallenge(ChallengeRecord challenge);
    // Makes an active challenge current. False when there is none of this id.
    bool setFocus(QString challengeID);
    // Makes the record current as it is.
    void activate(ChallengeRecord record, std::optional<QString> phaseInsight);
    // Applies to the current challenge, whichever one the model names.
    void updateProgress(const ChallengeProgressUpdate& update);
    // Applies to this one, and leaves the focus where it is.
    void updateProgressOf(QString challengeID, const ChallengeProgressUpdate& update);

    void pause(QString challengeID);
    void resume(QString challengeID);
    void archive(QString challengeID);
    // An archived or abandoned challenge comes back paused.
    void restore(QString challengeID);

    // Takes in the server's list. Newer local records stay.
    void loadRecords(std::vector<ChallengeRecord> records);
    // Takes in what the server returned for a record that it was sent. Leaves the focus on a
    // challenge that became current meanwhile.
    void applySyncReply(ChallengeRecord record);
    enum class PhaseInsight { Keep, Drop };
    // Makes an active record current.
    void applyServerRecord(ChallengeRecord record, PhaseInsight phaseInsight);

    // To be called whenever another day may have begun.
    void refreshCurrentDay();
    void reloadActiveChallenge();
    enum class Lists { Refresh, Empty };
    // Forgets every challenge. Refreshed lists hold what the store's folder still has.
    void clearCurrentChallenge(Lists lists);

private:
    using Snapshot = ChallengeProgressSnapshot;

    std::optional<QString> currentPhaseInsight() const;
    void publishCurrent(const ChallengeRecord& record, std::optional<QString> phaseInsight);
    void keep(const ChallengeRecord& record);
    void persist(const ChallengeRecord& record);
    void storeWithoutFocus(const ChallengeRecord& record);
    void dropFocus(const QString& challengeID);
    void refreshChallengeLists();

    Clock& m_clock;
    ChallengeRecordStore m_store;
    std::map<QString, ChallengeRecord> m_records; // the current one, too
};
