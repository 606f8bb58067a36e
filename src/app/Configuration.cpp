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

std::optional<QUrl> websiteTargetBaseURL(const QString& target, const Configuration& configuration)
{
    const QString name = target.toLower();
    if (QStringList{"local", "localhost", "dev", "development"}.contains(name))
        return QUrl("http://127.0.0.1:8787");
    if (QStringList{"prod", "production", "remote"}.contains(name)) return configuration.website;
    return std::nullopt;
}

QUrl providerBaseURL(
    const QProcessEnvironment& environment, const char* variable, const QUrl& standard)
{
    const auto text = environmentText(environment, variable);
    if (!text) return standard;
    const QUrl url(withoutSlashes(*text), QUrl::StrictMode);
    const bool isLocal = url.host() == "localhost" || QHostAddress(url.host()).isLoopback();
    if (url.scheme() == "https" || (url.scheme() == "http" && isLocal)) return url;
    qWarning("⚠️ quillfern: %s is ignored: it is neither https nor on this computer", variable);
    return standard;
}

}

QUrl websiteBaseURL(const QProcessEnvironment& environment, const Configuration& configuration)
{
    if (const auto text = environmentText(environment, "QUILLFERN_WEBSITE_BASE_URL")) {
        const QUrl url(withoutSlashes(*text));
        return url.isValid() ? url : configuration.website;
    }
    const auto target = environmentText(environment, "QUILLFERN_WEBSITE_TARGET");
    return websiteTargetBaseURL(withoutSlashes(target.value_or(QString())), configuration)
        .value_or(configuration.website);
}

QUrl geminiBaseURL(const QProcessEnvironment& environment, const Configuration& configuration)
{
    return providerBaseURL(environment, "QUILLFERN_GEMINI_URL", configuration.gemini);
}

QUrl openAIBaseURL(const QProcessEnvironment& environment, const Configuration& configuration)
{
    return providerBaseURL(environment, "QUILLFERN_OPENAI_URL", configuration.openAI);
}
