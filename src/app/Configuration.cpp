#include "Configuration.h"

#include "base/Environment.h"

#include <QHostAddress>
#include <QStandardPaths>

Configuration::Configuration()
    : version(QUILLFERN_VERSION)
    , build(QUILLFERN_BUILD)
    , identifier(QUILLFERN_IDENTIFIER)
    , name(QUILLFERN_NAME)
{
}

QString Configuration::settingsPath() const
{
    return QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation) + "/" + name
        + "/settings.json";
}

QString Configuration::dataFolder() const
{
    return QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) + "/" + name;
}

bool isRunningTests(const QProcessEnvironment& environment)
{
    return environment.value("QUILLFERN_AGENT_TEST") == "1"
        || environment.contains("XCTestConfigurationFilePath")
        || environment.contains("XCTestBundlePath");
}

namespace {

QString withoutSlashes(QString text)
{
    while (text.startsWith('/')) text.remove(0, 1);
    while (text.endsWith('/')) text.chop(1);
    return text;
}

// The variable names a server in a word.
QUrl targetBaseURL(const QProcessEnvironment& environment, const char* variable, const char* local,
    const QUrl& hosted)
{
    const QString name = withoutSlashes(environmentText(environment, variable).value_or(QString()));
    return QStringList{"local", "localhost", "dev", "development"}.contains(name.toLower())
        ? QUrl(local)
        : hosted;
}

}

QUrl secureBaseURL(
    const QProcessEnvironment& environment, const char* variable, const QUrl& standard)
{
    const auto text = environmentText(environment, variable);
    if (!text) return standard;
    const QUrl url(withoutSlashes(*text), QUrl::StrictMode);
    const QString host = url.host();
    const bool isLocal = host == "localhost" || QHostAddress(host).isLoopback();
    if ((url.scheme() == "https" && !host.isEmpty()) || (url.scheme() == "http" && isLocal))
        return url;
    qWarning("⚠️ quillfern: %s is ignored: it is neither https nor on this computer", variable);
    return standard;
}

QUrl websiteBaseURL(const QProcessEnvironment& environment, const Configuration& configuration)
{
    if (const auto text = environmentText(environment, "QUILLFERN_WEBSITE_BASE_URL")) {
        const QUrl url(withoutSlashes(*text));
        return url.isValid() ? url : configuration.website;
    }
    return targetBaseURL(
        environment, "QUILLFERN_WEBSITE_TARGET", "http://127.0.0.1:8787", configuration.website);
}

QUrl apiBaseURL(const QProcessEnvironment& environment, const Configuration& configuration)
{
    return secureBaseURL(environment, "QUILLFERN_API_BASE_URL",
        targetBaseURL(environment, "QUILLFERN_API_TARGET",
            "http://127.0.0.1:54321/functions/v1/quillfern-api", configuration.api));
}

QUrl geminiBaseURL(const QProcessEnvironment& environment, const Configuration& configuration)
{
    return secureBaseURL(environment, "QUILLFERN_GEMINI_URL", configuration.gemini);
}

QUrl openAIBaseURL(const QProcessEnvironment& environment, const Configuration& configuration)
{
    return secureBaseURL(environment, "QUILLFERN_OPENAI_URL", configuration.openAI);
}
