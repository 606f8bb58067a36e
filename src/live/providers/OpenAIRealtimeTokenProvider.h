#pragma once

#include "LiveProviderHost.h"
#include "LiveService.h"

// Gets the client secrets for connections to OpenAI, a new one for each.
class OpenAIRealtimeTokenProvider {
public:
    OpenAIRealtimeTokenProvider(LiveService service, LiveProviderHost host)
        : m_service(std::move(service))
        , m_host(std::move(host))
    {
    }

    const LiveProviderHost& host() const { return m_host; }
    // Goes with every request: the provider tells misuse of one installation by it.
    QString safetyIdentifier() const { return m_service.backend.context.clientInstanceID(); }

    Task<QString> clientSecret(
        std::optional<QString> liveSessionID, QString modelName, std::stop_token stop) const;

private:
    const LiveService m_service;
    const LiveProviderHost m_host;
};
