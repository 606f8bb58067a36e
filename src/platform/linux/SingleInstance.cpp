#include "platform/SingleInstance.h"

#include <QDeadlineTimer>
#include <QFile>
#include <QLocalSocket>
#include <QStandardPaths>
#include <QThread>

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

// A request is one line: the link, or nothing. The answer is one empty line.

namespace {
constexpr qint64 maximumLength = 16384;
constexpr int answerTime = 5000; // milliseconds
}

SingleInstance::SingleInstance(const QString& programName)
    : m_path(QStandardPaths::writableLocation(QStandardPaths::RuntimeLocation) + "/" + programName)
{
}

SingleInstance::~SingleInstance()
{
    m_server.reset();
    if (m_lockFile >= 0) close(m_lockFile);
}

SingleInstance::Outcome SingleInstance::start(const LaunchRequest& request)
{
    for (const QDeadlineTimer limit(answerTime); !limit.hasExpired(); QThread::msleep(20)) {
        if (lock()) return Outcome::IsFirst;
        if (handOver(request)) return Outcome::HandedOver;
    }
    return Outcome::NoAnswer;
}

bool SingleInstance::lock()
{
    if (m_lockFile < 0)
        m_lockFile = open(QFile::encodeName(m_path + ".lock"), O_CREAT | O_RDWR | O_CLOEXEC, 0600);
    // Without a place to meet other processes the program still runs.
    return m_lockFile < 0 || flock(m_lockFile, LOCK_EX | LOCK_NB) == 0;
}

bool SingleInstance::handOver(const LaunchRequest& request) const
{
    QLocalSocket socket;
    socket.connectToServer(m_path);
    if (!socket.waitForConnected(answerTime)) return false;
    socket.write((request ? request->toEncoded() : QByteArray()) + '\n');
    return socket.waitForReadyRead(answerTime);
}

void SingleInstance::listen(std::function<void(const LaunchRequest&)> receive)
{
    m_server = std::make_unique<QLocalServer>();
    m_server->setSocketOptions(QLocalServer::UserAccessOption);
    QLocalServer::removeServer(m_path); // left by a process that was killed
    if (!m_server->listen(m_path))
        qWarning("⚠️ quillfern: Links from outside can't be received: %s",
            qPrintable(m_server->errorString()));

    QObject::connect(m_server.get(), &QLocalServer::newConnection, [this, receive] {
        QLocalSocket* const socket = m_server->nextPendingConnection();
        socket->setReadBufferSize(maximumLength);
        QObject::connect(socket, &QLocalSocket::disconnected, socket, &QObject::deleteLater);
        const auto read = [socket, receive] {
            if (socket->bytesAvailable() >= maximumLength) socket->abort();
            if (!socket->canReadLine()) return;
            const QByteArray link = socket->readLine().trimmed();
            socket->write("\n");
            socket->disconnectFromServer();
            const QUrl url = QUrl::fromEncoded(link, QUrl::StrictMode);
            if (link.isEmpty() || url.isValid())
                receive(link.isEmpty() ? std::nullopt : LaunchRequest(url));
        };
        QObject::connect(socket, &QLocalSocket::readyRead, socket, read);
        read();
    });
}
