#include "KeychainSupabaseAuthTokenStore.h"

#include "DesktopSecrets.h"
#include "base/Localized.h"
#include "base/SerialQueue.h"

namespace {

constexpr char accessTokenAccount[] = "access-token";
constexpr char refreshTokenAccount[] = "refresh-token";

// A service that hangs must not hold up the start, nor the end.
constexpr auto waitTimeLimit = std::chrono::seconds(2);

QString textOfStatus(int status)
{
    if (status == SupabaseAuthTokenStoreError::noSecretService)
        return localized("This desktop has no keyring to keep your sign-in. Install the package "
                         "gnome-keyring, then sign in again.");
    return localizedFormat(
        "Could not store Supabase session in Keychain (status %d).", {QString::number(status)});
}

}

SupabaseAuthTokenStoreError::SupabaseAuthTokenStoreError(int status)
    : runtime_error(textOfStatus(status).toStdString())
{
}

// Speaks to the secret service on one thread, in the order of the calls.
class KeychainThread {
public:
    explicit KeychainThread(const QString& name) : m_service(name)
    {
        m_queue.add([this] {
            m_service.start(m_end.get_token());
            m_service.openWithoutQuestion(m_end.get_token());
        });
    }
    ~KeychainThread()
    {
        // What was saved last gets its time, for its tokens can't be had again. Then a pending
        // question to the user is withdrawn, and deletions get theirs.
        m_queue.finish(waitTimeLimit);
        m_withdrawal.request_stop();
        m_queue.finish(waitTimeLimit);
        m_end.request_stop();
    }

    std::future<SupabaseTokens> read()
    {
        const auto result = std::make_shared<std::promise<SupabaseTokens>>();
        m_queue.add([this, result, stop = m_withdrawal.get_token()] {
            result->set_value({m_service.find(accessTokenAccount, stop),
                m_service.find(refreshTokenAccount, stop)});
        });
        return result->get_future();
    }

    // Calls `done` on the service's thread with 0 or the status of the failure.
    void save(QString accessToken, QString refreshToken, std::function<void(int)> done)
    {
        m_queue.add([this, accessToken, refreshToken, done, stop = m_withdrawal.get_token()] {
            m_service.start(stop);
            int status = m_service.store(refreshTokenAccount, refreshToken, stop);
            if (status == 0) status = m_service.store(accessTokenAccount, accessToken, stop);
            if (status != 0) removeBoth();
            done(status);
        });
    }
    void remove()
    {
        std::exchange(m_withdrawal, {}).request_stop();
        m_queue.add([this] { removeBoth(); });
    }

private:
    void removeBoth()
    {
        for (const char* account : {accessTokenAccount, refreshTokenAccount})
            m_service.remove(account, m_end.get_token());
    }

    DesktopSecrets m_service;
    std::stop_source m_withdrawal; // of the reading and saving that was asked for so far
    std::stop_source m_end;
    SerialQueue m_queue;
};

KeychainSupabaseAuthTokenStore::KeychainSupabaseAuthTokenStore(QString serviceName)
    : m_service(std::make_unique<KeychainThread>(std::move(serviceName)))
{
}

KeychainSupabaseAuthTokenStore::~KeychainSupabaseAuthTokenStore() = default;

Task<> KeychainSupabaseAuthTokenStore::saveTokens(
    QString accessToken, QString refreshToken, std::stop_token stop)
{
    m_isCurrent = true;
    m_accessToken = accessToken;
    m_refreshToken = refreshToken;
    const Promise<int> saved;
    m_service->save(accessToken, refreshToken,
        [saved](int status) { later([saved, status] { saved.resolve(status); }); });
    const int status = co_await saved.result(stop);
    if (status != 0) throw SupabaseAuthTokenStoreError(status);
}

void KeychainSupabaseAuthTokenStore::clearTokens()
{
    m_isCurrent = true;
    m_accessToken = m_refreshToken = std::nullopt;
    m_service->remove();
}

std::optional<QString> KeychainSupabaseAuthTokenStore::load(const std::optional<QString>& token)
{
    if (!token && !m_isCurrent) {
        const bool isWaitedFor = m_reading.valid();
        if (!isWaitedFor) m_reading = m_service->read();
        if (m_reading.wait_for(isWaitedFor ? waitTimeLimit.zero() : waitTimeLimit)
            == std::future_status::ready) {
            const SupabaseTokens found = m_reading.get();
            m_accessToken = found.accessToken;
            m_refreshToken = found.refreshToken;
        }
    }
    return token;
}

std::unique_ptr<SupabaseAuthTokenStoring> makeDefaultTokenStore(
    const QProcessEnvironment& environment, const Configuration& configuration)
{
    if (isRunningTests(environment)) return std::make_unique<VolatileSupabaseAuthTokenStore>();
    return std::make_unique<KeychainSupabaseAuthTokenStore>(
        configuration.name.endsWith("-dev") ? "Quillfern Dev Sign In" : "Quillfern Sign In");
}
