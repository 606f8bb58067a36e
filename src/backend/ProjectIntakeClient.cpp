#include "ProjectIntakeClient.h"

#include "base/JsonText.h"
#include "base/Localized.h"
#include "base/Text.h"

Task<ProjectIntakeTurnResult> ProjectIntakeClient::sendProjectIntakeTurn(
    std::vector<ProjectIntakeTurn> turns, ProjectIntakeSlots slots, bool stretchOptIn,
    std::optional<QString> accessToken, GeminiResolvedResponseLanguage responseLanguage,
    std::stop_token stop) const
{
    for (ProjectIntakeTurn& turn : turns) turn.text = firstCharacters(turn.text, 1000);
    const ProjectIntakeRequest body{std::move(turns), std::move(slots), stretchOptIn,
        requestedLanguage(responseLanguage), m_backend.context.baseEventProperties()};
    const HttpReply reply = co_await m_backend.http.send(
        m_backend.request("project-intake", accessToken, toJson(body)), stop);
    if (reply.isSuccess()) co_return fromJson<ProjectIntakeTurnResult>(parseJson(reply.body));
    const BackendRefusal refusal(reply);
    throw ProjectPlanClientError(
        fillFormat(localized("Project intake failed (%d)."), {refusal.status}),
        {.statusCode = reply.status,
            .responseText = refusal.failure.responseText,
            .serverErrorCode = refusal.failure.serverErrorCode,
            .upstreamErrorMessage = refusal.failure.upstreamErrorMessage});
}
