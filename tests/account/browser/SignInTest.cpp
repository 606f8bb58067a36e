#include "Chromium.h"
#include "account/KeychainSupabaseAuthTokenStore.h"
#include "support/PrivateDisplay.h"

#include <QDirIterator>
#include <QTemporaryDir>

#include <gmock/gmock.h>

// The whole road of a sign-in, with the real programs on a desktop of its own.
namespace {

std::unique_ptr<SupabaseAuthTokenStoring> storedTokens()
{
    return makeDefaultTokenStore(QProcessEnvironment::systemEnvironment(), {});
}

QString outputOf(QProcess& process)
{
    EXPECT_TRUE(process.waitForFinished(60000));
    return QString::fromUtf8(process.readAll());
}

TEST(SignIn, GoesThroughTheBrowserAndBackByTheLink)
{
    const Orphans orphans;
    for (const char* name : {"QUILLFERN_AGENT_TEST", "SUPABASE_AUTH_URL"}) qunsetenv(name);
    qputenv("XDG_CURRENT_DESKTOP", "X-Generic");
    qputenv("ASAN_OPTIONS", "detect_leaks=0"); // the desktop's libraries do
    const PrivateDisplay display(PrivateDisplay::WindowManager::Openbox);

    const QTemporaryDir serviceData;
    QProcess service;
    service.start(SERVICE, {"--port", "0", "--data", serviceData.filePath("data")});
    ASSERT_TRUE(service.waitForReadyRead(20000));
    const QString address = QString::fromUtf8(service.readLine()).trimmed().section(' ', -1);
    qputenv("SUPABASE_URL", address.toUtf8());
    qputenv("SUPABASE_PUBLISHABLE_KEY", "local");
    qputenv("SUPABASE_GOOGLE_REDIRECT_URL", address.toUtf8() + "/auth/callback");

    ASSERT_EQ(QProcess::execute(SCRIPTS "/install-desktop-entry", {PROGRAM}), 0);
    Chromium browser(address, Configuration().name);
    QProcess signIn;
    signIn.setProcessChannelMode(QProcess::MergedChannels);
    signIn.start(SIGN_IN, QStringList());
    // Clicks once the answer is on its way, for the page goes with the click.
    EXPECT_TRUE(browser.waitForPage(address + "/auth/v1/authorize",
        "(email => email && (email.value = 'ada@example.org',"
        " setTimeout(() => email.nextElementSibling.click()), true))"
        "(document.querySelector('[name=email]'))"));
    const QString output = outputOf(signIn);
    EXPECT_EQ(signIn.exitCode(), 0);
    EXPECT_THAT(output.toStdString(), testing::HasSubstr("emailInput: ada@example.org\n"));
    EXPECT_THAT(output.toStdString(), testing::HasSubstr("isGoogleSignedIn: true\n"));

    const auto tokens = storedTokens();
    const auto accessToken = tokens->loadAccessToken(), refreshToken = tokens->loadRefreshToken();
    ASSERT_TRUE(accessToken && refreshToken);
    const auto holdsToken = [&](const QByteArray& text) {
        return text.contains(accessToken->toUtf8()) || text.contains(refreshToken->toUtf8());
    };
    EXPECT_FALSE(holdsToken(output.toUtf8()));
    for (QDirIterator files(
             QDir::homePath(), QDir::Files | QDir::Hidden, QDirIterator::Subdirectories);
        files.hasNext();) {
        QFile file(files.next());
        if (file.open(QIODevice::ReadOnly))
            EXPECT_FALSE(holdsToken(file.readAll())) << qPrintable(file.fileName());
    }

    signIn.start(SIGN_IN, {"--sign-out"});
    EXPECT_THAT(outputOf(signIn).toStdString(), testing::HasSubstr("isGoogleSignedIn: false\n"));
    EXPECT_EQ(storedTokens()->loadRefreshToken(), std::nullopt);

    service.terminate();
    EXPECT_TRUE(service.waitForFinished());
}

}
