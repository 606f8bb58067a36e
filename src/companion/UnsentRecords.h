#pragma once

#include "UnsentRecord.h"
#include "base/SerialQueue.h"
#include "base/Task.h"

class UnsentRecordsFile;
struct UnsentRecordsChange;

// Keeps what waits to be stored in a file, so that it outlasts the program. Only this user can read
// it, and what is removed is wiped. A worker writes; nobody waits for the disk. What the disk
// doesn't take is tried again with the next change.
class UnsentRecords {
public:
    // Without a path nothing is kept.
    explicit UnsentRecords(QString filePath);
    ~UnsentRecords(); // when all is written

    static QString defaultFilePath();

    // Called when the disk is found full or can't be written. From then on what waits is in memory
    // alone, until the disk takes it.
    std::function<void()> onFailure;
    bool hasFailed() const { return m_hasFailed; } // and has taken no record since
    bool isBusy() const { return m_isWriting || m_loads > 0; }

    // Takes the place of one with its id, and stands behind all others.
    void add(const UnsentRecord& record);
    void remove(QUuid id);
    // The files that were put aside go, too.
    void removeAll(const QString& account);
    // In the order in which they were added.
    Task<std::vector<UnsentRecord>> load(QString account, std::stop_token stop);

private:
    using Change = UnsentRecordsChange;

    void dropUnwritten(QUuid id);
    void change(Change change);
    void write();

    const std::unique_ptr<UnsentRecordsFile> m_file; // the worker's alone
    std::vector<Change> m_changes; // not written yet
    bool m_isWriting = false;
    quint64 m_writes = 0; // that were begun
    int m_loads = 0; // that are under way
    bool m_hasFailed = false;
    QObject m_context;
    SerialQueue m_worker;
};
