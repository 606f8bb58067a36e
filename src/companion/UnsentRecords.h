#pragma once

#include "UnsentRecord.h"
#include "base/Clock.h"
#include "base/Published.h"
#include "base/SerialQueue.h"

class UnsentRecordsFile;
struct UnsentRecordsChange;

// Keeps what waits to be stored in a file, so that it outlasts the program. Only this user can read
// it, and what is removed is wiped. A worker writes; nobody waits for the disk. What the disk
// doesn't take is tried again with the next change, and every ten seconds.
class UnsentRecords {
public:
    // Without a path nothing is kept.
    UnsentRecords(Clock& clock, QString filePath);
    ~UnsentRecords(); // when all is written

    static QString defaultFilePath();

    // While the disk is full or can't be written. What waits is in memory alone then.
    PublishedBy<UnsentRecords, bool> hasFailed;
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
    void writeSoon();
    void write();

    Clock& m_clock;
    const std::unique_ptr<UnsentRecordsFile> m_file; // the worker's alone
    std::vector<Change> m_changes; // not written yet
    bool m_isWriting = false;
    quint64 m_writes = 0; // that were begun
    int m_loads = 0; // that are under way
    QObject m_context;
    SerialQueue m_worker;
    TaskSlot m_retry;
};
