#include "platform/ApplicationIdentity.h"

#include "DesktopFile.h"
#include "Xcb.h"

#include <QDirIterator>
#include <QLocale>
#include <QStandardPaths>

#include <set>

namespace {

QString translatedName(const DesktopFile& values)
{
    const QString locale = QLocale().name(); // such as zh_TW
    for (const QString& key : {"Name[" + locale + "]", "Name[" + locale.section('_', 0, 0) + "]"})
        if (const auto found = values.find(key); found != values.end()) return found->second;
    const auto found = values.find("Name");
    return found == values.end() ? QString() : found->second;
}

// Only the main windows of a GTK program tell its id. All windows of one client of the server have
// ids that begin alike.
QByteArray propertyOfSiblings(
    xcb_connection_t* connection, xcb_window_t window, xcb_atom_t property)
{
    const auto clientOf = [mask = xcb_get_setup(connection)->resource_id_mask](
                              xcb_window_t any) { return any & ~mask; };
    auto windows = clientWindows(connection);
    std::ranges::copy(topLevelWindows(connection), std::back_inserter(windows));
    std::erase_if(windows, [&](xcb_window_t other) { return clientOf(other) != clientOf(window); });
    const auto values = windowProperties(connection, windows, property);
    const auto found = std::ranges::find_if_not(values, &QByteArray::isEmpty);
    return found == values.end() ? QByteArray() : *found;
}

}

QStringList InstalledApplications::standardFolders()
{
    return QStandardPaths::standardLocations(QStandardPaths::ApplicationsLocation);
}

InstalledApplications::InstalledApplications(QStringList folders)
    : m_folders(std::move(folders)) { }

void InstalledApplications::readChangedFolders() const
{
    const auto isUnchanged = [](const auto& folder) {
        return QFileInfo(folder.first).lastModified() == folder.second;
    };
    if (!m_readFolders.empty() && std::ranges::all_of(m_readFolders, isUnchanged)) return;

    m_readFolders.clear();
    m_entries.clear();
    std::set<QString> seen;
    for (const QString& folder : m_folders) {
        m_readFolders[folder] = QFileInfo(folder).lastModified();
        QDirIterator files(
            folder, QDir::Files | QDir::Dirs | QDir::NoDotAndDotDot, QDirIterator::Subdirectories);
        while (files.hasNext()) {
            const QFileInfo file(files.next());
            if (file.isDir()) m_readFolders[file.filePath()] = file.lastModified();
            if (file.isDir() || file.suffix() != "desktop") continue;

            QString identifier = QDir(folder).relativeFilePath(file.filePath()).replace('/', '-');
            identifier.chop(int(strlen(".desktop")));
            if (!seen.insert(identifier).second) continue; // an earlier folder overrides it
            DesktopFile values = readDesktopFile(file.filePath());
            if (values["Type"] != "Application" || values["Hidden"] == "true") continue;
            m_entries[identifier] = {.application = {.identifier = identifier,
                                         .name = translatedName(values),
                                         .icon = values["Icon"]},
                .windowClass = values["StartupWMClass"],
                .untranslatedName = values["Name"]};
        }
    }
}

std::optional<ApplicationIdentity> InstalledApplications::withIdentifier(
    const QString& identifier) const
{
    const std::lock_guard lock(m_mutex);
    readChangedFolders();
    const auto found = m_entries.find(identifier);
    return found == m_entries.end() ? std::nullopt : std::optional(found->second.application);
}

ApplicationIdentity InstalledApplications::ownerOf(const WindowLabels& labels) const
{
    const auto& [applicationId, instanceName, className] = labels;
    if (!applicationId.isEmpty())
        return withIdentifier(applicationId)
            .value_or(ApplicationIdentity{
                applicationId, className.isEmpty() ? applicationId : className, {}});
    if (className.isEmpty()) return {};

    const std::lock_guard lock(m_mutex);
    readChangedFolders();
    const auto isSame = [](const QString& one, const QString& other) {
        return !one.isEmpty() && one.compare(other, Qt::CaseInsensitive) == 0;
    };
    // The instance name comes first: a browser gives each web application an own one.
    const std::function<bool(const Entry&)> rules[] = {
        [&](const Entry& entry) { return isSame(entry.windowClass, instanceName); },
        [&](const Entry& entry) { return isSame(entry.windowClass, className); },
        [&](const Entry& entry) { return isSame(entry.application.identifier, className); },
        [&](const Entry& entry) { return isSame(entry.untranslatedName, className); }};
    for (const auto& matches : rules)
        for (const auto& [identifier, entry] : m_entries)
            if (matches(entry)) return entry.application;
    return {className, className, {}};
}

ApplicationIdentity InstalledApplications::ownerOfWindow(
    xcb_connection_t* connection, quint32 window) const
{
    const QByteArray labels = windowProperty(connection, window, XCB_ATOM_WM_CLASS);
    const auto classes = labels.split('\0');
    const xcb_atom_t gtkId = atomNamed(connection, "_GTK_APPLICATION_ID");
    QByteArray applicationId = windowProperty(connection, window, gtkId);
    if (applicationId.isEmpty() && !labels.isEmpty())
        applicationId = propertyOfSiblings(connection, window, gtkId);
    return ownerOf({.applicationId = QString::fromUtf8(applicationId),
        .instanceName = QString::fromUtf8(classes.value(0)),
        .className = QString::fromUtf8(classes.value(1))});
}
