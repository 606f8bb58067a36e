#pragma once

#include "Ear.h"
#include "LiveModel.h"
#include "Voice.h"
#include "service/JsonMembers.h"

#include "base/Clock.h"

#include <QWebSocket>

#include <deque>

// What tests have asked of the sockets to come.
struct LiveOrders {
    bool holdsConfirmations = false;
    int resumptionsToRefuse = 0;
    std::deque<LiveTurn> turns; // instead of the model's own next ones
};

// Why a message can't be accepted.
struct LiveRefusal : std::runtime_error {
    explicit LiveRefusal(const QString& reason, const char* code = "invalid_request_error",
        QWebSocketProtocol::CloseCode closeCode = QWebSocketProtocol::CloseCodeWrongDatatype)
        : runtime_error(reason.toStdString())
        , code(code)
        , closeCode(closeCode)
    {
    }
    const char* code;
    QWebSocketProtocol::CloseCode closeCode;
};

// One realtime connection, as a provider holds it. The subclasses speak the providers' protocols.
class LiveSocket {
public:
    enum class Frames { Text, Binary };
    LiveSocket(std::unique_ptr<QWebSocket> socket, Frames frames, Clock& clock, LiveOrders& orders);
    virtual ~LiveSocket() { m_socket->disconnect(); }
    LiveSocket(const LiveSocket&) = delete;
    LiveSocket& operator=(const LiveSocket&) = delete;

    std::function<void()> onClosed;

    void close(int code, const QString& reason);
    virtual void announceGoAway(double) { }
    // Confirms the setup if that has been held back.
    void releaseConfirmation();
    // When all that it has said will have been heard
    const QDateTime& speechEnd() const { return m_speechEnd; }

protected:
    virtual void receive(const Json& message) = 0;
    virtual void refuse(const LiveRefusal& refusal) = 0;
    virtual void confirmSetup() = 0;

    void setupAccepted();
    void send(const Json& message);
    QWebSocket& socket() { return *m_socket; }
    Clock& clock() { return m_clock; }
    LiveOrders& orders() { return m_orders; }

    // What the model does next; the words of an utterance are found first.
    Task<LiveTurn> turnForSpeech(std::shared_ptr<LiveModel> model,
        SpeechRecognizer::Utterance utterance, std::stop_token stop);
    std::optional<LiveTurn> turnForText(LiveModel& model, const QString& text);
    Task<> stream(QString speech, QByteArray sound, Voice::Pieces pieces, Voice::Send send,
        std::stop_token stop);

private:
    void read(const QByteArray& message);
    std::optional<LiveTurn> orderedTurn();

    std::unique_ptr<QWebSocket> m_socket;
    Frames m_frames;
    Clock& m_clock;
    LiveOrders& m_orders;
    QDateTime m_speechEnd;
    bool m_isConfirmationHeld = false;
    bool m_isClosing = false;
};

// Bytes in a message; refuses what is no Base64.
QByteArray bytesIn(const Json& object, const char* key);
