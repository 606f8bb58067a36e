#include "GeminiLiveWorkflowMemoryStore.h"

#include "base/Text.h"

namespace {

using Workflow = GeminiLiveSessionWorkflowID;
using Entry = GeminiLiveWorkflowMemoryEntry;
using GeminiLiveWorkflowMemoryStore::Entries;

std::optional<Entry> normalizedEntry(Entry entry)
{
    entry.completedMilestoneIDs = GeminiLiveWorkflowMemoryStore::normalizedMilestoneIDs(
        entry.completedMilestoneIDs, entry.workflowID);
    entry.nextStepText = entry.workflowID == Workflow::WeeklyProductVideo
        ? normalizedSingleLineText(entry.nextStepText, 220)
        : std::nullopt;
    if (entry.completedMilestoneIDs.isEmpty() && !entry.nextStepText) return std::nullopt;
    return entry;
}

Entries latestFirst(Entries entries)
{
    std::ranges::stable_sort(entries, std::greater(), &Entry::updatedAt);
    return entries;
}

// The newer entry decides, but its silence about the next step doesn't remove a known one.
Entry merged(const Entry& held, const Entry& next)
{
    const bool nextIsNewer = next.updatedAt >= held.updatedAt;
    Entry result = nextIsNewer ? next : held;
    if (!result.nextStepText) result.nextStepText = (nextIsNewer ? held : next).nextStepText;
    result.completedMilestoneIDs = GeminiLiveWorkflowMemoryStore::normalizedMilestoneIDs(
        held.completedMilestoneIDs + next.completedMilestoneIDs, held.workflowID);
    return result;
}

}

QStringList GeminiLiveWorkflowMemoryStore::normalizedMilestoneIDs(
    const QStringList& ids, std::optional<Workflow> workflow)
{
    std::set<QString> requested;
    for (const QString& id : ids) requested.insert(id.trimmed().toLower());
    QStringList known;
    for (const auto& milestone : GeminiLiveWorkflowMilestone::catalog(workflow))
        if (requested.contains(milestone.id)) known += milestone.id;
    return known;
}

Entries GeminiLiveWorkflowMemoryStore::normalizedEntries(const Entries& entries)
{
    std::set<Workflow> seen;
    Entries result;
    for (const Entry& entry : entries) {
        if (!seen.insert(entry.workflowID).second) continue;
        if (auto normalized = normalizedEntry(entry)) result.push_back(std::move(*normalized));
    }
    return result;
}

Entries GeminiLiveWorkflowMemoryStore::mergedEntries(
    const Entries& incoming, const Entries& current)
{
    Entries result;
    for (const Entries* list : {&current, &incoming}) {
        for (const Entry& entry : *list) {
            const auto normalized = normalizedEntry(entry);
            if (!normalized) continue;
            const auto held = std::ranges::find(result, entry.workflowID, &Entry::workflowID);
            if (held == result.end())
                result.push_back(*normalized);
            else
                *held = merged(*held, *normalized);
        }
    }
    return latestFirst(std::move(result));
}

Entries GeminiLiveWorkflowMemoryStore::applyingUpdate(const GeminiLiveWorkflowMemoryUpdate& update,
    Workflow workflow, const Entries& entries, const QDateTime& now)
{
    auto change =
        normalizedEntry({workflow, update.completedMilestoneIDs, update.nextStepText, now});
    if (!change) return latestFirst(normalizedEntries(entries));

    const auto existing = std::ranges::find(entries, workflow, &Entry::workflowID);
    if (existing != entries.end()) {
        change->completedMilestoneIDs += existing->completedMilestoneIDs;
        if (!change->nextStepText) change->nextStepText = existing->nextStepText;
    }
    // The list's own entry of the workflow comes second and is dropped.
    Entries updated{*change};
    updated.insert(updated.end(), entries.begin(), entries.end());
    return latestFirst(normalizedEntries(updated));
}
