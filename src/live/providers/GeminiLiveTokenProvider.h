#pragma once

#include "LiveProviderHost.h"
#include "LiveService.h"
#include "base/Clock.h"

// Gets the credentials for connections to Gemini, and keeps the last one of each live session: a
// resumed connection needs it again.
class GeminiLiveTokenProvider {
public:
    GeminiLiveTokenProvider(LiveService service, LiveProviderHost host, Clock& clock)
        : m_service(std::move(service))
        , m_host(std::move(host))
        , m_clock(clock)
    {
    }

    const LiveProviderHost& host() const { return m_host; }

    Task<QString> credential(
        std::optional<QString> liveSessionID, bool isResumingSession, std::stop_token stop);

private:
    Task<HttpReply> fetchDirectToken(std::stop_token stop) const;

    const LiveService m_service;
    const LiveProviderHost m_host;
    Clock& m_clock;
    std::map<QString, QString> m_credentials; // by the trimmed id of the live session
};
