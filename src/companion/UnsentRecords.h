#pragma once

#include "base/SerialQueue.h"
#include "base/Task.h"

#include <QDateTime>
#include <QUuid>

// Records of one kind are sent one after the other, and each kind by itself.
enum class StorageKind {
    UserData, // all of it
    Projects,
    SessionHistory,
    ScreenQuestions,
    WorkflowMemory,
    WorkingContext,
    UserProfile,
    Challenges
};

// A change of the user's data that waits to be stored on the server.
struct UnsentRecord {
    QString account;
    QString route;
    QByteArray body; // as it is sent
    QString key; // what it is about: the id of a project or entry
    QDateTime date; // of the change
    bool isOfStoredProject = false; // else the server may not know the project yet
    QUuid id = QUuid::createUuid();
    StorageKind kind = StorageKind::UserData; // of its route
    // It may come after something newer, for it was refused or waited for a network or a start.
    bool isLate = false;
    // The service can't store it for the moment, while it takes others.
    bool isRefused = false;
    bool isFailureLogged = false;
};

class UnsentRecordsFile;

// Keeps what waits to be stored in a file, so that it outlasts the program. Only this user can read
// it, and what is removed is wiped. A worker writes; nobody waits for the disk. What the disk
// doesn't take is tried again with the next change.
class UnsentRecords {
public:
    // Without a path nothing is kept.
    explicit UnsentRecords(QString filePath);
    ~UnsentRecords(); // when all is written

    static QString defaultFilePath();

    // Called once, when the disk is full or can't be written. From then on what waits is in memory
    // alone, until the disk takes it.
    std::function<void()> onFailure;

    void add(const UnsentRecord& record);
    void remove(QUuid id);
    void removeAll(const QString& account);
    // In the order in which they were added.
    Task<std::vector<UnsentRecord>> load(QString account, std::stop_token stop);

private:
    struct Change {
        std::optional<UnsentRecord> added;
        QUuid removedID;
        QString clearedAccount;
    };
    friend class UnsentRecordsFile;

    void change(Change change);
    void write();

    const std::unique_ptr<UnsentRecordsFile> m_file; // the worker's alone
    std::vector<Change> m_changes; // not written yet
    bool m_isWriting = false;
    quint64 m_writes = 0; // that were begun
    bool m_hasFailed = false;
    QObject m_context;
    SerialQueue m_worker;
};
