#include "LiveSessionSummarizer.h"

#include "base/Failure.h"
#include "base/Localized.h"

using namespace std::chrono_literals;

namespace {
constexpr auto supplementTimeLimit = 3s;
constexpr auto summaryTimeLimit = 12s;
}

void LiveSessionSummarizer::start(const QString& providerTitle)
{
    m_supplement.emplace();
    m_work.start([this, providerTitle](std::stop_token stop) -> Task<> {
        Supplement supplement;
        {
            Deadline deadline(m_clock, supplementTimeLimit, stop);
            try {
                supplement = co_await m_supplement->result(deadline.token());
            } catch (const Cancelled&) {
                if (!deadline.hasPassed()) throw;
            }
        }
        m_supplement = std::nullopt;

        Answer answer;
        Result result{.endReason = "summary_client_unavailable"};
        if (m_actions.summarize) {
            answer = co_await askService(m_actions.makeRequest(supplement), stop);
            result.endReason = "summary_canonical_failed";
        }
        if (answer.summary) {
            result = {
                .summary = answer.summary, .updatesMemory = true, .endReason = "user_summarized"};
        } else {
            result.summary = m_actions.makeLocalSummary();
            if (answer.isLate)
                result.endReason = result.summary ? "summary_fallback" : "summary_timeout";
            result.failureMessage = answer.isLate
                ? localizedFormat("%@ did not return a text summary before the session closed.",
                      "%@ did not return a text summary before the session closed.",
                      {providerTitle})
                : localized(
                      "Quillfern could not create a session summary before the session closed.");
        }
        m_actions.finish(result);
    });
}

void LiveSessionSummarizer::startAfterLostConnection(GeminiLiveSessionSummary localSummary)
{
    m_supplement = std::nullopt;
    m_work.start([this, localSummary = std::move(localSummary)](std::stop_token stop) -> Task<> {
        // Whichever summary it is, the next session builds on it.
        Result result{.summary = localSummary,
            .updatesMemory = true,
            .endReason = "reconnect_exhausted_local_summary",
            .closingMessage =
                localized("Please continue your session from the memory Quillfern saved.")};
        if (m_actions.summarize) {
            const Answer answer = co_await askService(m_actions.makeRequest(std::nullopt), stop);
            if (answer.summary) {
                result.summary = answer.summary;
                result.endReason = "reconnect_exhausted_canonical_summary";
            } else if (answer.isLate) {
                result.endReason = "reconnect_exhausted_local_summary_timeout";
            } else {
                qInfo("⚠️ Reconnect exhaustion canonical summary failed: %s",
                    qPrintable(answer.failure));
            }
        }
        m_actions.finish(result);
    });
}

void LiveSessionSummarizer::cancel()
{
    m_supplement = std::nullopt;
    m_work.cancel();
}

void LiveSessionSummarizer::supplementReceived(const Supplement& supplement)
{
    if (m_supplement) m_supplement->resolve(supplement);
}

Task<LiveSessionSummarizer::Answer> LiveSessionSummarizer::askService(
    WorkingSessionSummaryRequest request, std::stop_token stop)
{
    Answer answer;
    Deadline deadline(m_clock, summaryTimeLimit, stop);
    try {
        answer.summary = co_await m_actions.summarize(std::move(request), deadline.token());
    } catch (const Cancelled&) {
        answer.isLate = deadline.hasPassed();
        if (!answer.isLate) throw;
    } catch (const std::exception& error) {
        answer.failure = failureText(error);
    }
    co_return answer;
}
