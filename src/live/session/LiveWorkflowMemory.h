#pragma once

#include "LiveSessionCompanion.h"
#include "LiveSessionState.h"
#include "base/Clock.h"

// What the sessions have learned of the user's progress in each workflow.
class LiveWorkflowMemory {
public:
    LiveWorkflowMemory(LiveSessionState& state, LiveSessionCompanion& companion, const Clock& clock)
        : m_state(state)
        , m_companion(companion)
        , m_clock(clock)
    {
    }

    // Takes over what was stored.
    void merge(const std::vector<GeminiLiveWorkflowMemoryEntry>& entries);
    // The companion keeps the empty memory, or leaves alone what it has stored.
    enum class Stored { Clear, Leave };
    void clear(Stored stored);
    // From a session whose instructions belong to this workflow, if any.
    void learn(const GeminiLiveSessionSummary& summary,
        std::optional<GeminiLiveSessionWorkflowID> workflow);

private:
    LiveSessionState& m_state;
    LiveSessionCompanion& m_companion;
    const Clock& m_clock;
};
