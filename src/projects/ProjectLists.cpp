#include "ProjectLists.h"

#include "base/Text.h"

namespace {

template <typename Record, typename Compare, typename Key>
std::vector<Record> sorted(std::vector<Record> records, Compare compare, Key key)
{
    std::ranges::stable_sort(records, compare, key);
    return records;
}

template <typename Record>
std::vector<Record> withText(std::vector<Record> records, QString Record::* text)
{
    std::erase_if(
        records, [text](const Record& record) { return (record.*text).trimmed().isEmpty(); });
    return records;
}

}

std::vector<QuillfernProject> inProjectOrder(std::vector<QuillfernProject> projects)
{
    return sorted(std::move(projects), std::greater(), &QuillfernProject::updatedAt);
}

std::vector<QuillfernProjectSession> inSessionOrder(std::vector<QuillfernProjectSession> sessions)
{
    return sorted(std::move(sessions), std::greater(), &QuillfernProjectSession::lastActivityAt);
}

std::vector<QuillfernProjectLiveRun> inLiveRunOrder(std::vector<QuillfernProjectLiveRun> liveRuns)
{
    return sorted(std::move(liveRuns), std::greater(), &QuillfernProjectLiveRun::startedAt);
}

std::vector<QuillfernProjectPlanItem> inPlanOrder(std::vector<QuillfernProjectPlanItem> planItems)
{
    return sorted(std::move(planItems), std::less(), &QuillfernProjectPlanItem::sortOrder);
}

std::vector<QuillfernProjectMessage> inSequenceOrder(std::vector<QuillfernProjectMessage> messages)
{
    return sorted(std::move(messages), std::less(), &QuillfernProjectMessage::sequence);
}

// Three messages can come before each other in a circle when times and sequences disagree. The
// standard sorts may then leave the list, so this is a merge sort of our own.
std::vector<QuillfernProjectMessage> inMessageListOrder(
    std::vector<QuillfernProjectMessage> messages)
{
    const auto isBefore = [](const auto& left, const auto& right) {
        return left.sessionID == right.sessionID ? left.sequence < right.sequence
                                                 : left.createdAt < right.createdAt;
    };
    const std::size_t count = messages.size();
    std::vector<QuillfernProjectMessage> merged(count);
    for (std::size_t width = 1; width < count; width *= 2) {
        for (std::size_t start = 0; start < count; start += 2 * width) {
            const std::size_t middle = std::min(start + width, count);
            const std::size_t end = std::min(middle + width, count);
            std::size_t left = start;
            std::size_t right = middle;
            for (std::size_t at = start; at < end; ++at) {
                const bool takesRight =
                    left == middle || (right < end && isBefore(messages[right], messages[left]));
                merged[at] = std::move(messages[takesRight ? right++ : left++]);
            }
        }
        std::swap(messages, merged);
    }
    return messages;
}

std::vector<QuillfernProject> normalizedProjects(std::vector<QuillfernProject> projects)
{
    return inProjectOrder(withText(std::move(projects), &QuillfernProject::title));
}

std::vector<QuillfernProjectSession> normalizedSessions(
    std::vector<QuillfernProjectSession> sessions)
{
    return inSessionOrder(withText(std::move(sessions), &QuillfernProjectSession::title));
}

std::vector<QuillfernProjectMessage> normalizedMessages(
    std::vector<QuillfernProjectMessage> messages)
{
    std::erase_if(messages, [](const QuillfernProjectMessage& message) {
        return message.kind != QuillfernProjectMessageKind::SystemEvent
            && message.text.trimmed().isEmpty();
    });
    return inSequenceOrder(std::move(messages));
}

std::vector<QuillfernProjectPlanItem> normalizedPlanItems(
    std::vector<QuillfernProjectPlanItem> planItems)
{
    return inPlanOrder(withText(std::move(planItems), &QuillfernProjectPlanItem::title));
}

std::map<QString, QString> normalizedMetadata(const std::map<QString, QString>& metadata)
{
    std::map<QString, QString> normalized;
    for (const auto& [key, value] : metadata) {
        const QString keptKey = firstCharacters(key.trimmed(), 80);
        const QString keptValue = firstCharacters(value.trimmed(), 2000);
        if (!keptKey.isEmpty() && !keptValue.isEmpty()) normalized[keptKey] = keptValue;
    }
    return normalized;
}
