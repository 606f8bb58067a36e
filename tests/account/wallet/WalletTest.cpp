#include "FakeWallet.h"
#include "account/KeychainSupabaseAuthTokenStore.h"
#include "support/RunTask.h"
#include "support/RunTests.h"

#include <QDBusConnectionInterface>
#include <QProcess>
#include <QTemporaryDir>

#include <csignal>

namespace {

// Of the bus, which knows how to start the wallet and another secret service
QString folder;

class WalletTest : public testing::Test {
protected:
    WalletTest()
    {
        qputenv("XDG_CURRENT_DESKTOP", "KDE");
        QFile::remove(otherServiceMark);
    }
    ~WalletTest() override
    {
        logOut();
        QFile::remove(folder + "/wallet");
    }

    static QSettings wallet() { return QSettings(folder + "/wallet", QSettings::IniFormat); }
    void logOut()
    {
        store.reset();
        const auto* const bus = QDBusConnection::sessionBus().interface();
        if (const auto process = bus->servicePid("org.kde.kwalletd5"); process.isValid())
            kill(pid_t(process.value()), SIGKILL);
        EXPECT_TRUE(waitUntil([&] { return !bus->isServiceRegistered("org.kde.kwalletd5"); }));
    }
    void logIn(bool opensWallet)
    {
        logOut();
        wallet().setValue("isOpen", opensWallet);
        store.emplace("Quillfern Sign In");
    }
    void beginSaving()
    {
        outcome.clear();
        saving.start([this](std::stop_token stop) -> Task<> {
            try {
                co_await store->saveTokens("access", "refresh", stop);
                outcome = "saved";
            } catch (const SupabaseAuthTokenStoreError& error) {
                outcome = error.what();
            }
        });
    }
    QString awaitOutcome()
    {
        waitUntil([this] { return !outcome.isEmpty(); });
        return outcome;
    }
    QString save()
    {
        beginSaving();
        return awaitOutcome();
    }

    const QString otherServiceMark = folder + "/other-was-started";
    const QString failure = "Could not store Supabase session in Keychain (status -1).";
    std::optional<KeychainSupabaseAuthTokenStore> store;
    QString outcome;
    TaskSlot saving;
};

TEST_F(WalletTest, SignInOutlastsALoginThatOpensTheWallet)
{
    logIn(true);
    ASSERT_EQ(save(), "saved");
    logIn(true);
    EXPECT_TRUE(waitUntil([&] { return store->loadRefreshToken() == "refresh"; }));
    EXPECT_EQ(store->loadAccessToken(), "access");
    EXPECT_FALSE(QFile::exists(otherServiceMark));
}

TEST_F(WalletTest, ClosedWalletIsReadWithoutAQuestionOnceItIsOpened)
{
    logIn(true);
    ASSERT_EQ(save(), "saved");
    logIn(false);
    EXPECT_EQ(store->loadRefreshToken(), std::nullopt);
    wallet().setValue("isOpen", true);
    EXPECT_TRUE(waitUntil([&] { return store->loadRefreshToken() == "refresh"; }));
    EXPECT_FALSE(wallet().contains("questions"));
}

TEST_F(WalletTest, WhoDeclinesIsAskedOnce)
{
    logIn(true);
    ASSERT_EQ(save(), "saved");
    wallet().setValue("asksForEach", true);
    wallet().setValue("answer", "no");
    logIn(true);
    for (int look = 0; look < 3; ++look) EXPECT_EQ(store->loadRefreshToken(), std::nullopt);
    EXPECT_EQ(wallet().value("questions").toInt(), 1);
}

TEST_F(WalletTest, ServesOtherDesktopsThatHaveNothingElse)
{
    qputenv("XDG_CURRENT_DESKTOP", "LXQt");
    logIn(true);
    EXPECT_EQ(save(), "saved");
    EXPECT_TRUE(QFile::exists(otherServiceMark));
}

TEST_F(WalletTest, SavingEndsWhenTheQuestionIsDeclinedOrWithdrawn)
{
    logIn(false);
    beginSaving();
    ASSERT_TRUE(waitUntil([] { return wallet().contains("questions"); }));
    store->clearTokens();
    EXPECT_EQ(awaitOutcome(), failure);

    wallet().setValue("answer", "no");
    EXPECT_EQ(save(), failure);
    wallet().setValue("answer", "yes");
    EXPECT_EQ(save(), "saved");
}

void write(const QString& name, const QString& text)
{
    QFile file(folder + "/" + name);
    if (file.open(QIODevice::WriteOnly)) file.write(text.toUtf8());
}

}

int main(int argc, char** argv)
{
    testing::InitGoogleTest(&argc, argv);
    QCoreApplication application(argc, argv);
    if (application.arguments().value(1) == "--wallet") {
        const FakeWallet wallet(argv[2]);
        return QCoreApplication::exec();
    }

    const QTemporaryDir temporary;
    folder = temporary.path();
    const QString service = "[D-BUS Service]\nName=%1\nExec='%2' %3 '%4'\n";
    write("org.kde.kwalletd5.service",
        service.arg("org.kde.kwalletd5", application.applicationFilePath(), "--wallet",
            folder + "/wallet"));
    // This one only leaves its mark.
    write("org.freedesktop.secrets.service",
        service.arg("org.freedesktop.secrets", "/bin/sh", "-c 'touch \"$0\"; false'",
            folder + "/other-was-started"));
    write("bus.conf",
        QString(
            "<busconfig><type>session</type><listen>unix:dir=%1</listen><servicedir>%1</servicedir>"
            "<policy context='default'><allow send_destination='*'/><allow receive_sender='*'/>"
            "<allow own='*'/></policy></busconfig>")
            .arg(folder));
    QProcess bus;
    bus.start("setpriv",
        {"--pdeathsig", "TERM", "dbus-daemon", "--print-address", "--config-file",
            folder + "/bus.conf"});
    if (!bus.waitForReadyRead()) return 1;
    qputenv("DBUS_SESSION_BUS_ADDRESS", bus.readLine().trimmed());
    const int result = runTests();
    bus.terminate();
    bus.waitForFinished();
    return result;
}
