#include "LiveSocket.h"

#include "base/JsonText.h"

LiveSocket::LiveSocket(
    std::unique_ptr<QWebSocket> socket, Frames frames, Clock& clock, LiveOrders& orders)
    : m_socket(std::move(socket))
    , m_frames(frames)
    , m_clock(clock)
    , m_orders(orders)
{
    QObject::connect(m_socket.get(), &QWebSocket::textMessageReceived,
        [this](const QString& text) { read(text.toUtf8()); });
    QObject::connect(m_socket.get(), &QWebSocket::binaryMessageReceived,
        [this](const QByteArray& bytes) { read(bytes); });
    QObject::connect(m_socket.get(), &QWebSocket::disconnected, [this] { onClosed(); });
}

void LiveSocket::close(int code, const QString& reason)
{
    m_isClosing = true;
    m_socket->close(QWebSocketProtocol::CloseCode(code), reason.left(100));
}

void LiveSocket::releaseConfirmation()
{
    if (std::exchange(m_isConfirmationHeld, false)) confirmSetup();
}

void LiveSocket::setupAccepted()
{
    m_isConfirmationHeld = true;
    if (!m_orders.holdsConfirmations) releaseConfirmation();
}

void LiveSocket::send(const Json& message)
{
    if (m_isClosing) return;
    if (m_frames == Frames::Binary)
        m_socket->sendBinaryMessage(jsonText(message));
    else
        m_socket->sendTextMessage(jsonText(message));
}

Task<LiveTurn> LiveSocket::turnForSpeech(
    std::shared_ptr<LiveModel> model, SpeechRecognizer::Utterance utterance, std::stop_token stop)
{
    LiveTurn turn = orderedTurn().value_or(LiveTurn());
    if (turn.heard.isEmpty()) turn.heard = co_await utterance.words(stop);
    if (turn.calls.empty() && turn.speech.isEmpty()) turn = model->answerSpeech(turn.heard);
    co_return turn;
}

std::optional<LiveTurn> LiveSocket::turnForText(LiveModel& model, const QString& text)
{
    auto own = model.answer(text);
    return own && !m_orders.turns.empty() ? orderedTurn() : own;
}

Task<> LiveSocket::stream(
    QString speech, QByteArray sound, Voice::Pieces pieces, Voice::Send send, std::stop_token stop)
{
    m_speechEnd = m_clock.now().addDuration(Voice::duration(sound));
    co_await Voice::stream(m_clock, speech, sound, pieces, std::move(send), stop);
}

void LiveSocket::read(const QByteArray& message)
{
    if (m_isClosing) return;
    try {
        receive(parseJson(message));
    } catch (const LiveRefusal& refusal) {
        refuse(refusal);
    } catch (const std::exception& error) {
        refuse(LiveRefusal(QString("The message can't be read: ") + error.what()));
    }
}

std::optional<LiveTurn> LiveSocket::orderedTurn()
{
    if (m_orders.turns.empty()) return std::nullopt;
    LiveTurn turn = std::move(m_orders.turns.front());
    m_orders.turns.pop_front();
    return turn;
}

QByteArray bytesIn(const Json& object, const char* key)
{
    const auto bytes = QByteArray::fromBase64Encoding(
        textOf(object, key).toLatin1(), QByteArray::AbortOnBase64DecodingErrors);
    if (!bytes) throw LiveRefusal(QString("Invalid Base64 in \"%1\"").arg(key));
    return *bytes;
}
