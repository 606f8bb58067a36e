#include "UnloadedSessions.h"

#include "base/Numbers.h"

void UnloadedSessions::add(const std::vector<QuillfernProjectSession>& sessions)
{
    for (const auto& session : sessions) m_sessionIDs.insert(session.id);
}

UnloadedSessions::Messages UnloadedSessions::take(
    QUuid sessionID, Messages stored, Messages waiting)
{
    std::map<QUuid, qint64> storedNumbers;
    std::set<qint64> taken;
    qint64 next = 0;
    for (const auto& message : stored) {
        storedNumbers[message.id] = message.sequence;
        taken.insert(message.sequence);
        next = std::max(next, numberAfter(message.sequence));
    }
    m_sessionIDs.erase(sessionID);
    renumber(waiting);
    for (auto& message : waiting) {
        if (const auto stored = storedNumbers.find(message.id); stored != storedNumbers.end()) {
            m_numbers[message.id] = stored->second; // an earlier attempt got no answer
            continue;
        }
        // One that was refused, while later ones were stored, finds its place still free.
        if (message.sequence >= next || taken.contains(message.sequence))
            message.sequence = std::exchange(next, numberAfter(next));
        taken.insert(m_numbers[message.id] = message.sequence);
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
