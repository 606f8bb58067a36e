#pragma once

#include "Clock.h"

#include <QUrl>
#include <QWebSocket>

// One connection, from its handshake until this object goes. Both handlers may destroy it.
class WebSocket {
public:
    struct Request {
        QUrl url;
        std::vector<std::pair<QByteArray, QByteArray>> headers;
    };

    struct End {
        int closeCode = 0; // stays 0 when the connection broke off
        QString closeReason;
        QString errorText; // without a full stop, and without the address: it may hold a secret
        bool wasReached = true; // false where nobody has answered at all
    };

    using OnMessage = std::function<void(const QByteArray&)>;
    using OnEnd = std::function<void(const End&)>;

    // Messages arrive in their order, texts and bytes alike. The end is told once, and not for
    // destroying this object. A handshake may take a minute. Later on the other side is gone when
    // nothing arrives there for 20 seconds, or when it says nothing for two minutes: on another
    // network nobody else would tell.
    WebSocket(const Request& request, Clock& clock, OnMessage onMessage, OnEnd onEnd);
    ~WebSocket();
    WebSocket(const WebSocket&) = delete;
    WebSocket& operator=(const WebSocket&) = delete;

    // As a text message. Kept until the handshake is done; dropped after the end.
    void send(const QByteArray& text);
    // What was sent and has not left this computer yet.
    qint64 unsentBytes() const;

private:
    Task<> watch(Clock& clock, std::stop_token stop);
    void end(const QString& errorText);

    QWebSocket* const m_socket;
    OnEnd m_onEnd;
    std::vector<QByteArray> m_waiting;
    bool m_wasConnected = false;
    bool m_wasClosedByPeer = false;
    QDateTime m_lastAnswer; // or anything else from the other side
    QObject m_listener;
    TaskSlot m_limit; // of the handshake, then of the silence
};
