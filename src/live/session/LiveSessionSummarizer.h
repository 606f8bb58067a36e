#pragma once

#include "backend/WorkingSessionSummaryClient.h"
#include "base/Clock.h"

// Gets the summary of a session that ends: asks the live model for what only it has seen, then the
// service, and falls back to what this computer knows.
class LiveSessionSummarizer {
public:
    using Supplement = std::optional<GeminiLiveSessionContextSupplement>;
    using Summarize = std::function<Task<GeminiLiveSessionSummary>(
        WorkingSessionSummaryRequest, std::stop_token)>;

    struct Result {
        std::optional<GeminiLiveSessionSummary> summary;
        bool updatesMemory = false; // its progress and facts are to be kept
        QString endReason;
        QString failureMessage; // when there is no summary
        std::optional<QString> closingMessage;
    };
    struct Actions {
        Summarize summarize; // none: only the local summary
        std::function<WorkingSessionSummaryRequest(const Supplement&)> makeRequest;
        std::function<std::optional<GeminiLiveSessionSummary>()> makeLocalSummary;
        std::function<void(const Result&)> finish; // ends the session, and so this work
    };

    LiveSessionSummarizer(Clock& clock, Actions actions)
        : m_clock(clock)
        , m_actions(std::move(actions))
    {
    }

    // `providerTitle` is named when even a local summary can't be made.
    void start(const QString& providerTitle);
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
    Task<Answer> askService(WorkingSessionSummaryRequest request, std::stop_token stop);

    Clock& m_clock;
    const Actions m_actions;
    std::optional<Promise<Supplement>> m_supplement;
    TaskSlot m_work;
};
