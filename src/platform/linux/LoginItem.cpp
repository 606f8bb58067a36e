#include "platform/LoginItem.h"

#include "DesktopFile.h"
#include "base/WholeFile.h"

#include <QDir>
#include <QFileInfo>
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
    const QString entry = QString("[Desktop Entry]\nType=Application\nName=%1\nExec=%2 %3\n"
                                  "X-GNOME-Autostart-enabled=true\n")
                              .arg(m_name, execArgument(m_executable), argument);
    if (file.open(QIODevice::WriteOnly) && saveWhole(file, entry.toUtf8())) return {};
    return file.errorString();
}
