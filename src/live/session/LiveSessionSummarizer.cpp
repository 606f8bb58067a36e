#include "LiveSessionSummarizer.h"

#include "LocalSessionMemory.h"
#include "SetupContext.h"
#include "base/Failure.h"
#include "base/Localized.h"

using namespace std::chrono_literals;

namespace {
constexpr auto supplementTimeLimit = 3s;
constexpr auto summaryTimeLimit = 12s;
}

LiveSessionSummarizer::LiveSessionSummarizer(const LiveSessionState& state, Clock& clock,
    const LiveNativeContext& context, const LiveUsageTracker& usage,
    const QuillfernClientContext& clientContext, Service service,
    std::function<void(const Result&)> finish)
    : m_state(state)
    , m_clock(clock)
    , m_context(context)
    , m_usage(usage)
    , m_clientContext(clientContext)
    , m_service(std::move(service))
    , m_finish(std::move(finish))
{
}

std::optional<GeminiLiveSessionSummary> LiveSessionSummarizer::localSummary() const
{
    return localSessionMemorySummary(
        m_context.sessionTranscriptText().trimmed(), m_context.todoPlanText());
}

void LiveSessionSummarizer::start()
{
    m_supplement.emplace();
    m_work.start([this](std::stop_token stop) -> Task<> {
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
        if (m_service) {
            answer = co_await askService(supplement, stop);
            result.endReason = "summary_canonical_failed";
        }
        if (answer.summary) {
            result = {
                .summary = answer.summary, .updatesMemory = true, .endReason = "user_summarized"};
        } else {
            result.summary = localSummary();
            if (answer.isLate)
                result.endReason = result.summary ? "summary_fallback" : "summary_timeout";
            result.failureMessage = answer.isLate
                ? localizedFormat("%@ did not return a text summary before the session closed.",
                      {titleText(m_state.liveProvider())})
                : localized(
                      "Quillfern could not create a session summary before the session closed.");
        }
        m_finish(result);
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
            .closingMessage = localized("The connection was lost. Everything is saved.")};
        if (m_service) {
            const Answer answer = co_await askService(std::nullopt, stop);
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
        m_finish(result);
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
    Supplement supplement, std::stop_token stop)
{
    const WorkingSessionSummaryRequest request = makeRequest(supplement);
    Answer answer;
    Deadline deadline(m_clock, summaryTimeLimit, stop);
    try {
        answer.summary = co_await m_service(request, deadline.token());
    } catch (const Cancelled&) {
        if (stop.stop_requested()) throw;
        answer.isLate = true; // or its wait for a credential was given up
    } catch (const std::exception& error) {
        answer.failure = loggedFailureText(error);
    }
    co_return answer;
}

WorkingSessionSummaryRequest LiveSessionSummarizer::makeRequest(const Supplement& supplement) const
{
    std::map<QString, QString> metadata;
    const Json properties = m_clientContext.liveProviderEventProperties(m_state.liveProvider());
    for (const auto& [key, value] : properties.items())
        metadata[QString::fromStdString(key)] =
            QString::fromStdString(value.is_string() ? value.get<std::string>() : value.dump());
    if (m_usage.sessionID()) metadata["session_id"] = *m_usage.sessionID();
    metadata["client_instance_id"] = m_clientContext.clientInstanceID();

    const auto workflow = m_context.settings().instructions().workflowID;
    return {.durationText = sessionDurationText(m_usage.sessionStartedAt(), m_clock.now()),
        .currentTodoPlanSummaryText = m_context.currentTodoPlanSummaryText(),
        .currentNativeActionCardSummaryText = m_context.actionCardText(),
        .sessionContextStatusText = m_context.settings().instructionsStatusText(),
        .currentWorkflowMemoryText = workflowMemoryStatusText(
            workflowMemoryContextText(m_state.workflowMemoryEntries(), workflow), workflow),
        .fullSessionTranscriptText = summaryTranscriptPromptText(m_context.sessionTranscriptText()),
        .liveContextSupplement = supplement,
        .metadata = std::move(metadata)};
}
