#pragma once

#include "AccountConfiguration.h"
#include "StoredSession.h"
#include "SupabaseGoogleOAuthClient.h"
#include "analytics/QuillfernAnalytics.h"
#include "base/Published.h"

// The user's account: who is signed in, signing in and out, developer mode.
class BetaAccessManager {
public:
    BetaAccessManager(AccountConfiguration configuration, Settings& settings, HttpClient& http,
        Clock& clock, QuillfernAnalytics& analytics,
        std::unique_ptr<SupabaseAuthTokenStoring> tokenStore,
        SupabaseGoogleOAuthClient::OpenURL openURL);

    PublishedBy<BetaAccessManager, bool> isGoogleSignedIn;
    PublishedBy<BetaAccessManager, bool> isDeveloperModeEnabled;
    PublishedBy<BetaAccessManager, bool> isValidating; // a sign-in is under way
    PublishedBy<BetaAccessManager, std::optional<QString>> validationErrorMessage;
    PublishedBy<BetaAccessManager, QString> emailInput; // the account's; empty when none is known

    std::optional<QString> signedInEmail() const;
    std::optional<QString> storedUserID() const { return m_session.userID(); }
    bool isDeveloperAccount() const;
    // When the keyring was unlocked, some time after the start.
    bool hasSignedInByItself() const { return m_hasSignedInByItself; }

    // Opens the browser, unless a stored session still serves, or comes to light meanwhile when the
    // keyring is unlocked. A sign-in that runs is left alone.
    void signInWithGoogle();
    // Whatever it waits for: the browser, the server or the keyring.
    void cancelSignIn();
    SupabaseGoogleOAuthClient& googleOAuthClient() { return m_googleOAuthClient; }

    enum class Email { Keep, Clear };
    void signOut(std::optional<QString> errorMessage, Email email);

    void setDeveloperModeEnabled(bool isEnabled);

    // Tells the backend what the user works as. Fails silently.
    void saveUserRole(const QString& role, const std::optional<QString>& detail);

    // See StoredSession. Every request to the backend asks for it anew.
    Task<std::optional<QString>> validAccessToken(std::stop_token stop)
    {
        return m_session.validAccessToken(stop);
    }
    void handleRefusedToken(const QString& token) { m_session.handleRefusedToken(token); }
    // For last requests, which can't wait for a refresh. It may have run out.
    std::optional<QString> storedAccessToken() const { return m_session.storedAccessToken(); }

private:
    Task<> runSignIn(std::stop_token stop);
    Task<> saveRole(QString role, std::optional<QString> detail, std::stop_token stop);
    void stopSignIn();
    void handleRefusedSession();
    void awaitStoredSession();
    void publishAccount(const QString& email, bool isSignedIn);
    std::optional<SupabaseAuthClient> makeClient() const;

    const AccountConfiguration m_configuration;
    Settings& m_settings;
    HttpClient& m_http;
    Clock& m_clock;
    QuillfernAnalytics& m_analytics;
    const std::unique_ptr<SupabaseAuthTokenStoring> m_tokenStore;
    SupabaseGoogleOAuthClient m_googleOAuthClient;
    StoredSession m_session;

    bool m_hasSignedInByItself = false;
    bool m_isSavingSignIn = false;
    bool m_hasSignedOut = false; // while a sign-in runs, which then ends quietly
    TaskSlot m_storedSession;
    TaskSlot m_signIn;
    TaskSlot m_roleSaving;
};
