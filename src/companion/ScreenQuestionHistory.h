#pragma once

#include "bar/control/CompanionState.h"
#include "base/Clock.h"

// The questions about the screen with their answers, and the thread that takes the next one.
// Changes nothing but the program's own list: who adds or removes a question tells
// CompanionStorage, too.
class ScreenQuestionHistory {
public:
    using Entries = std::vector<ScreenQuestionHistoryEntry>;

    ScreenQuestionHistory(CompanionState& state, const Clock& clock)
        : m_state(state)
        , m_clock(clock)
    {
    }

    const Entries& entries() const { return m_state.screenQuestionHistoryEntries(); }
    void selectThread(std::optional<QUuid> id, std::optional<QString> title);

    void add(const ScreenQuestionHistoryEntry& entry);
    // What is removed does not come back with a list that the server sent before it knew.
    bool remove(QUuid id);
    std::vector<QUuid> removeThread(QUuid threadID); // the ids of its questions
    void clear();
    // The next user's questions are none of those that were removed.
    void forgetUser();

    // Takes in the server's list. Goes on with a thread of the last 45 minutes, if none is chosen.
    void merge(const Entries& serverEntries);

private:
    void restoreRecentThread();

    CompanionState& m_state;
    const Clock& m_clock;
    std::set<QUuid> m_removedIDs;
    std::optional<QDateTime> m_clearedAt;
};
