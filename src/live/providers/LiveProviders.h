#pragma once

#include "GeminiLiveClient.h"
#include "OpenAIRealtimeClient.h"

#include <QProcessEnvironment>

// Makes the clients of both providers, and holds what they share. Outlives them.
class LiveProviders {
public:
    // The environment may name other addresses and the user's own keys.
    LiveProviders(LiveService service, const Settings& settings, Clock& clock,
        const QProcessEnvironment& environment = QProcessEnvironment::systemEnvironment());

    std::unique_ptr<QuillfernLiveClient> makeClient(
        QuillfernLiveProvider provider, QuillfernLiveClientSetup setup);

private:
    const Settings& m_settings;
    Clock& m_clock;
    GeminiLiveTokenProvider m_geminiTokens;
    GeminiLiveAccess m_geminiAccess;
    const OpenAIRealtimeTokenProvider m_openAITokens;
    BuiltInModel m_openAIModel{QuillfernLiveProvider::OpenAIRealtime};
    const OpenAIRealtimeWebSearchClient m_webSearch;
};
