#include "LiveWorkflowMemory.h"

#include "memory/GeminiLiveWorkflowMemoryStore.h"

void LiveWorkflowMemory::merge(const std::vector<GeminiLiveWorkflowMemoryEntry>& entries)
{
    const auto merged =
        GeminiLiveWorkflowMemoryStore::mergedEntries(entries, m_state.workflowMemoryEntries());
    if (merged != m_state.workflowMemoryEntries()) m_state.workflowMemoryEntries.set(merged);
}

void LiveWorkflowMemory::clear(Stored stored)
{
    m_state.workflowMemoryEntries.set({});
    if (stored == Stored::Clear) m_companion.onWorkflowMemoryEntriesChanged({});
}

void LiveWorkflowMemory::learn(
    const GeminiLiveSessionSummary& summary, std::optional<GeminiLiveSessionWorkflowID> workflow)
{
    if (!summary.memoryUpdate) return;
    const QDateTime now = m_clock.now();
    // Milestones of the set-up count in every session; the next step only in its own workflow.
    auto entries = GeminiLiveWorkflowMemoryStore::applyingUpdate(
        {.completedMilestoneIDs = summary.memoryUpdate->completedMilestoneIDs, .nextStepText = {}},
        GeminiLiveSessionWorkflowID::LocalSetup, m_state.workflowMemoryEntries(), now);
    if (workflow)
        entries = GeminiLiveWorkflowMemoryStore::applyingUpdate(
            *summary.memoryUpdate, *workflow, entries, now);
    if (entries == m_state.workflowMemoryEntries()) return;
    m_state.workflowMemoryEntries.set(entries);
    m_companion.onWorkflowMemoryEntriesChanged(entries);
}
