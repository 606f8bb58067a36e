#include "StoredSession.h"

#include "app/UserDefaultsKeyCatalog.h"

#include <QCryptographicHash>

namespace Key = UserDefaultsKeyCatalog;

namespace {

constexpr double refreshLeadSeconds = 300;
constexpr auto keyringInterval = std::chrono::seconds(1);

QString hashOf(const QString& token)
{
    return QCryptographicHash::hash(token.toUtf8(), QCryptographicHash::Sha256).toHex();
}

bool isRefusal(const SupabaseAuthClientError& error)
{
    return error.isOfServer
        && (error.statusCode == 400 || error.statusCode == 401 || error.statusCode == 403);
}

}

StoredSession::StoredSession(Settings& settings, SupabaseAuthTokenStoring& tokens, Clock& clock,
    MakeClient makeClient, std::function<void()> onRefused)
    : m_settings(settings)
    , m_tokens(tokens)
    , m_clock(clock)
    , m_makeClient(std::move(makeClient))
    , m_onRefused(std::move(onRefused))
{
    static_cast<void>(migrateLegacyTokens(m_migration.get_token()));
}

StoredSession::~StoredSession() { m_migration.request_stop(); }

SupabaseAuthTokenStoring& StoredSession::tokens() const
{
    if (m_settings.flag(Key::areStoredSupabaseTokensVoid)) {
        const auto refreshToken = m_tokens.loadRefreshToken();
        if (refreshToken
            && hashOf(*refreshToken) != m_settings.text(Key::supabaseRefreshTokenHash)) {
            m_settings.remove(Key::betaAccessUserID);
            m_tokens.clearTokens();
        }
    }
    return m_tokens;
}

// Some keyrings tell nobody that they were unlocked, others hide what is locked. So it is tried.
Task<bool> StoredSession::becomesReadable(std::stop_token stop)
{
    while (!hasTokens() && !m_settings.text(Key::betaAccessUserID).isEmpty())
        co_await m_clock.sleep(keyringInterval, stop);
    co_return hasTokens();
}

Task<std::optional<QString>> StoredSession::validAccessToken(std::stop_token stop)
{
    const auto accessToken = tokens().loadAccessToken();
    if (!accessToken || expiry() <= 0 || !runsOutWithin(refreshLeadSeconds)) co_return accessToken;

    if (!m_refreshing) {
        const auto refreshToken = tokens().loadRefreshToken();
        const auto client = m_makeClient();
        if (!refreshToken || !client) co_return std::nullopt;
        m_refreshing.emplace();
        m_refresh.start([this, refreshToken, client](std::stop_token stop) {
            return refresh(*refreshToken, *client, stop);
        });
    }
    const Promise<bool> refreshing = *m_refreshing;
    try {
        co_await refreshing.result(stop);
    } catch (const std::exception&) {
        // The server could not be asked. What is stored still serves until it really runs out.
        if (tokens().loadAccessToken() && runsOutWithin(0)) throw;
    }
    co_return tokens().loadAccessToken();
}

void StoredSession::handleRefusedToken(const QString& accessToken)
{
    const QDateTime now = m_clock.now();
    // The clock may have been put back.
    const bool wasJustRenewed = m_refusedAt.isValid() && std::abs(m_refusedAt.secsTo(now)) < 300;
    if (accessToken != tokens().loadAccessToken() || wasJustRenewed || !m_makeClient()) return;
    m_refusedAt = now;
    m_settings.set(Key::supabaseAccessTokenExpiresAt, 1.0);
}

