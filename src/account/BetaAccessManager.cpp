#include "BetaAccessManager.h"

#include "app/UserDefaultsKeyCatalog.h"
#include "base/Failure.h"
#include "base/Localized.h"

#include <QScopedValueRollback>
#include <QTimeZone>

namespace Key = UserDefaultsKeyCatalog;

BetaAccessManager::BetaAccessManager(AccountConfiguration configuration, Settings& settings,
    HttpClient& http, Clock& clock, QuillfernAnalytics& analytics,
    std::unique_ptr<SupabaseAuthTokenStoring> tokenStore,
    SupabaseGoogleOAuthClient::OpenURL openURL)
    : m_configuration(std::move(configuration))
    , m_settings(settings)
    , m_http(http)
    , m_clock(clock)
    , m_analytics(analytics)
    , m_tokenStore(std::move(tokenStore))
    , m_googleOAuthClient(std::move(openURL), m_configuration.callbackSchemes, clock)
    , m_session(
          settings, *m_tokenStore, clock, [this] { return makeClient(); },
          [this] { handleRefusedSession(); })
{
    isGoogleSignedIn.set(m_session.hasTokens());
    emailInput.set(m_session.email());
    isDeveloperModeEnabled.set(settings.flag(Key::developerModeEnabled) && isDeveloperAccount());
    awaitStoredSession();
}

std::optional<QString> BetaAccessManager::signedInEmail() const
{
    const QString email = emailInput().trimmed();
    return email.isEmpty() ? std::nullopt : std::optional(email);
}

bool BetaAccessManager::isDeveloperAccount() const
{
    return m_configuration.developerAccountEmails.contains(emailInput().trimmed().toLower());
}

void BetaAccessManager::signInWithGoogle()
{
    if (isValidating()) return;
    validationErrorMessage.set(std::nullopt);
    const auto fail = [this](const QString& text) { validationErrorMessage.set(text); };
    if (!m_configuration.publishableKey)
        return fail(localized("beta.error.supabase_publishable_key_required",
            "Supabase publishable key is not configured."));
    if (!m_configuration.authURL)
        return fail(localized(
            "google_login.error.auth_not_configured", "Google sign-in is not configured."));
    if (!m_configuration.redirectURL)
        return fail(localized("google_login.error.redirect_not_configured",
            "Google sign-in redirect is not configured."));

    m_hasSignedOut = m_hasSignedInByItself = false;
    m_storedSession.cancel();
    isValidating.set(true);
    m_signIn.start([this](std::stop_token stop) -> Task<> {
        try {
            co_await runSignIn(stop);
        } catch (const std::exception& error) {
            qWarning("⚠️ Sign-in failed: %s", qPrintable(loggedFailureText(error)));
            if (!m_hasSignedOut) validationErrorMessage.set(failureText(error));
        }
        isValidating.set(false);
        awaitStoredSession();
    });
}

void BetaAccessManager::cancelSignIn()
{
    if (!isValidating()) return;
    if (m_isSavingSignIn) m_session.clear();
    if (!isGoogleSignedIn() && !m_hasSignedOut)
        validationErrorMessage.set(SupabaseGoogleOAuthClient::cancellationText());
    stopSignIn();
    awaitStoredSession();
}

void BetaAccessManager::stopSignIn()
{
    m_signIn.cancel();
    m_googleOAuthClient.cancelPendingFlow();
    isValidating.set(false);
}

void BetaAccessManager::awaitStoredSession()
{
    if (isGoogleSignedIn()) return;
    m_storedSession.start([this](std::stop_token stop) -> Task<> {
        if (!co_await m_session.becomesReadable(stop)) co_return;
        m_hasSignedInByItself = true;
        publishAccount(m_session.email(), true);
        if (isValidating()) stopSignIn();
    });
}

Task<> BetaAccessManager::runSignIn(std::stop_token stop)
{
    const SupabaseAuthClient client = *makeClient();
    auto session = co_await m_session.load(stop);
    if (m_hasSignedOut) co_return;
    if (!session) {
        awaitStoredSession(); // a browser that starts often has the keyring unlocked
        const auto credentials = co_await m_googleOAuthClient.authenticate(
            *m_configuration.authURL, *m_configuration.redirectURL, stop);
        m_storedSession.cancel();
        if (m_hasSignedOut) co_return;
        session = co_await client.exchangeCodeForSession(
            credentials.authCode, credentials.codeVerifier, stop);
        if (m_hasSignedOut) co_return;
        const QScopedValueRollback isSaving(m_isSavingSignIn, true);
        co_await m_session.store(*session, stop);
        if (m_hasSignedOut) co_return;
        publishAccount(session->email, true);
    }

    // The tokens are stored already, and may have been refreshed by others since.
    co_await client.recordAppUserSignIn(
        session->accessToken, QString::fromUtf8(QTimeZone::systemTimeZoneId()), stop);
    if (m_hasSignedOut) co_return;
    publishAccount(session->email, true);
    m_analytics.identify(session->userID, session->email);
}

void BetaAccessManager::signOut(std::optional<QString> errorMessage, Email email)
{
    m_hasSignedOut = true;
    m_session.clear();
    if (email == Email::Clear) m_settings.remove(Key::betaAccessEmail);
    validationErrorMessage.setSilently(std::move(errorMessage));
    publishAccount(email == Email::Clear ? QString() : emailInput(), false);
    validationErrorMessage.announce();
}

void BetaAccessManager::publishAccount(const QString& email, bool isSignedIn)
{
    emailInput.setSilently(email);
    isGoogleSignedIn.setSilently(isSignedIn);
    if (!isDeveloperAccount()) {
        m_settings.set(Key::developerModeEnabled, false);
        isDeveloperModeEnabled.setSilently(false);
    }
    emailInput.announce();
    isDeveloperModeEnabled.announce();
    isGoogleSignedIn.announce();
}

void BetaAccessManager::handleRefusedSession()
{
    if (!isGoogleSignedIn()) return;
    const bool isSigningIn = isValidating(); // then the browser asks for a new one at once
    signOut(isSigningIn ? std::nullopt
                        : std::optional(localized("Your sign-in has ended. Sign in again, so that "
                                                  "your sessions are saved.")),
        Email::Keep);
    if (isSigningIn) m_hasSignedOut = false; // that was no wish of the user
}

void BetaAccessManager::setDeveloperModeEnabled(bool isEnabled)
{
    const bool isAllowed = isEnabled && isDeveloperAccount();
    m_settings.set(Key::developerModeEnabled, isAllowed);
    isDeveloperModeEnabled.set(isAllowed);
}

void BetaAccessManager::saveUserRole(const QString& role, const std::optional<QString>& detail)
{
    m_roleSaving.start([this, role, detail](std::stop_token stop) -> Task<> {
        try {
            co_await saveRole(role, detail, stop);
        } catch (const std::exception&) {
            // The role helps the backend; the user doesn't wait for it.
        }
    });
}

Task<> BetaAccessManager::saveRole(
    QString role, std::optional<QString> detail, std::stop_token stop)
{
    const auto client = makeClient();
    if (!client) co_return;
    const auto accessToken = co_await m_session.validAccessToken(stop);
    if (accessToken) co_await client->setAppUserRole(role, detail, *accessToken, stop);
}

std::optional<SupabaseAuthClient> BetaAccessManager::makeClient() const
{
    if (!m_configuration.publishableKey) return std::nullopt;
    return SupabaseAuthClient(
        m_configuration.supabaseURL, *m_configuration.publishableKey, m_http, m_clock);
}
