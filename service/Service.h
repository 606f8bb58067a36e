#pragma once

#include "service/HttpService.h"
#include "service/SignIn.h"

// Everything that Quillfern needs from the outside, on one port of this computer.
class Service {
public:
    explicit Service(const QString& storePath);

    quint16 listen(quint16 port) { return m_http.listen(port); }
    HttpService& http() { return m_http; }
    Store& store() { return m_store; }
    SignIn& signIn() { return m_signIn; }

private:
    SystemClock m_clock;
    Store m_store;
    HttpService m_http;
    SignIn m_signIn{m_http, m_store, m_clock};
};
