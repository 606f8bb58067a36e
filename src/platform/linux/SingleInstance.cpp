#include "platform/SingleInstance.h"

#include <QDeadlineTimer>
#include <QDir>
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

SingleInstance::SingleInstance(const QString& programName, const QString& dataFolder)
    : m_lockPath(dataFolder + "/" + programName + ".lock")
    , m_socketPath(
          QStandardPaths::writableLocation(QStandardPaths::RuntimeLocation) + "/" + programName)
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
    if (m_lockFile < 0) {
        QDir().mkpath(QFileInfo(m_lockPath).path());
        m_lockFile = open(QFile::encodeName(m_lockPath), O_CREAT | O_RDWR | O_CLOEXEC, 0600);
    }
    if (m_lockFile < 0)
        return true; // without a place to meet other processes the program still runs
    if (flock(m_lockFile, LOCK_EX | LOCK_NB) != 0) return false;
    if (QFile note; note.open(m_lockFile, QIODevice::WriteOnly) && note.resize(0))
        note.write(QFile::encodeName(m_socketPath));
    return true;
}

bool SingleInstance::handOver(const LaunchRequest& request) const
{
    QFile note(m_lockPath); // empty on a full disk
    const QString named = note.open(QIODevice::ReadOnly) ? QFile::decodeName(note.readAll()) : "";
    QLocalSocket socket;
    socket.connectToServer(named.isEmpty() ? m_socketPath : named);
    if (!socket.waitForConnected(answerTime)) return false;
    socket.write((request ? request->toEncoded() : QByteArray()) + '\n');
    return socket.waitForReadyRead(answerTime);
}

void SingleInstance::listen(std::function<void(const LaunchRequest&)> receive)
{
    m_server = std::make_unique<QLocalServer>();
    m_server->setSocketOptions(QLocalServer::UserAccessOption);
    QLocalServer::removeServer(m_socketPath); // left by a process that was killed
    if (!m_server->listen(m_socketPath))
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
