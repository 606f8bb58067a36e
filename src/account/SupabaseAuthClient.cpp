#include "SupabaseAuthClient.h"

#include "base/JsonText.h"
#include "base/Localized.h"

#include <QUrlQuery>

namespace {

struct TokenReply {
    struct User {
        QString id;
        QString email;
        static void fields(auto& self, auto&& field)
        {
            field("id", self.id);
            field("email", self.email);
        }
    };
    QString accessToken;
    QString refreshToken;
    std::optional<qint64> expiresAt;
    std::optional<qint64> expiresIn;
    User user;

    static void fields(auto& self, auto&& field)
    {
        field("access_token", self.accessToken);
        field("refresh_token", self.refreshToken);
        field("expires_at", self.expiresAt);
        field("expires_in", self.expiresIn);
        field("user", self.user);
    }
};

struct ErrorReply {
    std::optional<QString> message;
    std::optional<QString> error;
    std::optional<QString> msg;

    static void fields(auto& self, auto&& field)
    {
        field("message", self.message);
        field("error", self.error);
        field("msg", self.msg);
    }
};

std::optional<QString> errorMessage(const QByteArray& body)
{
    try {
        const auto reply = fromJson<ErrorReply>(parseJson(body));
        return reply.message ? reply.message : reply.error ? reply.error : reply.msg;
    } catch (const std::exception&) {
        return std::nullopt;
    }
}

std::optional<QUrl> withPath(QUrl url, const QString& path)
{
    if (!url.isValid() || url.isEmpty()) return std::nullopt;
    url.setPath(path);
    url.setQuery(QString());
    url.setFragment(QString());
    return url;
}

SupabaseAuthSession sessionFrom(const TokenReply& reply, const QDateTime& now)
{
    const qint64 seconds = now.toSecsSinceEpoch();
    qint64 expiresAt = 0;
    if (reply.expiresAt)
        expiresAt = *reply.expiresAt;
    else if (__builtin_add_overflow(seconds, reply.expiresIn.value_or(0), &expiresAt))
        expiresAt = 0;
    const auto isBlank = [](const QString& text) { return text.trimmed().isEmpty(); };
    if (expiresAt <= 0 || isBlank(reply.accessToken) || isBlank(reply.refreshToken)
        || isBlank(reply.user.id) || isBlank(reply.user.email))
        throw SupabaseAuthClientError(
            localized("Supabase Auth response did not include a complete session."));
    return {reply.accessToken, reply.refreshToken, expiresAt, reply.user.id, reply.user.email};
}

}

SupabaseAuthClient::SupabaseAuthClient(
    QUrl supabaseURL, QString publishableKey, HttpClient& http, Clock& clock)
    : m_supabaseURL(std::move(supabaseURL))
    , m_publishableKey(std::move(publishableKey))
    , m_http(http)
    , m_clock(clock)
{
}

std::optional<QUrl> SupabaseAuthClient::authBaseURL(QUrl supabaseURL)
{
    return withPath(std::move(supabaseURL), "/auth/v1");
}

Task<SupabaseAuthSession> SupabaseAuthClient::exchangeCodeForSession(
    QString authCode, QString codeVerifier, std::stop_token stop) const
{
    return requestSession(
        "pkce", {{"auth_code", toJson(authCode)}, {"code_verifier", toJson(codeVerifier)}}, stop);
}

Task<SupabaseAuthSession> SupabaseAuthClient::refreshSession(
    QString refreshToken, std::stop_token stop) const
{
    return requestSession("refresh_token", {{"refresh_token", toJson(refreshToken)}}, stop);
}

Task<SupabaseAuthSession> SupabaseAuthClient::requestSession(
    QString grantType, Json body, std::stop_token stop) const
{
    auto url = authBaseURL(m_supabaseURL);
    if (!url) throw SupabaseAuthClientError(localized("Google sign-in is not configured."));
    url->setPath(url->path() + "/token");
    url->setQuery(QUrlQuery({{"grant_type", grantType}}));
    const Json reply = co_await post(
        {.url = *url}, std::move(body), localized("Google sign-in failed. Try again."), stop);
    co_return sessionFrom(fromJson<TokenReply>(reply), m_clock.now());
}

Task<bool> SupabaseAuthClient::recordAppUserSignIn(
    QString accessToken, QString timeZone, std::stop_token stop) const
{
    return callFunction("record_app_user_sign_in", "recorded", {{"time_zone", toJson(timeZone)}},
        std::move(accessToken),
        {.invalidResponse = localized("Google sign-in returned an invalid response."),
            .refused = localized("Google sign-in failed. Try again.")},
        stop);
}

Task<bool> SupabaseAuthClient::setAppUserRole(
    QString role, std::optional<QString> detail, QString accessToken, std::stop_token stop) const
{
    Json body = {{"user_role", toJson(role)}};
    if (detail) body["user_role_detail"] = toJson(*detail);
    return callFunction("set_app_user_role", "saved", std::move(body), std::move(accessToken),
        {.invalidResponse = localized("Saving your role returned an invalid response."),
            .refused = localized("Could not save your role right now.")},
        stop);
}

Task<bool> SupabaseAuthClient::callFunction(QString name, QString resultKey, Json body,
    QString accessToken, Texts texts, std::stop_token stop) const
{
    const auto url = withPath(m_supabaseURL, "/rest/v1/rpc/" + name);
    if (!url) throw SupabaseAuthClientError(localized("Supabase is not configured."));
    const Json reply = co_await post(
        {.url = *url, .headers = {{"Authorization", "Bearer " + accessToken.toUtf8()}}},
        std::move(body), texts.refused, stop);
    const auto results = fromJson<std::vector<std::map<QString, Json>>>(reply);
    if (results.empty()) throw SupabaseAuthClientError(texts.invalidResponse);
    const auto result = results.front().find(resultKey);
    if (result == results.front().end()) throw JsonError("missing", resultKey.toStdString());
    co_return fromJson<bool>(result->second);
}

Task<Json> SupabaseAuthClient::post(
    HttpRequest request, Json body, QString refusedText, std::stop_token stop) const
{
    request.headers.emplace_back("apikey", m_publishableKey.toUtf8());
    request.headers.emplace_back("Content-Type", "application/json");
    request.body = jsonText(body);
    const HttpReply reply = co_await m_http.send(std::move(request), stop);
    if (!reply.isSuccess())
        throw SupabaseAuthClientError(
            errorMessage(reply.body).value_or(refusedText), reply.status, reply.isJsonObject());
    co_return parseJson(reply.body);
}
