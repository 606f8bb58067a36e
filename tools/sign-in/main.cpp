#include "account/BetaAccessManager.h"
#include "account/KeychainSupabaseAuthTokenStore.h"
#include "app/UserDefaultsKeyCatalog.h"
#include "platform/Links.h"
#include "platform/SingleInstance.h"

#include <QCommandLineParser>
#include <QGuiApplication>

#include <cstdio>

static void print(const char* name, const QString& value)
{
    std::printf("%s: %s\n", name, qPrintable(value));
    std::fflush(stdout);
}

static QString textOf(bool value) { return value ? "true" : "false"; }

int main(int argc, char** argv)
{
    QGuiApplication application(argc, argv);
    QCommandLineParser parser;
    parser.setApplicationDescription(
        "Signs in with Google as Quillfern does, and prints what its account manager publishes.");
    parser.addHelpOption();
    const QCommandLineOption signOut("sign-out", "Forget who is signed in.");
    const QCommandLineOption finishOnboarding("finish-onboarding",
        "Also store what the onboarding would: that it is finished, and that Quillfern may read "
        "the screen.");
    parser.addOptions({signOut, finishOnboarding});
    parser.process(application);

    // In Quillfern's place, so that the browser's link arrives here.
    const Configuration configuration;
    SingleInstance instance(configuration.identifier);
    if (instance.start(std::nullopt) != SingleInstance::Outcome::IsFirst) {
        std::fputs("Quillfern is running. Quit it first.\n", stderr);
        return 1;
    }

    const auto environment = QProcessEnvironment::systemEnvironment();
    Settings settings(configuration.settingsPath());
    HttpClient http;
    SystemClock clock;
    const QuillfernClientContext context(settings, configuration);
    QuillfernAnalytics analytics(context, http); // never configured: sends nothing
    BetaAccessManager account(AccountConfiguration(environment, configuration), settings, http,
        clock, analytics, makeDefaultTokenStore(environment, configuration), openInBrowser);

    const Observation observations[] = {account.isGoogleSignedIn.observe([](bool value) {
                                            print("isGoogleSignedIn", textOf(value));
                                        }),
        account.emailInput.observe([](const QString& value) { print("emailInput", value); }),
        account.isDeveloperModeEnabled.observe(
            [](bool value) { print("isDeveloperModeEnabled", textOf(value)); }),
        account.validationErrorMessage.observeChanges([](const std::optional<QString>& value) {
            print("validationErrorMessage", value.value_or(QString()));
        }),
        account.isValidating.observeChanges([](bool value) {
            print("isValidating", textOf(value));
            if (!value) QCoreApplication::quit();
        })};

    if (parser.isSet(signOut)) {
        account.signOut(std::nullopt, BetaAccessManager::Email::Clear);
        return 0;
    }

    if (parser.isSet(finishOnboarding)) {
        settings.set(UserDefaultsKeyCatalog::hasCompletedGeminiLiveOnboarding, true);
        settings.set(UserDefaultsKeyCatalog::hasScreenContentPermission, true);
    }

    instance.listen([&account](const LaunchRequest& request) {
        if (request && SupabaseGoogleOAuthClient::isAuthCallbackURL(*request))
            account.googleOAuthClient().handleCallback(*request);
    });
    account.signInWithGoogle();
    if (account.isValidating()) QGuiApplication::exec();
    instance.stopListening();
    return account.validationErrorMessage() ? 1 : 0;
}
