#include "WorkingSessionSummaryClient.h"

#include "base/Dates.h"
#include "base/JsonText.h"
#include "base/Text.h"
#include "live/values/LenientValues.h"

namespace {

// This route promises whole seconds.
void refuseFractions(const Json& summary)
{
    for (const Json& fact : objectList(summary, "profileFacts"))
        if (hasFraction(textValue(fact, {"updated_at"}).value_or(QString())))
            throw JsonError("a date with a fraction", "profileFacts");
}

}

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
    const Json body = parseJson(reply.body);
    refuseFractions(body);
    const auto summary = fromJson<GeminiLiveSessionSummary>(body).normalized();
    if (!summary)
        throw WorkingSessionSummaryClientError(
            localized("Session summary did not include displayable content."));
    co_return *summary;
}
