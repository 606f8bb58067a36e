#include "UnloadedSessions.h"

#include "base/Numbers.h"

void UnloadedSessions::add(const std::vector<QuillfernProjectSession>& sessions)
{
    for (const auto& session : sessions) m_addedMessages.try_emplace(session.id);
}

void UnloadedSessions::addMessages(QUuid sessionID, const Messages& messages)
{
    const auto added = m_addedMessages.find(sessionID);
    if (added != m_addedMessages.end())
        added->second.insert(added->second.end(), messages.begin(), messages.end());
}

UnloadedSessions::Messages UnloadedSessions::take(QUuid sessionID, Messages stored)
{
    std::map<QUuid, qint64> storedNumbers;
    qint64 next = 0;
    for (const auto& message : stored) {
        storedNumbers[message.id] = message.sequence;
        next = std::max(next, numberAfter(message.sequence));
    }
    const auto added = m_addedMessages.extract(sessionID);
    if (added.empty()) return stored;
    for (auto& message : added.mapped()) {
        if (const auto stored = storedNumbers.find(message.id); stored != storedNumbers.end()) {
            m_numbers[message.id] = stored->second; // an earlier attempt got no answer
            continue;
        }
        message.sequence = m_numbers[message.id] = next;
        next = numberAfter(next);
        stored.push_back(std::move(message));
    }
    return stored;
}

void UnloadedSessions::renumber(Messages& messages) const
{
    for (auto& message : messages)
        if (const auto number = m_numbers.find(message.id); number != m_numbers.end())
            message.sequence = number->second;
}
