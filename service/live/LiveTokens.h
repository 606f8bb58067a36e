#pragma once

#include "service/Api.h"

#include "base/Clock.h"

// The short-lived credentials of the realtime sockets, asked of the program's API or, with a key of
// one's own, of the provider.
class LiveTokens {
public:
    LiveTokens(Api& api, HttpService& http, Clock& clock);

    // A Gemini token opens one session, and serves to resume it, within half an hour.
    bool startsSession(const QString& token);
    bool resumesSession(const QString& token) const;
    bool opensOpenAI(const QString& secret) const;

private:
    struct Token {
        QDateTime issuedAt;
        bool isUsed = false;
    };
    QString issue(const QString& prefix);
    bool isYounger(const QString& token, std::chrono::seconds age) const;

    Clock& m_clock;
    std::map<QString, Token> m_tokens;
};
