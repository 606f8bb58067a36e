#include "ProjectPlanClient.h"

#include "ServerSentEvents.h"
#include "base/JsonText.h"
#include "base/Localized.h"
#include "base/Text.h"

namespace {

std::vector<ProjectPlanClarificationAnswer> clarificationAnswersPayload(
    const std::vector<ProjectPlanClarificationAnswer>& answers)
{
    std::vector<ProjectPlanClarificationAnswer> payload;
    for (std::size_t index = 0; index < answers.size() && index < 3; ++index) {
        const auto question = normalizedSingleLineText(answers[index].question, 300);
        const QString answer = normalizedMultiLineText(answers[index].answer, 1000);
        if (question && !answer.isEmpty()) payload.push_back({*question, answer});
    }
    return payload;
}

void logProjectPlanClientEvent(const char* event, Json fields = Json::object())
{
    fields["event"] = event;
    qInfo("[/project-plan-client] %s", jsonText(fields).constData());
}

void logDecodeFailure(const char* event, const QByteArray& data, const JsonError& error)
{
    logProjectPlanClientEvent(event,
        {{"byte_count", data.size()}, {"error_type", "JsonError"},
            {"error_description", toJson(firstCharacters(error.what(), 240))}});
}

ProjectPlanClientError planningFailure(
    const QString& status, const QString& reason, BackendFailure failure)
{
    return ProjectPlanClientError(
        fillFormat(localized("Project planning failed (%d): %@"), {status, reason}),
        std::move(failure));
}

ProjectPlanClientError incompleteResponse()
{
    return ProjectPlanClientError(localized("Project planning returned an incomplete response."));
}

ProjectPlanClientError projectPlanHTTPError(const HttpReply& reply)
{
    BackendRefusal refusal(reply, localized("Unknown project planning error"));
    auto& code = refusal.failure.serverErrorCode;
    if (code && code->isEmpty()) code.reset();
    if (!code && reply.status == 404 && reply.body.trimmed().toLower() == "not found")
        code = "project_plan_route_not_found";
    return planningFailure(refusal.status, refusal.reason, refusal.failure);
}

bool isEventStream(const HttpReply& reply)
{
    return reply.isSuccess() && reply.contentType.toLower().contains("text/event-stream");
}

// Follows the events up to the first result or error.
class PlanEvents {
public:
    PlanEvents(ProjectPlanClient::OnPhase onPhase, std::stop_token stop)
        : m_onPhase(std::move(onPhase))
        , m_stop(std::move(stop))
    {
    }

    // Gives whether to read on.
    bool read(const QByteArray& bytes)
    {
        handle(m_events.read(bytes));
        return !hasEnded();
    }

    ProjectPlanResult finish()
    {
        if (!hasEnded()) handle(m_events.finish());
        if (m_stop.stop_requested()) throw Cancelled{};
        if (m_error) throw *m_error;
        if (!m_result) throw incompleteResponse();
        return *m_result;
    }

private:
    bool hasEnded() const { return m_result || m_error || m_stop.stop_requested(); }

    void handle(const std::vector<QByteArray>& events)
    {
        for (const QByteArray& event : events) {
            if (hasEnded()) return;
            try {
                handle(event);
            } catch (const ProjectPlanClientError& error) {
                m_error = error;
            }
        }
    }

    void handle(const QByteArray& data)
    {
        const ProjectPlanServerSentEvent event = decode(data);
        const auto phase = valueNamed<ProjectPlanPhase>(event.phase);
        logProjectPlanClientEvent(phase ? "stream_event_received" : "stream_unknown_phase",
            {{"phase", toJson(event.phase)}, {"byte_count", data.size()}});
        if (!phase) return;
        if (phase == ProjectPlanPhase::Done && !event.result) throw incompleteResponse();
        if (m_onPhase) m_onPhase(*phase);
        if (phase == ProjectPlanPhase::Done) m_result = event.result;
        if (phase == ProjectPlanPhase::Error)
            throw planningFailure(QString::number(event.status.value_or(500)),
                event.error.value_or(localized("Unknown project planning error")),
                {event.status, event.error, event.errorCode ? event.errorCode : event.code,
                    event.upstreamStatus, event.upstreamCode, event.upstreamMessage});
    }

