#pragma once

#include "service/HttpService.h"
#include "service/Store.h"

#include "base/Clock.h"

// The sign-in service: a page on which one picks an account, one-time codes that only their
// asker can redeem, access tokens for an hour, and refresh tokens that serve once.
class SignIn {
public:
    SignIn(HttpService& http, Store& store, Clock& clock);

    // From now on only who sends this key gets tokens: the program that the service was started
    // for, and no page in a browser, though it may come from this address.
    void requireKey(const QString& key) { m_key = key.toUtf8(); }

    // Whose access token a request carries; none when it carries no valid one.
    std::optional<QString> accountOf(const ServiceRequest& request) const;

    // Signs somebody in without a browser; gives what the token route answers.
    Json newSession(const QString& email);

private:
    ServiceReply authorizePage() const;
    ServiceReply chooseAccount(const ServiceRequest& request);
    ServiceReply callbackPage(const ServiceRequest& request, const QString& scheme) const;
    ServiceReply redeemCode(const Json& body);
    ServiceReply refresh(const Json& body);
    // For the asker's account. The answer holds `result` as true.
    ServiceReply saveInAccount(
        const ServiceRequest& request, const Json& details, const char* result);

    Store& m_store;
    Clock& m_clock;
    std::optional<QByteArray> m_key;
};
