#pragma once

#include "base/HttpClient.h"
#include "base/JsonText.h"
#include "support/RunTask.h"

#include <QWebSocket>

// A page of a running program, by its debugging port. Does what the page's own buttons do.
class PageOfProgram {
public:
    explicit PageOfProgram(quint16 port) : m_port(port)
    {
        QObject::connect(&m_socket, &QWebSocket::textMessageReceived, [this](const QString& text) {
            const Json message = parseJson(text.toUtf8());
            if (message.value("id", 0) == m_count) m_answer = message;
        });
    }

    // False while the page isn't there.
    bool connect(const QString& surface)
    {
        if (m_socket.state() == QAbstractSocket::ConnectedState) return true;
        if (m_socket.state() != QAbstractSocket::UnconnectedState) return false;
        try {
            const HttpReply reply = runTask([this](std::stop_token stop) {
                return m_http.send(
                    {.url = QUrl(QString("http://127.0.0.1:%1/json/list").arg(m_port))}, stop);
            });
            for (const Json& page : parseJson(reply.body))
                if (fromJson<QString>(page.at("url")).endsWith("surface=" + surface))
                    m_socket.open(QUrl(fromJson<QString>(page.at("webSocketDebuggerUrl"))));
        } catch (const std::exception&) {
            // The program has just begun.
        }
        return false;
    }

    // The answer to what the page asks of the program.
    Json post(const char* type, const Json& payload = Json::object())
    {
        const Json message = {{"type", type}, {"payload", payload}};
        return evaluate(
            "window.webkit.messageHandlers.quillfern.postMessage(" + message.dump() + ")");
    }

private:
    Json evaluate(const std::string& script)
    {
        const Json order = {{"id", ++m_count}, {"method", "Runtime.evaluate"},
            {"params", {{"expression", script}, {"awaitPromise", true}, {"returnByValue", true}}}};
        m_answer = nullptr;
        m_socket.sendTextMessage(QString::fromStdString(order.dump()));
        waitUntil([this] { return !m_answer.is_null(); });
        return m_answer.is_null() ? Json() : m_answer["result"]["result"].value("value", Json());
    }

    const quint16 m_port;
    HttpClient m_http;
    QWebSocket m_socket;
    int m_count = 0;
    Json m_answer;
};