Task<> StoredSession::refresh(QString refreshToken, SupabaseAuthClient client, std::stop_token stop)
{
    std::exception_ptr failure;
    std::optional<Task<>> saving;
    // Meanwhile the user may have signed out, or in with another account: then the outcome says
    // nothing about what is stored now.
    try {
        const SupabaseAuthSession session = co_await client.refreshSession(refreshToken, stop);
        if (holds(refreshToken)) saving.emplace(save(session, stop));
    } catch (const SupabaseAuthClientError& error) {
        if (!isRefusal(error)) {
            failure = std::current_exception();
        } else if (holds(refreshToken)) {
            clear();
            m_onRefused();
        }
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    const auto refreshing = std::exchange(m_refreshing, std::nullopt);
    if (failure)
        refreshing->fail(failure);
    else
        refreshing->resolve(true);

    // Nobody waits for this: the keyring may ask the user, who may be away.
    try {
        if (saving) co_await *saving;
    } catch (const SupabaseAuthTokenStoreError&) {
        // The new tokens serve until the program ends. Those that were saved are spent.
        m_settings.set(Key::areStoredSupabaseTokensVoid, true);
    }
}

Task<std::optional<SupabaseAuthSession>> StoredSession::load(std::stop_token stop)
{
    const auto accessToken = co_await validAccessToken(stop);
    const auto refreshToken = tokens().loadRefreshToken();
    if (!accessToken || !refreshToken) co_return std::nullopt;
    co_return SupabaseAuthSession{*accessToken, *refreshToken, qint64(expiry()),
        userID().value_or(QString()), email().trimmed()};
}

Task<> StoredSession::store(SupabaseAuthSession session, std::stop_token stop)
{
    // A locked keyring may hold somebody else's, and the program may end before it is unlocked.
    m_settings.set(Key::areStoredSupabaseTokensVoid, true);
    try {
        co_await save(session, stop);
    } catch (const SupabaseAuthTokenStoreError&) {
        if (holds(session.refreshToken)) clear();
        throw;
    }
}

Task<> StoredSession::save(SupabaseAuthSession session, std::stop_token stop)
{
    // First, for the program may end while the tokens are being saved. Without their expiry they
    // would never be refreshed.
    storeDetails(session);
    co_await m_tokens.saveTokens(session.accessToken, session.refreshToken, stop);
    if (holds(session.refreshToken)) m_settings.remove(Key::areStoredSupabaseTokensVoid);
}

void StoredSession::storeDetails(const SupabaseAuthSession& session)
{
    m_settings.remove(Key::supabaseAccessToken);
    m_settings.remove(Key::supabaseRefreshToken);
    m_settings.set(Key::supabaseAccessTokenExpiresAt, double(session.expiresAt));
    m_settings.set(Key::supabaseRefreshTokenHash, hashOf(session.refreshToken));
    m_settings.set(Key::betaAccessEmail, session.email);
    m_settings.set(Key::betaAccessUserID, session.userID);
}

void StoredSession::clear()
{
    for (const QString& key :
        {Key::supabaseAccessToken, Key::supabaseRefreshToken, Key::supabaseAccessTokenExpiresAt,
            Key::supabaseRefreshTokenHash, Key::betaAccessUserID})
        m_settings.remove(key);
    // A locked keyring keeps them. Then they are deleted when they are found again.
    m_settings.set(Key::areStoredSupabaseTokensVoid, true);
    m_tokens.clearTokens();
}

bool StoredSession::hasTokens() const
{
    return tokens().loadAccessToken() && tokens().loadRefreshToken();
}

bool StoredSession::holds(const QString& refreshToken) const
{
    return tokens().loadRefreshToken() == std::optional(refreshToken);
}

std::optional<QString> StoredSession::userID() const
{
    const QString stored = m_settings.text(Key::betaAccessUserID).trimmed();
    if (!stored.isEmpty()) return stored;
    const auto accessToken = tokens().loadAccessToken();
    return accessToken ? userIDFromAccessToken(*accessToken) : std::nullopt;
}

QString StoredSession::email() const { return m_settings.text(Key::betaAccessEmail); }

double StoredSession::expiry() const
{
    return m_settings.value<double>(Key::supabaseAccessTokenExpiresAt).value_or(0);
}

bool StoredSession::runsOutWithin(double seconds) const
{
    return expiry() <= double(m_clock.now().toMSecsSinceEpoch()) / 1000 + seconds;
}

std::optional<QString> StoredSession::userIDFromAccessToken(const QString& accessToken)
{
    const QStringList pieces = accessToken.split('.', Qt::SkipEmptyParts);
    if (pieces.size() < 2) return std::nullopt;
    const auto payload = QByteArray::fromBase64Encoding(pieces[1].toUtf8(),
        QByteArray::Base64UrlEncoding | QByteArray::AbortOnBase64DecodingErrors);
    if (!payload) return std::nullopt;
    const Json claims = Json::parse(payload.decoded.toStdString(), nullptr, false);
    if (!claims.is_object() || !claims.contains("sub") || !claims["sub"].is_string())
        return std::nullopt;
    const QString userID = fromJson<QString>(claims["sub"]).trimmed();
    return userID.isEmpty() ? std::nullopt : std::optional(userID);
}

Task<> StoredSession::migrateLegacyTokens(std::stop_token stop)
{
    const QString accessToken = m_settings.text(Key::supabaseAccessToken).trimmed();
    const QString refreshToken = m_settings.text(Key::supabaseRefreshToken).trimmed();
    if (accessToken.isEmpty() || refreshToken.isEmpty()) co_return;
    if (tokens().loadAccessToken() || tokens().loadRefreshToken()) co_return;
    try {
        co_await tokens().saveTokens(accessToken, refreshToken, stop);
        m_settings.remove(Key::supabaseAccessToken);
        m_settings.remove(Key::supabaseRefreshToken);
    } catch (const SupabaseAuthTokenStoreError&) {
        // They stay where they are, for the next start.
    }
}
