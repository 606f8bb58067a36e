#include "ScreenQuestionHistoryStore.h"

#include "base/Text.h"

namespace {

using Entry = ScreenQuestionHistoryEntry;
using ScreenQuestionHistoryStore::Entries;

constexpr std::size_t maximumEntryCount = 200;

std::optional<Entry> normalizedEntry(Entry entry)
{
    const auto question = normalizedSingleLineText(entry.questionText, 4000);
    const auto answer = normalizedSingleLineText(entry.answerText, 420);
    if (!question || !answer) return std::nullopt;
    entry.questionText = *question;
    entry.answerText = *answer;
    const QString detail = entry.detailText.trimmed();
    entry.detailText = detail.isEmpty() ? *answer : firstCharacters(detail, 12000);
    entry.model = normalizedSingleLineText(entry.model, 120).value_or("unknown");
    entry.workThreadTitle = Entry::threadTitle(entry.workThreadTitle, *question);
    return entry;
}

// The same for two copies of an entry that differ in their ids, in case or by less than a second.
auto contentKey(const Entry& entry)
{
    return std::tuple(entry.workThreadID, entry.askedAt.toSecsSinceEpoch(),
        entry.questionText.toLower(), entry.answerText.toLower(), entry.detailText.toLower());
}

}

Entries ScreenQuestionHistoryStore::normalizedEntries(const Entries& entries)
{
    std::set<QUuid> usedIDs;
    Entries result;
    for (const Entry& entry : entries) {
        auto normalized = normalizedEntry(entry);
        if (!normalized) continue;
        if (usedIDs.contains(normalized->id)) normalized->id = QUuid::createUuid();
        usedIDs.insert(normalized->id);
        result.push_back(std::move(*normalized));
    }
    std::ranges::stable_sort(result, std::greater(), &Entry::askedAt);
    if (result.size() > maximumEntryCount) result.resize(maximumEntryCount);
    return result;
}

Entries ScreenQuestionHistoryStore::appending(const Entry& entry, const Entries& entries)
{
    Entries all{entry};
    all.insert(all.end(), entries.begin(), entries.end());
    return normalizedEntries(all);
}

Entries ScreenQuestionHistoryStore::mergedEntries(const Entries& primary, const Entries& secondary)
{
    std::set<QUuid> seenIDs;
    std::set<decltype(contentKey(Entry()))> seenContents;
    Entries kept;
    for (const Entries* list : {&primary, &secondary}) {
        for (Entry& entry : normalizedEntries(*list)) {
            const auto key = contentKey(entry);
            if (seenIDs.contains(entry.id) || seenContents.contains(key)) continue;
            seenIDs.insert(entry.id);
            seenContents.insert(key);
            kept.push_back(std::move(entry));
        }
    }
    return normalizedEntries(kept);
}

std::vector<ScreenQuestionHistoryThreadGroup> ScreenQuestionHistoryStore::threadGroups(
    const Entries& entries)
{
    // The entries come newest first, so the groups and their entries do, too.
    std::vector<ScreenQuestionHistoryThreadGroup> groups;
    for (const Entry& entry : normalizedEntries(entries)) {
        auto group =
            std::ranges::find(groups, entry.workThreadID, &ScreenQuestionHistoryThreadGroup::id);
        if (group == groups.end())
            group = groups.insert(group, {entry.workThreadID, entry.workThreadTitle, {}});
        group->entries.push_back(entry);
    }
    return groups;
}
