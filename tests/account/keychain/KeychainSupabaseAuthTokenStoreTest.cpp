#include "account/KeychainSupabaseAuthTokenStore.h"

#include "support/RunTask.h"

#include <QDBusConnectionInterface>
#include <QDBusInterface>
#include <QDirIterator>
#include <QProcess>

#include <csignal>
#include <gtest/gtest.h>

namespace {

Task<> save(KeychainSupabaseAuthTokenStore& store, QString name, std::stop_token stop)
{
    return store.saveTokens("access " + name, "refresh " + name, stop);
}

TEST(KeychainSupabaseAuthTokenStore, KeepsEachBuildsTokensUntilCleared)
{
    {
        KeychainSupabaseAuthTokenStore store("Quillfern Sign In");
        EXPECT_EQ(store.loadAccessToken(), std::nullopt);
        runTask([&](std::stop_token stop) { return save(store, "old", stop); });
        runTask([&](std::stop_token stop) { return save(store, "new", stop); });
        KeychainSupabaseAuthTokenStore other("Quillfern Dev Sign In");
        EXPECT_EQ(other.loadRefreshToken(), std::nullopt);
    }
    {
        KeychainSupabaseAuthTokenStore store("Quillfern Sign In");
        EXPECT_EQ(store.loadAccessToken(), "access new");
        EXPECT_EQ(store.loadRefreshToken(), "refresh new");
        store.clearTokens();
        EXPECT_EQ(store.loadAccessToken(), std::nullopt);
    }
    EXPECT_EQ(KeychainSupabaseAuthTokenStore("Quillfern Sign In").loadRefreshToken(), std::nullopt);
}

TEST(KeychainSupabaseAuthTokenStore, SavesEvenWhenTheProgramEnds)
{
    {
        KeychainSupabaseAuthTokenStore store("Quillfern Sign In");
        std::stop_source stop;
        const Task<> saving = store.saveTokens("access last", "refresh last", stop.get_token());
        stop.request_stop();
    }
    KeychainSupabaseAuthTokenStore store("Quillfern Sign In");
    EXPECT_EQ(store.loadRefreshToken(), "refresh last");
    store.clearTokens();
}

TEST(KeychainSupabaseAuthTokenStore, SlowServiceBringsNoClearedTokensBack)
{
    runTask([&](std::stop_token stop) -> Task<> {
        KeychainSupabaseAuthTokenStore store("Quillfern Sign In");
        co_await save(store, "old", stop);
    });
    const auto keyring = pid_t(
        QDBusConnection::sessionBus().interface()->servicePid("org.freedesktop.secrets").value());
    ASSERT_GT(keyring, 0);
    KeychainSupabaseAuthTokenStore store("Quillfern Sign In");
    kill(keyring, SIGSTOP);
    EXPECT_EQ(store.loadRefreshToken(), std::nullopt);
    store.clearTokens();
    kill(keyring, SIGCONT);
    ASSERT_TRUE(waitUntil(
        [] { return !KeychainSupabaseAuthTokenStore("Quillfern Sign In").loadRefreshToken(); }));
    EXPECT_EQ(store.loadRefreshToken(), std::nullopt);
}

TEST(KeychainSupabaseAuthTokenStore, EndWaitsForNoServiceThatNeverAnswers)
{
    QDBusConnection::sessionBus().interface()->startService("org.freedesktop.secrets");
    const auto keyring = pid_t(
        QDBusConnection::sessionBus().interface()->servicePid("org.freedesktop.secrets").value());
    ASSERT_GT(keyring, 0);
    kill(keyring, SIGSTOP);
    const QDeadlineTimer beforeTheBusGivesUp(20'000);
    {
        KeychainSupabaseAuthTokenStore store("Quillfern Hanging Sign In");
        store.clearTokens();
        std::stop_source stop;
        const Task<> saving = save(store, "last", stop.get_token());
        stop.request_stop();
    }
    EXPECT_FALSE(beforeTheBusGivesUp.hasExpired());
    kill(keyring, SIGCONT);
}

// Deleting needs an unlocked keyring. What is left there must not come back.
TEST(KeychainSupabaseAuthTokenStore, ClearedTokensStayAwayWhenTheKeyringIsUnlocked)
{
    const auto isStored = [] {
        return KeychainSupabaseAuthTokenStore("Quillfern Sign In").loadRefreshToken().has_value();
    };
    KeychainSupabaseAuthTokenStore store("Quillfern Sign In");
    runTask([&](std::stop_token stop) { return save(store, "old", stop); });
    QDBusInterface service(
        "org.freedesktop.secrets", "/org/freedesktop/secrets", "org.freedesktop.Secret.Service");
    service.call("Lock",
        QVariant::fromValue(
            QList<QDBusObjectPath>{QDBusObjectPath("/org/freedesktop/secrets/aliases/default")}));
    KeychainSupabaseAuthTokenStore early("Quillfern Sign In");
    ASSERT_EQ(early.loadRefreshToken(), std::nullopt);
    store.clearTokens();

    QProcess unlocking;
    unlocking.start("gnome-keyring-daemon", {"--replace", "--unlock", "--components=secrets"});
    unlocking.write("test");
    unlocking.closeWriteChannel();
    ASSERT_TRUE(unlocking.waitForFinished());
    ASSERT_TRUE(waitUntil(isStored)) << "locked items can be deleted after all";
    EXPECT_EQ(store.loadRefreshToken(), std::nullopt);
    EXPECT_EQ(early.loadRefreshToken(), "refresh old") << "who only read looks again";
    store.clearTokens();
}

TEST(KeychainSupabaseAuthTokenStore, WritesNoTokenInTheClear)
{
    KeychainSupabaseAuthTokenStore store("Quillfern Sign In");
    runTask([&](std::stop_token stop) { return save(store, "hidden", stop); });
    int files = 0;
    for (QDirIterator all(
             QDir::homePath(), QDir::Files | QDir::Hidden, QDirIterator::Subdirectories);
        all.hasNext(); ++files) {
        QFile file(all.next());
        if (file.open(QIODevice::ReadOnly)) EXPECT_FALSE(file.readAll().contains("refresh hidden"));
    }
    EXPECT_GT(files, 0) << "the keyring itself";
    store.clearTokens();
}

// As after a login without a password. From here on the keyrings are others.
TEST(KeychainSupabaseAuthTokenStore, KeyringWithoutAPasswordIsOpenedAtTheStart)
{
    const QString folder = QDir::homePath() + "/.local/share/keyrings/";
    const auto startAnew = [] {
        EXPECT_EQ(QProcess::execute(
                      "gnome-keyring-daemon", {"--replace", "--daemonize", "--components=secrets"}),
            0);
    };
    const auto write = [&](const char* name, const char* text) {
        QFile file(folder + name);
        if (file.open(QIODevice::WriteOnly)) file.write(text);
    };
    write("open.keyring", "[keyring]\ndisplay-name=open\n");
    write("default", "open");
    startAnew();
    runTask([](std::stop_token stop) -> Task<> {
        KeychainSupabaseAuthTokenStore store("Quillfern Sign In");
        co_await save(store, "open", stop);
    });
    startAnew();
    EXPECT_EQ(
        KeychainSupabaseAuthTokenStore("Quillfern Sign In").loadRefreshToken(), "refresh open");
}

// A new account gets its keyring by its first login, when the service runs already.
TEST(KeychainSupabaseAuthTokenStore, SignsInWhereTheKeyringIsServedOnlyFromTheNextLoginOn)
{
    QDir folder(QDir::homePath() + "/.local/share/keyrings");
    folder.removeRecursively();
    const QStringList service{"--replace", "--daemonize", "--components=secrets"};
    EXPECT_EQ(QProcess::execute("gnome-keyring-daemon", service), 0);
    EXPECT_EQ(KeychainSupabaseAuthTokenStore("Quillfern Sign In").loadRefreshToken(), std::nullopt);
    QProcess login;
    login.start("gnome-keyring-daemon", {"--unlock"});
    login.write("test");
    login.closeWriteChannel();
    ASSERT_TRUE(waitUntil([&] { return folder.exists("login.keyring"); }));
    // The service finds it by a new time of the folder, in seconds.
    const QDeadlineTimer nextSecond(1100);
    waitUntil([&] { return nextSecond.hasExpired(); });
    folder.mkdir("later");

    runTask([](std::stop_token stop) -> Task<> {
        KeychainSupabaseAuthTokenStore store("Quillfern Sign In");
        co_await save(store, "first", stop);
    });
    EXPECT_EQ(
        KeychainSupabaseAuthTokenStore("Quillfern Sign In").loadRefreshToken(), "refresh first");
}

}
