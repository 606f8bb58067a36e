#pragma once

#include <QDateTime>
#include <QStringList>

#include <map>
#include <mutex>
#include <optional>

struct xcb_connection_t;

// An application as the user and the settings know it.
struct ApplicationIdentity {
    QString identifier; // empty when its windows don't tell
    QString name;
    QString icon; // a name in the icon theme, or a path

    bool operator==(const ApplicationIdentity&) const = default;
};

// Tells whose a window is. Everything that hides or names applications must ask here: one answer
// that differs from the others would let a hidden application through.
//
// May be used from any thread. Later installations are noticed.
class InstalledApplications {
public:
    // The folders of .desktop files, the one that counts most first.
    explicit InstalledApplications(QStringList folders = standardFolders());

    std::optional<ApplicationIdentity> withIdentifier(const QString& identifier) const;

    // An empty identity for a window that says nothing, or that has gone.
    ApplicationIdentity ownerOfWindow(xcb_connection_t* connection, quint32 window) const;

    // What a window says of its application: _GTK_APPLICATION_ID and the two texts of WM_CLASS.
    struct WindowLabels {
        QString applicationId;
        QString instanceName;
        QString className;
    };
    ApplicationIdentity ownerOf(const WindowLabels& labels) const;

private:
    struct Entry {
        ApplicationIdentity application;
        QString windowClass;
        QString untranslatedName;
    };
    static QStringList standardFolders();
    void readChangedFolders() const;

    QStringList m_folders;
    mutable std::mutex m_mutex;
    mutable std::map<QString, QDateTime> m_readFolders;
    mutable std::map<QString, Entry> m_entries; // by identifier
};