    static ProjectPlanServerSentEvent decode(const QByteArray& data)
    {
        try {
            return fromJson<ProjectPlanServerSentEvent>(parseJson(data));
        } catch (const JsonError& error) {
            logDecodeFailure("stream_event_decode_failed", data, error);
            throw ProjectPlanClientError(
                localized("Quillfern could not read the streamed project planning response."),
                {.serverErrorCode = "project_plan_stream_decode_failed"});
        }
    }

    ProjectPlanClient::OnPhase m_onPhase;
    std::stop_token m_stop;
    ServerSentEvents m_events;
    std::optional<ProjectPlanResult> m_result;
    std::optional<ProjectPlanClientError> m_error;
};

}

HttpRequest ProjectPlanClient::makeRequest(
    const ProjectPlanGoal& goal, const std::optional<QString>& accessToken) const
{
    if (!accessToken)
        throw ProjectPlanClientError(localized("Sign in again to create a project plan."),
            {.statusCode = 401, .serverErrorCode = "supabase_access_token_required"});
    const auto goalText = normalizedSingleLineText(goal.goal, ProjectPlanGoal::readLength);
    if (!goalText)
        throw ProjectPlanClientError(localized("Describe what you want to build or achieve."));
    const QString background =
        normalizedMultiLineText(goal.background, ProjectPlanGoal::readLength);
    if (background.isEmpty())
        throw ProjectPlanClientError(localized("Describe your starting point."));

    ProjectPlanRequest body{.goal = *goalText,
        .background = background,
        .forcePlan = goal.forcePlan,
        .resultKind = goal.requestKind,
        .stretchOptIn = goal.stretchOptIn,
        .responseLanguage = requestedLanguage(goal.responseLanguage),
        .metadata = m_backend.context.baseEventProperties()};
    if (const QString text = normalizedMultiLineText(goal.constraints, 1000); !text.isEmpty())
        body.constraints = text;
    if (auto answers = clarificationAnswersPayload(goal.clarificationAnswers); !answers.empty())
        body.clarificationAnswers = std::move(answers);

    HttpRequest request = m_backend.request("project-plan", accessToken, toJson(body));
    request.headers.emplace_back("Accept", "text/event-stream");
    return request;
}

Task<ProjectPlanResult> ProjectPlanClient::requestPlan(
    HttpRequest request, OnPhase onPhase, std::stop_token stop) const
{
    const auto onHeaders = [](const HttpReply& head) {
        logProjectPlanClientEvent("response_received",
            {{"status", head.status}, {"content_type", head.contentType.toLower().toStdString()},
                {"expected_content_length", head.announcedLength}});
        logProjectPlanClientEvent(
            isEventStream(head) ? "stream_selected" : "json_fallback_selected");
        return isEventStream(head);
    };
    // Shared with the transfer, as onPhase may end this job.
    const auto events = std::make_shared<PlanEvents>(std::move(onPhase), stop);
    const HttpReply reply = co_await m_backend.http.stream(
        std::move(request), onHeaders,
        [events](const QByteArray& bytes) { return events->read(bytes); }, stop);
    if (isEventStream(reply)) co_return events->finish();
    if (!reply.isSuccess()) throw projectPlanHTTPError(reply);
    try {
        co_return fromJson<ProjectPlanResult>(parseJson(reply.body));
    } catch (const JsonError& error) {
        logDecodeFailure("json_decode_failed", reply.body, error);
        throw ProjectPlanClientError(
            localized("Quillfern could not read the project planning response."),
            {.serverErrorCode = "project_plan_response_decode_failed"});
    }
}
