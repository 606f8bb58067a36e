#include "LiveProviders.h"

#include "app/Configuration.h"
#include "base/Environment.h"

LiveProviders::LiveProviders(LiveService service, const Settings& settings, Clock& clock,
    const QProcessEnvironment& environment)
    : m_settings(settings)
    , m_clock(clock)
    , m_geminiTokens(service,
          {geminiBaseURL(environment), environmentText(environment, "GEMINI_API_KEY")}, clock)
    , m_openAITokens(
          service, {openAIBaseURL(environment), environmentText(environment, "OPENAI_API_KEY")})
    , m_webSearch(service)
{
}

std::unique_ptr<QuillfernLiveClient> LiveProviders::makeClient(
    QuillfernLiveProvider provider, QuillfernLiveClientSetup setup)
{
    switch (provider) {
    case QuillfernLiveProvider::Gemini:
        return std::make_unique<GeminiLiveClient>(
            std::move(setup), m_geminiTokens, m_settings, m_clock);
    case QuillfernLiveProvider::OpenAIRealtime:
        return std::make_unique<OpenAIRealtimeClient>(
            std::move(setup), m_openAITokens, &m_webSearch, m_clock);
    }
    Q_UNREACHABLE();
}
