#include <libsecret/secret.h>

#include "DesktopSecrets.h"

#include "SupabaseAuthTokenStore.h"

#include <QScopeGuard>

namespace {

const SecretSchema schema = {"example.quillfern.SignIn", SECRET_SCHEMA_NONE,
    {{"service", SECRET_SCHEMA_ATTRIBUTE_STRING}, {"account", SECRET_SCHEMA_ATTRIBUTE_STRING}, {}},
    0, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr};

constexpr char secretsName[] = "org.freedesktop.secrets";

struct BusObject {
    const char* name;
    const char* path;
    const char* interface;
};
constexpr BusObject busItself = {"org.freedesktop.DBus", "/", "org.freedesktop.DBus"};
constexpr BusObject wallet = {"org.kde.kwalletd5", "/modules/kwalletd5", "org.kde.KWallet"};
constexpr BusObject secretService = {
    secretsName, "/org/freedesktop/secrets", "org.freedesktop.Secret.Service"};

struct Release {
    void operator()(GVariant* value) const { g_variant_unref(value); }
    void operator()(GMainContext* context) const { g_main_context_unref(context); }
    void operator()(GHashTable* table) const { g_hash_table_unref(table); }
    void operator()(SecretValue* value) const { secret_value_unref(value); }
    void operator()(void* object) const { g_object_unref(object); }
};
template <typename T>
using Owned = std::unique_ptr<T, Release>;

// Of a reply that is one, or the path of an object
QByteArray textIn(const Owned<GVariant>& reply)
{
    if (!reply
        || (!g_variant_is_of_type(reply.get(), G_VARIANT_TYPE("(s)"))
            && !g_variant_is_of_type(reply.get(), G_VARIANT_TYPE("(o)"))))
        return {};
    const Owned<GVariant> text(g_variant_get_child_value(reply.get(), 0));
    return g_variant_get_string(text.get(), nullptr);
}

bool beginsWithTrue(GVariant* values)
{
    return values && g_variant_n_children(values) > 0
        && g_variant_equal(Owned<GVariant>(g_variant_get_child_value(values, 0)).get(),
            Owned<GVariant>(g_variant_new_boolean(true)).get());
}

}

// Waits for GLib's asynchronous calls. Their blocking twins can't be left, and some never return.
class SecretServiceCalls {
public:
    using Begin = std::function<void(GCancellable*, GAsyncReadyCallback, void*)>;

    // Null when it was stopped.
    Owned<GAsyncResult> waitFor(const Begin& begin, std::stop_token stop)
    {
        if (stop.stop_requested()) return nullptr;
        const auto inContext = enterContext();
        runPending(); // libsecret hears here that a service has gone

        using Result = std::shared_ptr<Owned<GAsyncResult>>; // it may come when nobody waits
        const Result result = std::make_shared<Owned<GAsyncResult>>();
        const Owned<GCancellable> cancellable(g_cancellable_new());
        const auto keep = [](GObject*, GAsyncResult* given, void* place) {
            const std::unique_ptr<Result> result(static_cast<Result*>(place));
            (*result)->reset(G_ASYNC_RESULT(g_object_ref(given)));
        };
        begin(cancellable.get(), keep, new Result(result));

        const std::stop_callback wake(stop, [this] { g_main_context_wakeup(m_context.get()); });
        while (!*result && !stop.stop_requested()) g_main_context_iteration(m_context.get(), true);
        if (*result) return std::move(*result);
        g_cancellable_cancel(cancellable.get()); // withdraws a question to the user
        runPending();
        return nullptr;
    }

    // For a call that may ask the user; null, too, when they decline. KWallet tells so in a form
    // after which libsecret never ends the call.
    Owned<GAsyncResult> waitForUser(const Begin& begin, std::stop_token stop)
    {
        if (!bus()) return nullptr;
        const auto inContext = enterContext();
        std::stop_source end;
        const std::stop_callback onStop(stop, [&end] { end.request_stop(); });
        const auto onCompleted = [](GDBusConnection*, const char*, const char*, const char*,
                                     const char*, GVariant* isDismissed, void* end) {
            if (beginsWithTrue(isDismissed)) static_cast<std::stop_source*>(end)->request_stop();
        };
        // Without a rule of its own it hears only of the questions that libsecret listens to.
        const guint subscription = g_dbus_connection_signal_subscribe(bus(), nullptr,
            "org.freedesktop.Secret.Prompt", "Completed", nullptr, nullptr,
            G_DBUS_SIGNAL_FLAGS_NO_MATCH_RULE, onCompleted, &end, nullptr);
        auto result = waitFor(begin, end.get_token());
        g_dbus_connection_signal_unsubscribe(bus(), subscription);
        return result;
    }

