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

    const Published<bool>& isGoogleSignedIn() const { return m_isGoogleSignedIn; }
    const Published<bool>& isDeveloperModeEnabled() const { return m_isDeveloperModeEnabled; }
    // A sign-in is under way.
    const Published<bool>& isValidating() const { return m_isValidating; }
    const Published<std::optional<QString>>& validationErrorMessage() const
    {
        return m_validationErrorMessage;
    }
    // The account's e-mail; empty when none is known.
    const Published<QString>& emailInput() const { return m_emailInput; }

    std::optional<QString> signedInEmail() const;
    std::optional<QString> storedUserID() const { return m_session.userID(); }
    bool isDeveloperAccount() const;

    // Opens the browser, unless a stored session still serves. A sign-in that runs is left alone.
    void signInWithGoogle();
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

private:
    Task<> runSignIn(std::stop_token stop);
    Task<> saveRole(QString role, std::optional<QString> detail, std::stop_token stop);
    void signOutIfRefused();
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

    Published<bool> m_isGoogleSignedIn;
    Published<bool> m_isDeveloperModeEnabled;
    Published<bool> m_isValidating;
    Published<std::optional<QString>> m_validationErrorMessage;
    Published<QString> m_emailInput;

    bool m_hasSignedOut = false; // while a sign-in runs, which then ends quietly
    TaskSlot m_signIn;
    TaskSlot m_roleSaving;
};
