#pragma once

#include "platform/linux/Xcb.h"

#include <QProcess>
#include <QSaveFile>
#include <QTemporaryDir>
#include <QThread>

#include <csignal>
#include <stdexcept>

// What a desktop tells all its programs, such as the scale. Qt follows it only where it is there
// before the application object.
class DesktopSettings {
public:
    DesktopSettings()
    {
        write({});
        m_server.setStandardErrorFile(QProcess::nullDevice());
        m_server.start("xsettingsd", {"--config", m_folder.filePath("settings")});
        waitForRound([] { });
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
        // It misses a signal that comes while it is busy.
        waitForRound([this] { kill(pid_t(m_server.processId()), SIGHUP); });
    }

    static inline DesktopSettings* current = nullptr;

private:
    void write(const QByteArray& settings)
    {
        QSaveFile file(m_folder.filePath("settings")); // it may be reading the last one
        file.open(QIODevice::WriteOnly);
        file.write(roundName() + " 1\n" + settings + "\n");
        file.commit();
    }
    QByteArray roundName() const { return "Test/Round" + QByteArray::number(m_round); }
    void waitForRound(const std::function<void()>& remind) const
    {
        const XcbConnection connection = openXcbConnection();
        const xcb_atom_t settings = atomNamed(connection.get(), "_XSETTINGS_SETTINGS");
        for (const QDeadlineTimer end(30000); !end.hasExpired(); QThread::msleep(5)) {
            const xcb_window_t owner = selectionOwner(connection.get(), "_XSETTINGS_S0");
            if (windowProperty(connection.get(), owner, settings).contains(roundName())) return;
            remind();
        }
        throw std::runtime_error("xsettingsd doesn't answer");
    }

    const QTemporaryDir m_folder;
    QProcess m_server;
    int m_round = 0;
};
