#include "SupabaseGoogleOAuthClient.h"

#include "base/Localized.h"
#include "base/Slugs.h"

#include <QCryptographicHash>
#include <QRandomGenerator>
#include <QUrlQuery>

using namespace std::chrono_literals;

namespace {

constexpr auto callbackTimeLimit = 120s;

// A plus sign in a code is a plus sign. Only the first item of a name counts.
QString firstItem(const QUrl& url, const QString& name)
{
    return QUrlQuery(url).queryItemValue(name, QUrl::FullyDecoded);
}

QString authorizationCode(const QUrl& url)
{
    for (const char* name : {"error_description", "error"})
        if (QString refusal = firstItem(url, name); !refusal.isEmpty())
            throw SupabaseGoogleOAuthError(refusal.replace('+', ' ')); // as servers write spaces
    const QString code = firstItem(url, "code").trimmed();
    if (code.isEmpty())
        throw SupabaseGoogleOAuthError(localized("google_login.error.missing_code",
            "Google sign-in did not return an activation code."));
    return code;
}

}

SupabaseGoogleOAuthClient::SupabaseGoogleOAuthClient(
    OpenURL openURL, QStringList allowedCallbackSchemes, Clock& clock)
    : m_openURL(std::move(openURL))
    , m_allowedCallbackSchemes(std::move(allowedCallbackSchemes))
    , m_clock(clock)
{
}

Task<SupabaseGoogleOAuthCredentials> SupabaseGoogleOAuthClient::authenticate(
    QUrl authBaseURL, QUrl redirectURL, std::stop_token stop)
{
    const QString codeVerifier = makeCodeVerifier();
    const QUrl authorizeURL =
        makeAuthorizeURL(authBaseURL, redirectURL, makeCodeChallenge(codeVerifier));
    if (redirectURL.scheme().isEmpty())
        throw SupabaseGoogleOAuthError(localized("google_login.error.redirect_not_configured",
            "Google sign-in redirect is not configured."));

    cancelPendingFlow();
    const Code code;
    m_pendingFlow = code;
    if (m_openURL(authorizeURL))
        m_callbackTimeout.start([this](std::stop_token stop) -> Task<> {
            co_await m_clock.sleep(callbackTimeLimit, stop);
            failPendingFlow(
                localized("google_login.error.timeout", "Google sign-in timed out. Try again."));
        });
    else
        failPendingFlow(
            localized("google_login.error.start_failed", "Could not start Google sign-in."));
    co_return {co_await code.result(stop), codeVerifier, redirectURL};
}

void SupabaseGoogleOAuthClient::handleCallback(const QUrl& url)
{
    if (!m_pendingFlow) return;
    if (!url.isValid() || !m_allowedCallbackSchemes.contains(url.scheme(), Qt::CaseInsensitive))
        return failPendingFlow(localized(
            "google_login.error.invalid_callback", "Google sign-in returned an invalid callback."));
    try {
        const QString received = authorizationCode(url);
        takePendingFlow()->resolve(received);
    } catch (const SupabaseGoogleOAuthError& error) {
        failPendingFlow(error.what());
    }
}

void SupabaseGoogleOAuthClient::cancelPendingFlow() { failPendingFlow(cancellationText()); }

QString SupabaseGoogleOAuthClient::cancellationText()
{
    return localized("google_login.error.cancelled", "Google sign-in was cancelled.");
}

void SupabaseGoogleOAuthClient::failPendingFlow(const QString& message)
{
    if (const auto flow = takePendingFlow()) flow->fail(SupabaseGoogleOAuthError(message));
}

std::optional<SupabaseGoogleOAuthClient::Code> SupabaseGoogleOAuthClient::takePendingFlow()
{
    m_callbackTimeout.cancel();
    return std::exchange(m_pendingFlow, std::nullopt);
}

bool SupabaseGoogleOAuthClient::isAuthCallbackURL(const QUrl& url)
{
    return url.host() == "auth" && pathOfProgramLink(url).toLower() == "callback";
}

QString SupabaseGoogleOAuthClient::makeCodeVerifier()
{
    static const QString alphabet =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-._~";
    std::array<quint32, 14> random;
    QRandomGenerator::system()->fillRange(random.data(), random.size());
    QString verifier;
    for (const quint32 bytes : random)
        for (int shift = 0; shift < 32; shift += 8)
            verifier += alphabet[((bytes >> shift) & 0xff) % alphabet.size()];
    return verifier;
}

QString SupabaseGoogleOAuthClient::makeCodeChallenge(const QString& codeVerifier)
{
    return QCryptographicHash::hash(codeVerifier.toUtf8(), QCryptographicHash::Sha256)
        .toBase64(QByteArray::Base64UrlEncoding | QByteArray::OmitTrailingEquals);
}

QUrl SupabaseGoogleOAuthClient::makeAuthorizeURL(
    QUrl authBaseURL, const QUrl& redirectURL, const QString& codeChallenge)
{
    if (!authBaseURL.isValid() || authBaseURL.isEmpty())
        throw SupabaseGoogleOAuthError(localized(
            "google_login.error.auth_not_configured", "Google sign-in is not configured."));
    const QString path = authBaseURL.path();
    authBaseURL.setPath(path + (path.endsWith('/') ? "authorize" : "/authorize"));
    // Encoded here, for QUrlQuery would leave an "&" or "#" inside a value as it is.
    QStringList items;
    for (const auto& [name, value] : std::vector<std::pair<QString, QString>>{
             {"provider", "google"}, {"redirect_to", redirectURL.toString(QUrl::FullyEncoded)},
             {"scopes", "openid email profile"}, {"code_challenge", codeChallenge},
             {"code_challenge_method", "s256"}, {"prompt", "select_account"}})
        items += name + "=" + QUrl::toPercentEncoding(value);
    authBaseURL.setQuery(items.join('&'), QUrl::StrictMode);
    return authBaseURL;
}
