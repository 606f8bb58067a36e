#include "LiveTokens.h"

#include "base/Ids.h"

using namespace std::chrono_literals;

namespace {
constexpr auto geminiLifetime = 1800s;
}

LiveTokens::LiveTokens(Api& api, HttpService& http, Clock& clock) : m_clock(clock)
{
    const auto geminiToken = [this] {
        return ServiceReply::json({{"name", toJson(issue("auth_tokens/"))}});
    };
    const auto openAISecret = [this] {
        return ServiceReply::json({{"value", toJson(issue("ek_"))}});
    };
    api.openRoute("gemini-live-token", [geminiToken](const ServiceRequest& request) {
        if (textOf(request.json(), "session_id").trimmed().isEmpty())
            return ServiceReply::refusal(
                "A live session id is required", "live_session_id_required");
        return geminiToken();
    });
    api.openRoute(
        "openai-realtime-token", [openAISecret](const ServiceRequest&) { return openAISecret(); });

    http.route("POST", "/v1alpha/auth_tokens", [geminiToken](const ServiceRequest& request) {
        return request.header("x-goog-api-key").isEmpty()
            ? ServiceReply::refusal("An API key is required", "unauthenticated", 401)
            : geminiToken();
    });
    http.route(
        "POST", "/v1/realtime/client_secrets", [openAISecret](const ServiceRequest& request) {
            return request.header("Authorization").startsWith("Bearer ")
                ? openAISecret()
                : ServiceReply::refusal("An API key is required", "invalid_api_key", 401);
        });
}

bool LiveTokens::startsSession(const QString& token)
{
    return isYounger(token, geminiLifetime) && !std::exchange(m_tokens[token].isUsed, true);
}

bool LiveTokens::resumesSession(const QString& token) const
{
    return isYounger(token, geminiLifetime);
}

bool LiveTokens::opensOpenAI(const QString& secret) const { return isYounger(secret, 600s); }

QString LiveTokens::issue(const QString& prefix)
{
    std::erase_if(
        m_tokens, [this](const auto& entry) { return !isYounger(entry.first, geminiLifetime); });
    const QString token = prefix + newUuidText();
    m_tokens[token] = {m_clock.now()};
    return token;
}

bool LiveTokens::isYounger(const QString& token, std::chrono::seconds age) const
{
    const auto found = m_tokens.find(token);
    return found != m_tokens.end() && found->second.issuedAt.secsTo(m_clock.now()) < age.count();
}
