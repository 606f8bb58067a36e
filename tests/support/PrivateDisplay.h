#pragma once

#include <QProcess>
#include <QTemporaryDir>

#include <csignal>
#include <stdexcept>

// An X server for one test program, with a window manager if asked for. While it lives DISPLAY
// names it.
class PrivateDisplay {
public:
    enum class WindowManager { None, Openbox, Xfwm4, Marco, Muffin, KWin, Mutter, I3 };

    explicit PrivateDisplay(WindowManager manager = WindowManager::None,
        const QString& screen = "1280x800x24", const QStringList& options = {})
    {
        // The server writes the number of the free display that it found once it is ready.
        start(m_server, "Xvfb",
            QStringList{"-displayfd", "1", "-screen", "0", screen, "-nolisten", "tcp", "-noreset"}
                + options);
        while (!m_server.canReadLine())
            if (!m_server.waitForReadyRead(20000)) throw std::runtime_error("Xvfb did not start");
        qputenv("DISPLAY", ":" + m_server.readLine().trimmed());
        if (manager == WindowManager::Openbox) {
            // It runs this once it manages the windows.
            start(m_windowManager, "openbox", {"--sm-disable", "--startup", "echo ready"});
            if (!m_windowManager.waitForReadyRead(20000))
                throw std::runtime_error("openbox did not start");
        } else if (manager != WindowManager::None) {
            startLargeOne(manager);
        }
    }

    ~PrivateDisplay()
    {
        // A large one leads a group, with its bus and all that has been started there.
        if (const auto group = pid_t(m_windowManager.processId())) kill(-group, SIGTERM);
        end(m_windowManager);
        end(m_server);
        qputenv("DISPLAY", m_outerDisplay);
    }

    void endServer() { end(m_server); }

private:
    void startLargeOne(WindowManager manager)
    {
        const std::map<WindowManager, QStringList> commands{
            {WindowManager::Xfwm4, {"xfwm4", "--compositor=off"}},
            {WindowManager::Marco, {"marco", "--sm-disable", "--no-composite"}},
            {WindowManager::Muffin, {"muffin", "--x11", "--sm-disable"}},
            {WindowManager::KWin, {"kwin_x11", "--no-kactivities"}},
            {WindowManager::Mutter, {"mutter", "--x11"}},
            {WindowManager::I3, {"i3", "-c", "/dev/null"}}};
        const QStringList& command = commands.at(manager);
        // With its own keys and habits, not with those of whoever runs the test.
        start(m_windowManager, "env",
            QStringList{"XDG_CONFIG_HOME=" + m_configuration.path(), "GSETTINGS_BACKEND=memory",
                "GIO_USE_VFS=local", "setsid", "dbus-run-session", "--"}
                + command);
        // It has a desktop once it manages the windows.
        const QDeadlineTimer end(30000);
        for (QProcess question; question.exitCode() != 0 || question.program().isEmpty();) {
            if (end.hasExpired())
                throw std::runtime_error(command[0].toStdString() + " did not start");
            start(question, "xdotool", {"get_desktop"});
            question.waitForFinished();
        }
    }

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
    const QTemporaryDir m_configuration;
    QProcess m_server;
    QProcess m_windowManager;
};
