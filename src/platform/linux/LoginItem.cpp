#include "platform/LoginItem.h"

#include "DesktopFile.h"

#include <QDir>
#include <QFileInfo>
#include <QSaveFile>
#include <QStandardPaths>

LoginItem::LoginItem(const QString& identifier, QString name, QString executable)
    : m_path(QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation) + "/autostart/"
          + identifier + ".desktop")
    , m_name(std::move(name))
    , m_executable(std::move(executable))
{
}

LoginItem::Status LoginItem::status() const
{
    if (!QFileInfo::exists(m_path)) return Status::NotRegistered;
    DesktopFile entry = readDesktopFile(m_path);
    return entry["Hidden"] == "true" || entry["X-GNOME-Autostart-enabled"] == "false"
        ? Status::Disabled
        : Status::Enabled;
}

QString LoginItem::registerItem() const
{
    QDir().mkpath(QFileInfo(m_path).path());
    QSaveFile file(m_path);
    if (file.open(QIODevice::WriteOnly)) {
        file.write(QString("[Desktop Entry]\nType=Application\nName=%1\nExec=%2 %3\n"
                           "X-GNOME-Autostart-enabled=true\n")
                .arg(m_name, execArgument(m_executable), argument)
                .toUtf8());
        if (file.flush() && file.commit()) return {};
    }
    return file.errorString();
}
