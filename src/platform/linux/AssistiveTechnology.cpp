#include "platform/AssistiveTechnology.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVariant>

bool isAssistiveTechnologyInUse()
{
    const QString name = "assistive-technology";
    const auto isTrue = [&name](const char* property) {
        auto question = QDBusMessage::createMethodCall(
            "org.a11y.Bus", "/org/a11y/bus", "org.freedesktop.DBus.Properties", "Get");
        question << "org.a11y.Status" << property;
        question.setAutoStartService(false); // where it doesn't run, nobody uses it
        constexpr int limit = 300; // ms; it answers in 1
        const QVariantList answer =
            QDBusConnection(name).call(question, QDBus::Block, limit).arguments();
        return answer.value(0).value<QDBusVariant>().variant().toBool();
    };
    const bool isInUse =
        QDBusConnection::connectToBus(QDBusConnection::SessionBus, name).isConnected()
        && (isTrue("IsEnabled") || isTrue("ScreenReaderEnabled"));
    QDBusConnection::disconnectFromBus(name);
    return isInUse;
}
