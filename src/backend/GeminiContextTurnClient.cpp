#include "GeminiContextTurnClient.h"

#include "base/JsonText.h"
#include "base/Localized.h"
#include "base/Text.h"

Task<GeminiContextTurnResult> GeminiContextTurnClient::requestTurn(ScreenQuestion question,
    QuillfernWorkingContextSnapshot workingContext, std::optional<QString> accessToken,
    std::stop_token stop) const
{
    const GeminiContextTurnRequest body{
        GeminiScreenAnalysisRequest::from(question, m_backend.context), std::move(workingContext)};
    const HttpReply reply = co_await m_backend.http.send(
        m_backend.request("context-turn", accessToken, toJson(body)), stop);
    if (reply.isSuccess()) co_return fromJson<GeminiContextTurnResult>(parseJson(reply.body));
    const BackendRefusal refusal(reply, localized("Unknown Deep Thinking error"));
    throw GeminiContextTurnClientError(fillFormat(localized("Context turn request failed (%d): %@"),
                                           {refusal.status, refusal.reason}),
        refusal.failure);
}
