#include "OpenAIRealtimeTokenProvider.h"

#include "base/JsonText.h"
#include "base/Localized.h"

namespace {

const LiveCredentialKind kind{.key = "value",
    .missingText = localizable("OpenAI Realtime token response did not include a client secret."),
    .refusalCode = "openai_realtime_not_configured",
    .refusalText = localizable("GPT Realtime is not configured on the Quillfern API.")};

}

Task<QString> OpenAIRealtimeTokenProvider::clientSecret(
    std::optional<QString> liveSessionID, QString modelName, std::stop_token stop) const
{
    if (m_host.key) {
        const Json body{{"session", {{"type", "realtime"}, {"model", toJson(modelName)}}}};
        const HttpRequest request{.url = m_host.at("/v1/realtime/client_secrets"),
            .headers = {{"Authorization", "Bearer " + m_host.key->toUtf8()},
                {"OpenAI-Safety-Identifier", safetyIdentifier().toUtf8()},
                {"Content-Type", "application/json"}},
            .body = jsonText(body),
            .mayGoTwice = true};
        co_return kind.read(co_await m_service.backend.http.send(request, stop),
            localizable("Direct OpenAI Realtime token request"));
    }
    Json body = m_service.metadata(QuillfernLiveProvider::OpenAIRealtime, liveSessionID);
    body["model"] = toJson(modelName);
    co_return kind.read(co_await m_service.askForCredential("openai-realtime-token", body, stop),
        localizable("OpenAI Realtime token request"));
}
