#pragma once

#include <QLocalServer>
#include <QUrl>

#include <functional>
#include <optional>

// What a start of the program asks for: to open a link, or just to show itself.
using LaunchRequest = std::optional<QUrl>;

// Sees to it that one process of a program works on a user's data, in however many sessions they
// are logged in. A further start hands its request to the running process instead.
class SingleInstance {
public:
    SingleInstance(const QString& programName, const QString& dataFolder);
    ~SingleInstance();

    enum class Outcome { IsFirst, HandedOver, NoAnswer };
    // Needs no application object. Waits a while for a process that is just starting or ending.
    Outcome start(const LaunchRequest& request);

    // Receives the requests of further starts; for the first process.
    void listen(std::function<void(const LaunchRequest&)> receive);
    // From now on a further start waits until this process has ended, and then runs itself.
    void stopListening() { m_server.reset(); }

private:
    bool lock();
    bool handOver(const LaunchRequest& request) const;

    // The lock lies beside the data. It names the socket, for each session may have its own folder
    // for those.
    const QString m_lockPath;
    const QString m_socketPath;
    int m_lockFile = -1;
    std::unique_ptr<QLocalServer> m_server;
};
