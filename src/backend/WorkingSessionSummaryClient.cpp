#include "WorkingSessionSummaryClient.h"

#include "base/JsonText.h"
#include "base/Text.h"

Task<GeminiLiveSessionSummary> WorkingSessionSummaryClient::summarize(
    WorkingSessionSummaryRequest session, std::optional<QString> accessToken,
    std::stop_token stop) const
{
    const HttpReply reply = co_await m_backend.http.send(
        m_backend.request("working-session-summary", accessToken, toJson(session)), stop);
    if (!reply.isSuccess()) {
        const BackendRefusal refusal(reply, localized("Unknown session summary error"));
        throw WorkingSessionSummaryClientError(
            fillFormat(localized("Session summary request failed (%d): %@"),
                {refusal.status, refusal.reason}),
            refusal.failure);
    }
    const auto summary = fromJson<GeminiLiveSessionSummary>(parseJson(reply.body)).normalized();
    if (!summary)
        throw WorkingSessionSummaryClientError(
            localized("Session summary did not include displayable content."));
    co_return *summary;
}
