#pragma once

#include "service/SignIn.h"

// The routes of the program's own API.
class Api {
public:
    Api(HttpService& http, const SignIn& signIn) : m_http(http), m_signIn(signIn) { }

    // For those who are signed in; all others are refused.
    using Handler = std::function<ServiceReply(const QString& account, const ServiceRequest&)>;
    void route(const QString& path, Handler handler);
    using SlowHandler =
        std::function<Task<ServiceReply>(const QString& account, ServiceRequest, std::stop_token)>;
    void route(const QString& path, SlowHandler handler);
    // For everybody.
    void openRoute(const QString& path, HttpService::PlainHandler handler);
    void openRoute(const QString& path, HttpService::Handler handler);

private:
    static QString pathOf(const QString& route) { return "/functions/v1/quillfern-api/" + route; }

    HttpService& m_http;
    const SignIn& m_signIn;
};
