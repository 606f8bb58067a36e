#include "LiveProviders.h"

#include "app/Configuration.h"

LiveProviders::LiveProviders(LiveService service, const Settings& settings, Clock& clock,
    const QProcessEnvironment& environment)
    : m_settings(settings)
    , m_clock(clock)
    , m_geminiTokens(service,
          {geminiBaseURL(environment), ownKey(QuillfernLiveProvider::Gemini, environment)}, clock)
    , m_openAITokens(service,
          {openAIBaseURL(environment), ownKey(QuillfernLiveProvider::OpenAIRealtime, environment)})
    , m_webSearch(service)
{
}

std::unique_ptr<QuillfernLiveClient> LiveProviders::makeClient(
    QuillfernLiveProvider provider, QuillfernLiveClientSetup setup)
{
    switch (provider) {
    case QuillfernLiveProvider::Gemini:
        return std::make_unique<GeminiLiveClient>(
            std::move(setup), m_geminiTokens, m_geminiAccess, m_settings, m_clock);
    case QuillfernLiveProvider::OpenAIRealtime:
        m_openAIModel.adapt(setup);
        return std::make_unique<OpenAIRealtimeClient>(
            std::move(setup), m_openAITokens, m_openAIModel, &m_webSearch, m_clock);
    }
    Q_UNREACHABLE();
}
