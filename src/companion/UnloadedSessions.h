#pragma once

#include "projects/QuillfernProject.h"

// The project sessions whose stored messages are not known: nobody has loaded them, or another
// computer may have added some. A message that is added to one doesn't know how many are before it:
// it gets its number when they come.
class UnloadedSessions {
public:
    using Messages = std::vector<QuillfernProjectMessage>;

    void add(const std::vector<QuillfernProjectSession>& sessions);
    bool contains(QUuid sessionID) const { return m_sessionIDs.contains(sessionID); }
    void clear() { m_sessionIDs.clear(); }

    // The session is loaded. Returns all its messages, the waiting ones behind the stored ones.
    Messages take(QUuid sessionID, Messages stored, Messages waiting);
    // Gives messages the numbers that they got since they were added.
    void renumber(Messages& messages) const;

private:
    std::set<QUuid> m_sessionIDs;
    std::map<QUuid, qint64> m_numbers; // by message
};
