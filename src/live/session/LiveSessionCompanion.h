#pragma once

#include "base/Task.h"
#include "live/values/DeepThinking.h"
#include "live/values/LiveProvider.h"
#include "live/values/ScreenAnalysis.h"
#include "memory/GeminiLiveSessionHistoryEntry.h"
#include "memory/SessionInstructions.h"

// Knows the user, does the work that the live model hands on, and keeps what came of a session.
class LiveSessionCompanion {
public:
    virtual ~LiveSessionCompanion() = default;

    // Before a connection is replaced: the user may have worked on another computer meanwhile.
    virtual Task<> lookForNews(std::stop_token) { co_return; }
    // What a new connection's model is told; none when there is nothing to tell.
    virtual std::optional<QString> userProfileText() const = 0;
    virtual std::optional<QString> workingContextText() const = 0;
    // Those of the project at work.
    virtual SessionInstructions instructions() const = 0;
    virtual QString projectNotes() const { return {}; } // what was noted, said and decided there

    // What the model is told where it wants to change a plan that nobody knows.
    virtual std::optional<QString> objectionTo(const GeminiLiveDeepThinkingRequest&) const
    {
        return std::nullopt;
    }
    // False when the work can't be done now: the model learns so.
    virtual bool begin(const GeminiLiveDeepScreenAnalysisRequest& request) = 0;
    virtual bool begin(const GeminiLiveDeepThinkingRequest& request) = 0;

    virtual void onUsageEvent(const QString& name, const Json& properties) = 0;
    virtual void onLatencyMetric(const QuillfernLiveLatencyMetric& metric) = 0;
    virtual void onSessionHistoryEntry(const GeminiLiveSessionHistoryEntry& entry) = 0;
    virtual void onWorkflowMemoryEntriesChanged(
        const std::vector<GeminiLiveWorkflowMemoryEntry>& entries) = 0;
    virtual void onUserProfileFacts(
        const std::vector<UserProfileFact>& facts, UserProfileProvenance provenance) = 0;
};
