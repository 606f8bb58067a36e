#pragma once

#include "SupabaseAuthClient.h"
#include "SupabaseAuthTokenStore.h"
#include "base/Settings.h"

// The signed-in session as it lasts from one start to the next: the tokens in the token store,
// their expiry, the user's id and e-mail in the settings.
//
// Access tokens live for an hour or so. A refresh token serves once, so there is one refresh at a
// time, which all askers share and none of them stops.
class StoredSession {
public:
    // Absent while the backend is not configured.
    using MakeClient = std::function<std::optional<SupabaseAuthClient>()>;

    // `onRefused` learns when the server has ended the session and all of it is forgotten, but for
    // the e-mail.
    StoredSession(
        Settings& settings, SupabaseAuthTokenStoring& tokens, Clock& clock, MakeClient makeClient,
        std::function<void()> onRefused = [] { });
    ~StoredSession();

    // The token to send as the bearer. Absent when nobody is signed in, and when the server ended
    // the session just now. Throws when the token has run out and can't be refreshed for the
    // moment.
    Task<std::optional<QString>> validAccessToken(std::stop_token stop);

    // The server has refused this token. It is renewed when the next one is asked for, but once in
    // five minutes: a new one that is refused at once says nothing of the session.
    void handleRefusedToken(const QString& accessToken);

    // The whole session with a valid access token.
    Task<std::optional<SupabaseAuthSession>> load(std::stop_token stop);
    // Of a sign-in. When the tokens can't be saved, nobody is signed in.
    Task<> store(SupabaseAuthSession session, std::stop_token stop);
    void clear();

    bool hasTokens() const;
    // Waits for a keyring that is locked, as after a login without a password. False when there
    // is nothing to wait for.
    Task<bool> becomesReadable(std::stop_token stop);
    // As it is, even when it has run out: for those who can't wait for a refresh.
    std::optional<QString> storedAccessToken() const { return tokens().loadAccessToken(); }
    std::optional<QString> userID() const;
    QString email() const;

    // The `sub` of a JSON Web Token, unchecked.
    static std::optional<QString> userIDFromAccessToken(const QString& accessToken);

private:
    // Without those that a sign-out or a refresh has made void, where only the tokens that were
    // saved last still count. The program may have ended while the keyring was saving them.
    SupabaseAuthTokenStoring& tokens() const;
    Task<> refresh(QString refreshToken, SupabaseAuthClient client, std::stop_token stop);
    Task<> save(SupabaseAuthSession session, std::stop_token stop);
    void storeDetails(const SupabaseAuthSession& session);
    // An earlier form kept the tokens in the settings. Not for a TaskSlot: they must be found as
    // soon as this object is made.
    Task<> migrateLegacyTokens(std::stop_token stop);
    // Whether the stored session is still the one with this refresh token.
    bool holds(const QString& refreshToken) const;
    double expiry() const;
    bool runsOutWithin(double seconds) const;

    Settings& m_settings;
    SupabaseAuthTokenStoring& m_tokens;
    Clock& m_clock;
    MakeClient m_makeClient;
    const std::function<void()> m_onRefused;
    std::optional<Promise<bool>> m_refreshing;
    QDateTime m_refusedAt; // the last token that is renewed because of that
    TaskSlot m_refresh;
    std::stop_source m_migration;
};
