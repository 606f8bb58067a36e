#pragma once

#include "QuillfernLiveClient.h"
#include "base/WebSocket.h"

// What the clients of both providers share: a socket that carries JSON, opened with a credential
// and a setup that the provider has to confirm. A client calls disconnect() when it is destroyed.
class RealtimeClient : public QuillfernLiveClient {
public:
    Task<> connect(std::optional<QString> sessionResumptionHandle, std::stop_token stop) override;
    void disconnect() override;

    // The bytes of a text in base64. None for anything else.
    static std::optional<QByteArray> decodedData(const Json& object, const char* key);

protected:
    RealtimeClient(QuillfernLiveClientSetup setup, Clock& clock)
        : m_setup(std::move(setup))
        , m_clock(clock)
    {
    }

    // The handle is empty for a new session.
    virtual Task<WebSocket::Request> authorize(QString resumptionHandle, std::stop_token stop) = 0;
    virtual Json setupMessage(const QString& resumptionHandle) = 0;
    virtual void handleServerMessage(const Json& message) = 0; // always an object
    virtual QString socketCloseMessage(const WebSocket::End& end) = 0;
    // Whether the provider may accept another setup, which is used from then on.
    virtual bool changeSetupAfter(const WebSocket::End&) { return false; }

    // Whether a text only tells what the user works in, so that the next one is understood.
    static bool isScreenContext(const QString& text)
    {
        return text.startsWith("[quillfern current screen context]");
    }

    // The last one of a session, whose answer is a tool call.
    static bool isLastRequest(const QString& text)
    {
        return text.startsWith("[quillfern end-of-session context supplement request]");
    }

    bool managesActivity() const
    {
        return m_setup.activityDetectionMode == GeminiLiveActivityDetectionMode::ClientManaged;
    }
    // For a setup that a message has refused: another one needs a socket of its own.
    void openAgain();
    bool isSetupConfirmed() const { return m_connection && m_connection->isConfirmed; }
    void confirmSetup();
    // Ends a wait for the confirmation, too.
    void fail(const QString& message,
        QuillfernLiveClientError::Next next = QuillfernLiveClientError::Next::SameSetup);

    void send(const Json& message);
    qint64 unsentBytes() const;
    // The listener, unless it has disconnected this client in the middle of a message.
    QuillfernLiveClientListener& tell() const;

    QuillfernLiveClientSetup m_setup;
    Clock& m_clock;

private:
    struct Connection {
        void close();

        Promise<bool> confirmation;
        bool isConfirmed = false;
        bool isClosed = false;
        std::unique_ptr<WebSocket> socket;
        TaskSlot opening;
    };

    void startOpening(const QString& resumptionHandle);
    Task<> open(QString resumptionHandle, std::stop_token stop);
    void handleEnd(const WebSocket::End& end, const QString& resumptionHandle);
    void receive(const QByteArray& data);

    std::shared_ptr<Connection> m_connection;
};

// What the user reads of a lost connection. Both texts are formats: the first takes the close code,
// the reason, the error and a hint, the second, for a refused setup, the model.
QString socketCloseMessage(const WebSocket::End& end, const QString& closedFormat,
    const QString& modelHintFormat, const QString& modelName);
