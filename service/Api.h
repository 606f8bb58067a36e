#pragma once

#include "service/SignIn.h"

// The routes of the program's own API.
class Api {
public:
    Api(HttpService& http, const SignIn& signIn) : m_http(http), m_signIn(signIn) { }

    // For those who are signed in; all others are refused.
    using Handler = std::function<ServiceReply(const QString& account, const ServiceRequest&)>;
    void route(const QString& path, Handler handler);
    // For everybody.
    void openRoute(const QString& path, HttpService::PlainHandler handler);

private:
    HttpService& m_http;
    const SignIn& m_signIn;
};
