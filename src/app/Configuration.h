#pragma once

#include <QProcessEnvironment>
#include <QUrl>

// What differs from one build or deployment to another. All hosted addresses stand here.
struct Configuration {
    Configuration();

    // From the build
    QString version;
    QString build;
    QString identifier; // also that of the .desktop file
    QString name; // also the scheme of the program's own links, and the folder of its files

    // Without a slash at their ends
    QUrl website{"https://quillfern.example"};
    QUrl api{"https://api.quillfern.example/functions/v1/quillfern-api"};
    QUrl supabase{"https://api.quillfern.example"};
    QUrl analytics{"https://analytics.quillfern.example"};
    QString analyticsToken; // none: no analytics

    // How people sign in
    QString supabasePublishableKey; // none: nobody can
    QUrl supabaseAuth; // the sign-in page, where it isn't that of `supabase`
    QUrl signInRedirect; // where it isn't the usual page of `website`

    // The providers of the models. Their sockets are reached on the same hosts.
    QUrl gemini{"https://generativelanguage.googleapis.com"};
    QUrl openAI{"https://api.openai.com"};

    // The file of the program's Settings
    QString settingsPath() const;
    // Where all else is kept
    QString dataFolder() const;
};

// A test run neither reads nor changes what the user has stored.
bool isRunningTests(const QProcessEnvironment& environment);

// The web site to open and fetch pages from: the hosted one, unless the environment names another.
QUrl websiteBaseURL(
    const QProcessEnvironment& environment, const Configuration& configuration = {});

// The program's own service: QUILLFERN_API_BASE_URL, else the server that QUILLFERN_API_TARGET
// names in a word, such as "local".
QUrl apiBaseURL(const QProcessEnvironment& environment, const Configuration& configuration = {});

// The providers' addresses. QUILLFERN_GEMINI_URL and QUILLFERN_OPENAI_URL may name others.
QUrl geminiBaseURL(const QProcessEnvironment& environment, const Configuration& configuration = {});
QUrl openAIBaseURL(const QProcessEnvironment& environment, const Configuration& configuration = {});

// The address that a variable holds, else the standard one. For keys and tokens to go there, it
// must be reached by https or be on this computer.
QUrl secureBaseURL(
    const QProcessEnvironment& environment, const char* variable, const QUrl& standard);