    // Null when it fails. `arguments` is null for none.
    Owned<GVariant> ask(
        const BusObject& object, const char* method, GVariant* arguments, std::stop_token stop)
    {
        const Owned<GVariant> kept(arguments ? g_variant_ref_sink(arguments) : nullptr);
        if (!bus()) return nullptr;
        const auto result = waitFor(
            [&](auto... ending) {
                g_dbus_connection_call(bus(), object.name, object.path, object.interface, method,
                    arguments, nullptr, G_DBUS_CALL_FLAGS_NONE, -1, ending...);
            },
            stop);
        if (!result) return nullptr;
        return Owned<GVariant>(g_dbus_connection_call_finish(bus(), result.get(), nullptr));
    }

private:
    QScopeGuard<std::function<void()>> enterContext()
    {
        g_main_context_push_thread_default(m_context.get());
        return QScopeGuard<std::function<void()>>(
            [this] { g_main_context_pop_thread_default(m_context.get()); });
    }
    void runPending()
    {
        while (g_main_context_iteration(m_context.get(), false)) { }
    }
    // The connection that libsecret uses, too.
    GDBusConnection* bus()
    {
        if (!m_bus) m_bus.reset(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
        if (m_bus) g_dbus_connection_set_exit_on_close(m_bus.get(), false);
        return m_bus.get();
    }

    const Owned<GMainContext> m_context{g_main_context_new()};
    Owned<GDBusConnection> m_bus;
};

DesktopSecrets::DesktopSecrets(const QString& name)
    : m_name(name.toUtf8())
    , m_calls(std::make_unique<SecretServiceCalls>())
{
}

// What libsecret keeps of the service would hear nothing any more.
DesktopSecrets::~DesktopSecrets() { secret_service_disconnect(); }

void DesktopSecrets::start(std::stop_token stop)
{
    if (!ownerOf(secretsName, stop).isEmpty()) return;
    // In Plasma no other one may come first: after a login with a password the tokens are in
    // KWallet.
    const bool isPlasma = qgetenv("XDG_CURRENT_DESKTOP").split(':').contains("KDE");
    if (!isPlasma
        && m_calls->ask({secretsName, "/", "org.freedesktop.DBus.Peer"}, "Ping", nullptr, stop))
        return;
    m_calls->ask(wallet, "isEnabled", nullptr, stop); // answers once it has taken both its names
}

QByteArray DesktopSecrets::ownerOf(const char* busName, std::stop_token stop)
{
    return textIn(m_calls->ask(busItself, "GetNameOwner", g_variant_new("(s)", busName), stop));
}

bool DesktopSecrets::isOpenWallet(std::stop_token stop)
{
    if (ownerOf(wallet.name, stop) != ownerOf(secretsName, stop)) return false;
    const QByteArray name = textIn(m_calls->ask(wallet, "networkWallet", nullptr, stop));
    return beginsWithTrue(
        m_calls->ask(wallet, "isOpen", g_variant_new("(s)", name.constData()), stop).get());
}

void DesktopSecrets::openWithoutQuestion(std::stop_token stop)
{
    // What it would have to ask for it only prepares here.
    const char* const keyring = "/org/freedesktop/secrets/aliases/default";
    m_calls->ask(secretService, "Unlock",
        g_variant_new("(^ao)", std::array{keyring, static_cast<const char*>(nullptr)}.data()),
        stop);
}

std::optional<QString> DesktopSecrets::find(const char* account, std::stop_token stop)
{
    const Owned<GHashTable> attributes(secret_attributes_build(
        &schema, "service", m_name.constData(), "account", account, nullptr));
    // A locked item is found, but yields no secret.
    const auto search = [&](int flags) -> Owned<SecretItem> {
        const auto result = m_calls->waitForUser(
            [&](auto... ending) {
                secret_service_search(nullptr, &schema, attributes.get(),
                    SecretSearchFlags(flags | SECRET_SEARCH_LOAD_SECRETS), ending...);
            },
            stop);
        GList* const items =
            result ? secret_service_search_finish(nullptr, result.get(), nullptr) : nullptr;
        Owned<SecretItem> first(items ? SECRET_ITEM(g_object_ref(items->data)) : nullptr);
        g_list_free_full(items, g_object_unref);
        return first;
    };
    const auto secretOf = [](const Owned<SecretItem>& item) {
        return Owned<SecretValue>(item ? secret_item_get_secret(item.get()) : nullptr);
    };

    const auto item = search(SECRET_SEARCH_NONE);
    auto value = secretOf(item);
    // KWallet, though opened at the login, calls its items locked until somebody unlocks them. That
    // takes no password. Who has it ask about each program, and declines, isn't asked again.
    if (item && !value && !m_isWalletDenied && isOpenWallet(stop)) {
        value = secretOf(search(SECRET_SEARCH_UNLOCK));
        m_isWalletDenied = !value;
    }
    const QString secret = value ? QString::fromUtf8(secret_value_get_text(value.get())) : "";
    return secret.trimmed().isEmpty() ? std::nullopt : std::optional(secret);
}

// In the first session of an account gnome-keyring names the login's keyring, which it has just
// made, but serves it only from the next login on. Nor does it ask then for another one.
bool DesktopSecrets::isDefaultStillMissing(std::stop_token stop)
{
    const QByteArray path =
        textIn(m_calls->ask(secretService, "ReadAlias", g_variant_new("(s)", "default"), stop));
    return path.size() > 1
        && !m_calls->ask({secretsName, path.constData(), "org.freedesktop.DBus.Properties"}, "Get",
            g_variant_new("(ss)", "org.freedesktop.Secret.Collection", "Locked"), stop);
}

int DesktopSecrets::store(const char* account, const QString& secret, std::stop_token stop)
{
    const char* const keyring =
        isDefaultStillMissing(stop) ? SECRET_COLLECTION_SESSION : SECRET_COLLECTION_DEFAULT;
    const auto result = m_calls->waitForUser(
        [&](auto... ending) {
            secret_password_store(&schema, keyring, m_name.constData(), secret.toUtf8().constData(),
                ending..., "service", m_name.constData(), "account", account, nullptr);
        },
        stop);
    GError* error = nullptr;
    if (result && secret_password_store_finish(result.get(), &error)) return 0;
    const int status = error && error->code != 0 ? error->code : -1;
    g_clear_error(&error);
    const bool isMissing = ownerOf(secretsName, stop).isEmpty() && !stop.stop_requested();
    return isMissing ? SupabaseAuthTokenStoreError::noSecretService : status;
}

void DesktopSecrets::remove(const char* account, std::stop_token stop)
{
    m_calls->waitFor(
        [&](auto... ending) {
            secret_password_clear(
                &schema, ending..., "service", m_name.constData(), "account", account, nullptr);
        },
        stop);
}
