#pragma once

#include "LiveNativeContext.h"
#include "analytics/QuillfernClientContext.h"
#include "backend/WorkingSessionSummaryClient.h"

// Gets the summary of a session that ends: asks the live model for what only it has seen, then the
// service, and falls back to what this computer knows.
class LiveSessionSummarizer {
public:
    using Supplement = std::optional<GeminiLiveSessionContextSupplement>;
    using Service = std::function<Task<GeminiLiveSessionSummary>(
        WorkingSessionSummaryRequest, std::stop_token)>;

    struct Result {
        std::optional<GeminiLiveSessionSummary> summary;
        bool updatesMemory = false; // its progress and facts are to be kept
        QString endReason;
        QString failureMessage; // when there is no summary
        std::optional<QString> closingMessage;
    };

    // Without a service there is only the local summary. `finish` ends the session, and so this
    // work.
    LiveSessionSummarizer(const LiveSessionState& state, Clock& clock,
        const LiveNativeContext& context, const LiveUsageTracker& usage,
        const QuillfernClientContext& clientContext, Service service,
        std::function<void(const Result&)> finish);

    // From the transcript and the plan; none without either.
    std::optional<GeminiLiveSessionSummary> localSummary() const;

    void start();
    // When no reconnect succeeded: the model can't be asked any more.
    void startAfterLostConnection(GeminiLiveSessionSummary localSummary);
    void cancel();

    // The model's answer, or the end of its turn without one. Ignored when it comes too late.
    void supplementReceived(const Supplement& supplement);

private:
    struct Answer {
        std::optional<GeminiLiveSessionSummary> summary;
        bool isLate = false;
        QString failure;
    };
    Task<Answer> askService(Supplement supplement, std::stop_token stop);
    WorkingSessionSummaryRequest makeRequest(const Supplement& supplement) const;

    const LiveSessionState& m_state;
    Clock& m_clock;
    const LiveNativeContext& m_context;
    const LiveUsageTracker& m_usage;
    const QuillfernClientContext& m_clientContext;
    const Service m_service;
    const std::function<void(const Result&)> m_finish;
    std::optional<Promise<Supplement>> m_supplement;
    TaskSlot m_work;
};
