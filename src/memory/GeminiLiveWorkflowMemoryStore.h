#pragma once

#include "memory/GeminiLiveWorkflowMemoryEntry.h"

// Rules for the list of workflow memories, which holds one entry a workflow.
namespace GeminiLiveWorkflowMemoryStore {

using Entries = std::vector<GeminiLiveWorkflowMemoryEntry>;

// The known ones of the ids, each once, in the order of the catalogue.
QStringList normalizedMilestoneIDs(
    const QStringList& ids, std::optional<GeminiLiveSessionWorkflowID> workflow);

// The first entry of each workflow, in the order given.
Entries normalizedEntries(const Entries& entries);

// Both return the latest entry first.
Entries mergedEntries(const Entries& incoming, const Entries& current);
Entries applyingUpdate(const GeminiLiveWorkflowMemoryUpdate& update,
    GeminiLiveSessionWorkflowID workflow, const Entries& entries, const QDateTime& now);

}
