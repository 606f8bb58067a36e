#pragma once

#include "base/JsonRecord.h"

#include <QObject>

#include <functional>

class WebPanelHost;

// What goes wrong between a page and the program. The page sees the text.
class WebPanelError : public std::runtime_error {
public:
    static WebPanelError unknownAction(const QString& type)
    {
        return WebPanelError("Unknown web panel action: " + type.toStdString());
    }
    static WebPanelError invalidMessage() { return WebPanelError("Malformed web panel message"); }

private:
    using runtime_error::runtime_error;
};

// Answers one action, at once or later, and does nothing when the page has gone meanwhile.
class WebPanelCompletion {
public:
    using Reply = std::function<void(const QByteArray& value, const QString& error)>;
    explicit WebPanelCompletion(Reply reply) : m_reply(std::move(reply)) { }

    void succeed(const Json& value = Json::object()) const;
    void succeedWithText(const QByteArray& json) const { m_reply(json, {}); }
    void fail(const std::exception& error) const;

private:
    Reply m_reply;
};

// The controller of a page. It answers every action once.
class WebPanelActionHandler : public QObject {
public:
    // An exception that leaves it fails the action. A type that the controller doesn't know is
    // WebPanelError::unknownAction.
    virtual void handleWebPanelAction(
        const QString& type, const Json& payload, const WebPanelCompletion& completion) = 0;

    // Told by the host whose page this is.
    virtual void connectTo(WebPanelHost&) { }
};
