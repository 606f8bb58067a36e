#include <libsecret/secret.h>

#include "KeychainSupabaseAuthTokenStore.h"

#include "base/Localized.h"
#include "base/SerialQueue.h"

namespace {

constexpr char accessTokenAccount[] = "access-token";
constexpr char refreshTokenAccount[] = "refresh-token";

// A service that hangs must not hold up the start, nor the end.
constexpr auto waitTimeLimit = std::chrono::seconds(2);

const SecretSchema schema = {"example.quillfern.SignIn", SECRET_SCHEMA_NONE,
    {{"service", SECRET_SCHEMA_ATTRIBUTE_STRING}, {"account", SECRET_SCHEMA_ATTRIBUTE_STRING}, {}},
    0, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr};

}

SupabaseAuthTokenStoreError::SupabaseAuthTokenStoreError(int status)
    : runtime_error(localizedFormat(
          "Could not store Supabase session in Keychain (status %d).", {QString::number(status)})
              .toStdString())
{
}

// Speaks to the secret service on one thread, in the order of the calls.
class KeychainThread {
public:
    explicit KeychainThread(QString name) : m_name(name.toUtf8()) { }
    ~KeychainThread()
    {
        // What was saved last gets its time, for its tokens can't be had again. Then a pending
        // question to the user is withdrawn. Deletions are still carried out.
        if (!m_queue.finish(waitTimeLimit)) {
            g_cancellable_cancel(m_cancellable);
            m_queue.runBlocking([] { });
        }
        g_object_unref(m_cancellable);
    }

    std::future<SupabaseTokens> read()
    {
        const auto result = std::make_shared<std::promise<SupabaseTokens>>();
        m_queue.add([this, result] {
            result->set_value({find(accessTokenAccount), find(refreshTokenAccount)});
        });
        return result->get_future();
    }

    // Calls `done` on the service's thread with 0 or the status of the failure.
    void save(QByteArray accessToken, QByteArray refreshToken, std::function<void(int)> done)
    {
        m_queue.add([this, accessToken, refreshToken, done] {
            int status = store(refreshTokenAccount, refreshToken);
            if (status == 0) status = store(accessTokenAccount, accessToken);
            if (status != 0) removeBoth();
            done(status);
        });
    }
    void remove()
    {
        m_queue.add([this] { removeBoth(); });
    }

private:
    std::optional<QString> find(const char* account) const
    {
        GHashTable* const attributes = secret_attributes_build(
            &schema, "service", m_name.constData(), "account", account, nullptr);
        // Without the flag to unlock: a locked item is found, but yields no secret.
        GList* const items = secret_service_search_sync(
            nullptr, &schema, attributes, SECRET_SEARCH_LOAD_SECRETS, m_cancellable, nullptr);
        g_hash_table_unref(attributes);
        QString token;
        if (items) {
            if (SecretValue* const value = secret_item_get_secret(SECRET_ITEM(items->data))) {
                token = QString::fromUtf8(secret_value_get_text(value));
                secret_value_unref(value);
            }
            g_list_free_full(items, g_object_unref);
        }
        return token.trimmed().isEmpty() ? std::nullopt : std::optional(token);
    }

    int store(const char* account, const QByteArray& token) const
    {
        GError* error = nullptr;
        secret_password_store_sync(&schema, SECRET_COLLECTION_DEFAULT, m_name.constData(),
            token.constData(), m_cancellable, &error, "service", m_name.constData(), "account",
            account, nullptr);
        if (!error) return 0;
        const int status = error->code != 0 ? error->code : -1;
        g_error_free(error);
        return status;
    }

    void removeBoth() const
    {
        for (const char* account : {accessTokenAccount, refreshTokenAccount})
            secret_password_clear_sync(&schema, nullptr, nullptr, "service", m_name.constData(),
                "account", account, nullptr);
    }

    const QByteArray m_name;
    GCancellable* const m_cancellable = g_cancellable_new();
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
    m_service->save(accessToken.toUtf8(), refreshToken.toUtf8(),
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
