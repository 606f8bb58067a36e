#pragma once

#include "base/Clock.h"
#include "base/HttpClient.h"
#include "base/JsonRecord.h"

class SupabaseAuthClientError : public std::runtime_error {
public:
    explicit SupabaseAuthClientError(
        const QString& message, std::optional<int> statusCode = {}, bool isOfServer = false)
        : runtime_error(message.toStdString())
        , statusCode(statusCode)
        , isOfServer(isOfServer)
    {
    }
    // The server's status, where it answered with a refusal.
    std::optional<int> statusCode;
    bool isOfServer; // else something on the way may have refused, which says nothing of the user
};

struct SupabaseAuthSession {
    QString accessToken;
    QString refreshToken;
    qint64 expiresAt = 0; // seconds since 1970
    QString userID;
    QString email;

    bool operator==(const SupabaseAuthSession&) const = default;
};

// Signs in and keeps signed in at the backend's Auth service. Keeps nothing itself.
class SupabaseAuthClient {
public:
    SupabaseAuthClient(QUrl supabaseURL, QString publishableKey, HttpClient& http, Clock& clock);

    // Where the sign-in page of a project stands.
    static std::optional<QUrl> authBaseURL(QUrl supabaseURL);

    Task<SupabaseAuthSession> exchangeCodeForSession(
        QString authCode, QString codeVerifier, std::stop_token stop) const;
    Task<SupabaseAuthSession> refreshSession(QString refreshToken, std::stop_token stop) const;

    // `timeZone` is a name such as "Europe/Zurich".
    Task<bool> recordAppUserSignIn(
        QString accessToken, QString timeZone, std::stop_token stop) const;
    Task<bool> setAppUserRole(QString role, std::optional<QString> detail, QString accessToken,
        std::stop_token stop) const;

private:
    struct Texts {
        QString invalidResponse;
        QString refused;
    };
    Task<SupabaseAuthSession> requestSession(
        QString grantType, Json body, std::stop_token stop) const;
    Task<bool> callFunction(QString name, QString resultKey, Json body, QString accessToken,
        Texts texts, std::stop_token stop) const;
    // `refusedText` stands for a refusal without a text of its own.
    Task<Json> post(
        HttpRequest request, Json body, QString refusedText, std::stop_token stop) const;

    QUrl m_supabaseURL;
    QString m_publishableKey;
    HttpClient& m_http;
    Clock& m_clock;
};
