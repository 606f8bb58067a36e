#pragma once

#include "platform/linux/Xcb.h"

#include <QProcess>
#include <QTemporaryFile>
#include <QThread>

#include <csignal>
#include <stdexcept>

// What a desktop tells all its programs, such as the scale. Qt follows it only where it is there
// before the application object.
class DesktopSettings {
public:
    DesktopSettings()
    {
        m_file.open();
        write({});
        m_server.setStandardErrorFile(QProcess::nullDevice());
        m_server.start("xsettingsd", {"--config", m_file.fileName()});
        waitFor("Test/Round0");
        current = this;
    }
    ~DesktopSettings()
    {
        m_server.terminate();
        m_server.waitForFinished();
    }

    // In place of all earlier ones, a line each: "Xft/DPI 98304"
    void set(const QByteArray& settings)
    {
        ++m_round;
        write(settings);
        kill(pid_t(m_server.processId()), SIGHUP);
        waitFor("Test/Round" + QByteArray::number(m_round));
    }

    static inline DesktopSettings* current = nullptr;

private:
    void write(const QByteArray& settings)
    {
        m_file.resize(0);
        m_file.write("Test/Round" + QByteArray::number(m_round) + " 1\n" + settings + "\n");
        m_file.flush();
    }
    static void waitFor(const QByteArray& name)
    {
        const XcbConnection connection = openXcbConnection();
        const xcb_atom_t settings = atomNamed(connection.get(), "_XSETTINGS_SETTINGS");
        for (const QDeadlineTimer end(30000); !end.hasExpired(); QThread::msleep(5)) {
            const xcb_window_t owner = selectionOwner(connection.get(), "_XSETTINGS_S0");
            if (windowProperty(connection.get(), owner, settings).contains(name)) return;
        }
        throw std::runtime_error("xsettingsd doesn't answer");
    }

    QTemporaryFile m_file;
    QProcess m_server;
    int m_round = 0;
};
