#pragma once

#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusMetaType>
#include <QDBusVirtualObject>
#include <QSettings>

struct BusSecret {
    QDBusObjectPath session;
    QByteArray parameters;
    QByteArray value;
    QString type = "text/plain";
};
inline QDBusArgument& operator<<(QDBusArgument& bus, const BusSecret& secret)
{
    bus.beginStructure();
    bus << secret.session << secret.parameters << secret.value << secret.type;
    bus.endStructure();
    return bus;
}
inline const QDBusArgument& operator>>(const QDBusArgument& bus, BusSecret& secret)
{
    bus.beginStructure();
    bus >> secret.session >> secret.parameters >> secret.value >> secret.type;
    bus.endStructure();
    return bus;
}

// What Plasma's KWallet does as a secret service, for a process of its own. The file is its disk,
// and what it shares with the test: "isOpen" (by the login), "asksForEach" (for each program, as
// some have it do), "answer" (of the user to a question: "yes", "no" or none), "questions" (how
// many were asked), and the secrets by their accounts.
class FakeWallet : public QDBusVirtualObject {
public:
    explicit FakeWallet(QString path) : m_path(std::move(path))
    {
        qDBusRegisterMetaType<BusSecret>();
        qDBusRegisterMetaType<Secrets>();
        QDBusConnection bus = QDBusConnection::sessionBus();
        bus.registerVirtualObject("/org", this, QDBusConnection::SubPath);
        bus.registerVirtualObject("/modules", this, QDBusConnection::SubPath);
        bus.registerService("org.kde.kwalletd5");
        bus.registerService("org.freedesktop.secrets");
    }

    QString introspect(const QString&) const override { return {}; }

    bool handleMessage(const QDBusMessage& call, const QDBusConnection& bus) override
    {
        QSettings file(m_path, QSettings::IniFormat);
        const QString method = call.member();
        const QVariantList given = call.arguments();
        const auto reply = [&](const auto&... values) {
            file.sync();
            return bus.send(call.createReply(QVariantList{QVariant::fromValue(values)...}));
        };
        const auto refuse = [&](const char* error) {
            return bus.send(call.createErrorReply(error, ""));
        };

        if (method == "isEnabled") return reply(true);
        if (method == "networkWallet") return reply(QString("kdewallet"));
        if (method == "isOpen") return reply(file.value("isOpen").toBool());
        if (method == "GetAll") return reply(QVariantMap{{"Locked", !m_isUnlocked}});
        if (method == "Get") return reply(QDBusVariant(!m_isUnlocked));
        if (method == "ReadAlias")
            return reply(QDBusObjectPath("/org/freedesktop/secrets/collection/kdewallet"));
        if (call.path().endsWith("/session")) // it has no keyring for the session only
            return refuse("org.freedesktop.DBus.Error.UnknownObject");
        if (method == "OpenSession")
            return given[0] == "plain" ? reply(QDBusVariant(""), m_session)
                                       : refuse("org.freedesktop.DBus.Error.NotSupported");
        if (method == "SearchItems") {
            const QString account = qdbus_cast<Texts>(given[0])["account"];
            const Paths found = file.contains(account) ? Paths{itemOf(account)} : Paths();
            return m_isUnlocked ? reply(found, Paths()) : reply(Paths(), found);
        }
        if (method == "Unlock") {
            m_unlocking = qdbus_cast<Paths>(given[0]);
            return reply(Paths(), QDBusObjectPath("/org/freedesktop/secrets/prompt/p0"));
        }
        if (method == "Prompt") {
            const bool isAsked = !file.value("isOpen").toBool() || file.contains("asksForEach");
            if (isAsked) file.setValue("questions", file.value("questions").toInt() + 1);
            reply();
            if (isAsked && !file.contains("answer")) return true;
            m_isUnlocked = !isAsked || file.value("answer") == "yes";
            auto completed = QDBusMessage::createTargetedSignal(
                call.service(), call.path(), call.interface(), "Completed");
            // A "no" comes with a result of another type than libsecret expects.
            const QVariant result = m_isUnlocked ? QVariant::fromValue(m_unlocking) : QVariant("");
            return bus.send(
                completed << !m_isUnlocked << QVariant::fromValue(QDBusVariant(result)));
        }
        if (!m_isUnlocked) return refuse("org.freedesktop.Secret.Error.IsLocked");

        if (method == "GetSecrets") {
            Secrets secrets;
            for (const auto& item : qdbus_cast<Paths>(given[0]))
                secrets[item] = {m_session, {}, file.value(accountOf(item.path())).toByteArray()};
            return reply(secrets);
        }
        if (method == "CreateItem") {
            const auto properties = qdbus_cast<QVariantMap>(given[0]);
            const QString account =
                qdbus_cast<Texts>(properties["org.freedesktop.Secret.Item.Attributes"])["account"];
            file.setValue(account, qdbus_cast<BusSecret>(given[1]).value);
            return reply(itemOf(account), QDBusObjectPath("/"));
        }
        if (method != "Delete") return false;
        file.remove(accountOf(call.path()));
        return reply(QDBusObjectPath("/"));
    }

private:
    using Paths = QList<QDBusObjectPath>;
    using Texts = QMap<QString, QString>;
    using Secrets = QMap<QDBusObjectPath, BusSecret>;

    static QDBusObjectPath itemOf(QString account)
    {
        return QDBusObjectPath(
            "/org/freedesktop/secrets/collection/kdewallet/" + account.replace('-', '_'));
    }
    static QString accountOf(const QString& item)
    {
        return item.section('/', -1).replace('_', '-');
    }

    const QString m_path;
    const QDBusObjectPath m_session{"/org/freedesktop/secrets/session/1"};
    bool m_isUnlocked = false; // also when the login has opened it
    Paths m_unlocking;
};
