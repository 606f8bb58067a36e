#include "GeminiLiveTokenProvider.h"

#include "base/Dates.h"
#include "base/JsonText.h"
#include "base/Localized.h"

namespace {

const LiveCredentialKind kind{.key = "name",
    .missingText = localizable("Gemini token response did not include a token name."),
    .refusalCode = "live_session_id_required",
    .refusalText = localizable("Update quillfern to start Live sessions.")};

}

Task<QString> GeminiLiveTokenProvider::credential(
    std::optional<QString> liveSessionID, bool isResumingSession, std::stop_token stop)
{
    const QString shownID = liveSessionID.value_or("nil");
    const QString session = liveSessionID.value_or(QString()).trimmed();
    if (isResumingSession) {
        const auto kept = m_credentials.find(session);
        if (kept != m_credentials.end()) {
            qInfo("ℹ️ Gemini Live reusing cached ephemeral auth token for session resumption "
                  "session_id=%s",
                qPrintable(shownID));
            co_return kept->second;
        }
        qInfo("⚠️ Gemini Live resume requested cached ephemeral auth token but none was available "
              "session_id=%s; fetching a new token.",
            qPrintable(shownID));
    }
    const QString credential = m_host.key
        ? kind.read(co_await fetchDirectToken(stop), localizable("Direct Gemini token request"))
        : kind.read(co_await m_service.askForCredential("gemini-live-token",
                        m_service.metadata(QuillfernLiveProvider::Gemini, liveSessionID), stop),
              localizable("Gemini token request"));
    m_credentials[session] = credential;
    co_return credential;
}

Task<HttpReply> GeminiLiveTokenProvider::fetchDirectToken(std::stop_token stop) const
{
    // Resuming opens a connection, too, and this computer's clock may be slow.
    const Json end = toJson(m_clock.now().addSecs(1800));
    const Json body{{"uses", 1}, {"expireTime", end}, {"newSessionExpireTime", end}};
    co_return co_await m_service.backend.http.send(
        {.url = m_host.at("/v1alpha/auth_tokens"),
            .headers = {{"x-goog-api-key", m_host.key->toUtf8()},
                {"Content-Type", "application/json"}},
            .body = jsonText(body),
            .mayGoTwice = true},
        stop);
}
