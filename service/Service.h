#pragma once

#include "service/Storage.h"
#include "service/Website.h"
#include "service/answers/Planner.h"
#include "service/answers/ProviderRoutes.h"
#include "service/answers/ScreenReader.h"
#include "service/answers/SessionSummaries.h"
#include "service/live/LiveSockets.h"

// Everything that Quillfern needs from the outside, on one port of this computer.
class Service {
public:
    // With a key, its provider answers what fixed rules answer otherwise.
    explicit Service(const QString& storePath, const std::optional<ProviderKey>& key = {});

    quint16 listen(quint16 port) { return m_http.listen(port); }
    HttpService& http() { return m_http; }
    SignIn& signIn() { return m_signIn; }
    LiveSockets& live() { return m_live; }

private:
    SystemClock m_clock;
    Store m_store;
    HttpService m_http;
    SignIn m_signIn{m_http, m_store, m_clock};
    Api m_api{m_http, m_signIn};
    Storage m_storage{m_api, m_store};
    Planner m_planner{
        m_api, m_clock, [this](std::stop_token stop) { return m_live.silence(stop); }};
    ScreenReader m_screenReader{m_api, m_http};
    SessionSummaries m_summaries{m_api, m_clock};
    ProviderRoutes m_providerRoutes;
    Website m_website{m_http, m_store};
    LiveTokens m_liveTokens{m_api, m_http, m_clock};
    LiveSockets m_live{m_http, m_liveTokens, m_clock};
};
