#pragma once

#include <QProcess>

#include <stdexcept>

// An X server for one test program, with a window manager if asked for. While it lives DISPLAY
// names it.
class PrivateDisplay {
public:
    enum class WindowManager { None, Openbox };

    explicit PrivateDisplay(
        WindowManager manager = WindowManager::None, const QString& screen = "1280x800x24")
    {
        // The server writes the number of the free display that it found once it is ready.
        start(m_server, "Xvfb",
            {"-displayfd", "1", "-screen", "0", screen, "-nolisten", "tcp", "-noreset"});
        while (!m_server.canReadLine())
            if (!m_server.waitForReadyRead(20000)) throw std::runtime_error("Xvfb did not start");
        qputenv("DISPLAY", ":" + m_server.readLine().trimmed());
        if (manager == WindowManager::Openbox) {
            // It runs this once it manages the windows.
            start(m_windowManager, "openbox", {"--sm-disable", "--startup", "echo ready"});
            if (!m_windowManager.waitForReadyRead(20000))
                throw std::runtime_error("openbox did not start");
        }
    }

    ~PrivateDisplay()
    {
        end(m_windowManager);
        end(m_server);
        qputenv("DISPLAY", m_outerDisplay);
    }

    void endServer() { end(m_server); }

private:
    static void start(QProcess& process, const QString& program, const QStringList& arguments)
    {
        process.setStandardErrorFile(QProcess::nullDevice());
        process.start(program, arguments);
        if (!process.waitForStarted())
            throw std::runtime_error(program.toStdString() + " is not installed");
    }

    static void end(QProcess& process)
    {
        if (process.state() == QProcess::NotRunning) return;
        process.terminate();
        if (!process.waitForFinished(5000)) process.kill(), process.waitForFinished();
    }

    const QByteArray m_outerDisplay = qgetenv("DISPLAY");
    QProcess m_server;
    QProcess m_windowManager;
};
