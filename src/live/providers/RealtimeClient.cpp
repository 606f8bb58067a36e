#include "RealtimeClient.h"

#include "base/Failure.h"
#include "base/JsonText.h"
#include "base/Localized.h"

Task<> RealtimeClient::connect(std::optional<QString> sessionResumptionHandle, std::stop_token stop)
{
    disconnect();
    const auto connection = m_connection = std::make_shared<Connection>();
    startOpening(sessionResumptionHandle.value_or(QString()));
    // From here on the client may be gone.
    try {
        co_await connection->confirmation.result(stop);
    } catch (const Cancelled&) {
        connection->close();
        throw;
    }
    if (connection->isClosed) throw Cancelled{};
}

void RealtimeClient::startOpening(const QString& resumptionHandle)
{
    m_connection->opening.start([this, resumptionHandle](std::stop_token opening) {
        return open(resumptionHandle, opening);
    });
}

Task<> RealtimeClient::open(QString resumptionHandle, std::stop_token stop)
{
    const Promise<bool> confirmation = m_connection->confirmation;
    try {
        const WebSocket::Request request = co_await authorize(resumptionHandle, stop);
        m_connection->socket = std::make_unique<WebSocket>(
            request, m_clock, [this](const QByteArray& data) { receive(data); },
            [this, resumptionHandle](
                const WebSocket::End& end) { handleEnd(end, resumptionHandle); });
        send(setupMessage(resumptionHandle));
    } catch (const std::exception&) {
        confirmation.fail(std::current_exception());
    } catch (const Cancelled&) {
        confirmation.fail(std::current_exception()); // the wait for the access token may end so
    }
}

void RealtimeClient::handleEnd(const WebSocket::End& end, const QString& resumptionHandle)
{
    const QString details = socketCloseMessage(end);
    const bool isOther = changeSetupAfter(end);
    if (isOther && !m_connection->confirmation.isSettled()) return startOpening(resumptionHandle);
    using Next = QuillfernLiveClientError::Next;
    fail(end.wasReached ? details : unreachableServiceText(),
        isOther ? Next::OtherSetup : Next::SameSetup);
}

void RealtimeClient::openAgain()
{
    m_connection->socket.reset();
    startOpening({});
}

void RealtimeClient::disconnect()
{
    if (const auto connection = std::exchange(m_connection, nullptr)) connection->close();
}

void RealtimeClient::Connection::close()
{
    isClosed = true;
    opening.cancel();
    socket.reset();
    confirmation.fail(Cancelled{});
}

std::optional<QByteArray> RealtimeClient::decodedData(const Json& object, const char* key)
{
    const auto text = object.find(key);
    if (text == object.end() || !text->is_string()) return std::nullopt;
    const auto decoded = QByteArray::fromBase64Encoding(
        QByteArray::fromStdString(text->get_ref<const std::string&>()),
        QByteArray::AbortOnBase64DecodingErrors);
    return decoded ? std::optional(*decoded) : std::nullopt;
}

void RealtimeClient::receive(const QByteArray& data)
{
    Json message;
    try {
        message = parseJson(data);
    } catch (const JsonError&) {
    }
    if (message.is_object()) handleServerMessage(message);
}

void RealtimeClient::confirmSetup()
{
    m_connection->isConfirmed = true;
    m_connection->confirmation.resolve(true);
}

void RealtimeClient::fail(const QString& message, QuillfernLiveClientError::Next next)
{
    const QuillfernLiveClientError error(message, next);
    m_connection->isConfirmed = false;
    m_connection->confirmation.fail(error);
    tell().onError(error);
}

void RealtimeClient::send(const Json& message)
{
    if (m_connection && m_connection->socket) m_connection->socket->send(jsonText(message));
}

qint64 RealtimeClient::unsentBytes() const
{
    return m_connection && m_connection->socket ? m_connection->socket->unsentBytes() : 0;
}

QuillfernLiveClientListener& RealtimeClient::tell() const
{
    return m_connection ? listener() : nobody;
}

QString socketCloseMessage(const WebSocket::End& end, const QString& closedFormat,
    const QString& modelHintFormat, const QString& modelName)
{
    const auto filled = [](const QString& format, const QStringList& values) {
        return localizedFormat(format, values);
    };
    const QString reason = end.closeReason.isEmpty()
        ? ""
        : filled(localizable(", reason: %@"), {end.closeReason.trimmed()});
    const QString hint = end.closeCode == QWebSocketProtocol::CloseCodePolicyViolated
        ? filled(modelHintFormat, {modelName})
        : "";
    return filled(closedFormat, {QString::number(end.closeCode), reason, end.errorText, hint});
}
