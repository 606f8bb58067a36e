#pragma once

#include "projects/QuillfernProject.h"

// The project sessions that the server named and whose messages nobody has loaded. A message that
// is added to one meanwhile doesn't know how many are before it: it gets its number when they come.
class UnloadedSessions {
public:
    using Messages = std::vector<QuillfernProjectMessage>;

    void add(const std::vector<QuillfernProjectSession>& sessions);
    bool contains(QUuid sessionID) const { return m_addedMessages.contains(sessionID); }
    void clear() { m_addedMessages.clear(); }

    // Does nothing for a session that is loaded.
    void addMessages(QUuid sessionID, const Messages& messages);
    // The session is loaded. Returns all its messages, the added ones behind the stored ones.
    Messages take(QUuid sessionID, Messages stored);
    // Gives messages the numbers that they got since they were added.
    void renumber(Messages& messages) const;

private:
    std::map<QUuid, Messages> m_addedMessages; // by session
    std::map<QUuid, qint64> m_numbers; // by message
};
