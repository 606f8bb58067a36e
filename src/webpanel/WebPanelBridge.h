#pragma once

#include <QObject>

#include <functional>

// The one object that a page can reach. Everything invokable here is open to the page.
class WebPanelBridge : public QObject {
    Q_OBJECT

public:
    using Receiver = std::function<void(int id, const QString& text)>;
    explicit WebPanelBridge(Receiver receiver) : m_receiver(std::move(receiver)) { }

    void close() { m_receiver = nullptr; }
    void reply(int id, const QString& value, const QString& error)
    {
        Q_EMIT replied(id, value, error);
    }
    void replyWithTextAt(int id, const QString& address) { Q_EMIT repliedAt(id, address); }
    bool isOpen() const { return m_receiver != nullptr; }

    Q_INVOKABLE void post(int id, const QString& text)
    {
        if (m_receiver) m_receiver(id, text);
    }

Q_SIGNALS:
    // `value` is JSON, and empty when the action has failed.
    void replied(int id, const QString& value, const QString& error);
    void repliedAt(int id, const QString& address);

private:
    Receiver m_receiver;
};
