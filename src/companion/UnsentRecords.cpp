#include "UnsentRecords.h"

#include "UnsentRecordsFile.h"
#include "app/Configuration.h"
#include "base/WorkerTask.h"

#include <QScopeGuard>

QString UnsentRecords::defaultFilePath() { return Configuration().dataFolder() + "/unsent.sqlite"; }

UnsentRecords::UnsentRecords(Clock& clock, QString filePath)
    : m_clock(clock)
    , m_file(filePath.isEmpty() ? nullptr : std::make_unique<UnsentRecordsFile>(filePath))
{
}

UnsentRecords::~UnsentRecords()
{
    if (!m_file) return;
    // A database must be closed by the thread that has opened it.
    m_worker.runBlocking([this] {
        try {
            if (!m_changes.empty()) m_file->write(m_changes);
        } catch (const std::exception& error) {
            qWarning("⚠️ Could not keep what is not stored yet: %s", error.what());
        }
        m_file->close();
    });
}

void UnsentRecords::add(const UnsentRecord& record)
{
    dropUnwritten(record.id);
    change({.added = record});
}

void UnsentRecords::remove(QUuid id)
{
    dropUnwritten(id);
    change({.removedID = id});
}

void UnsentRecords::dropUnwritten(QUuid id)
{
    std::erase_if(
        m_changes, [id](const Change& change) { return change.added && change.added->id == id; });
}

void UnsentRecords::removeAll(const QString& account)
{
    std::erase_if(m_changes,
        [&](const Change& change) { return change.added && change.added->account == account; });
    change({.clearedAccount = account});
}

Task<std::vector<UnsentRecord>> UnsentRecords::load(QString account, std::stop_token stop)
{
    if (!m_file) co_return {};
    ++m_loads;
    const auto end = qScopeGuard([this] { --m_loads; });
    const auto read = [file = m_file.get(), account] {
        try {
            return file->load(account);
        } catch (const std::exception& error) {
            qWarning("⚠️ Could not read what is not stored yet: %s", error.what());
            return std::vector<UnsentRecord>();
        }
    };
    std::vector<UnsentRecord> records;
    quint64 writes = 0;
    do {
        writes = m_writes;
        records = std::move(*co_await runOn(m_worker, read, stop));
    } while (writes != m_writes); // those came after the reading
    // What the disk has not taken
    for (const Change& change : m_changes) {
        std::erase_if(records, [&](const UnsentRecord& record) {
            return record.id == (change.added ? change.added->id : change.removedID)
                || account == change.clearedAccount;
        });
        if (!change.added || change.added->account != account) continue;
        records.push_back(*change.added);
        records.back().isLate = true;
    }
    co_return records;
}

void UnsentRecords::change(Change change)
{
    if (!m_file) return;
    m_changes.push_back(std::move(change));
    writeSoon();
}

void UnsentRecords::writeSoon()
{
    // Later, so that what belongs together is written as one.
    if (!std::exchange(m_isWriting, true)) later(&m_context, [this] { write(); });
}

void UnsentRecords::write()
{
    ++m_writes;
    m_worker.add([this, changes = std::exchange(m_changes, {})] {
        bool isWritten = true;
        QString problem;
        try {
            m_file->write(changes);
        } catch (const std::exception& error) {
            isWritten = false;
            problem = error.what();
        }
        later(&m_context, [this, changes, isWritten, problem] {
            if (!isWritten) {
                m_changes.insert(m_changes.begin(), changes.begin(), changes.end());
                m_retry.start([this](std::stop_token stop) -> Task<> {
                    co_await m_clock.sleep(std::chrono::seconds(10), stop);
                    writeSoon();
                });
                if (!hasFailed())
                    qWarning("⚠️ Could not keep what is not stored yet: %s", qPrintable(problem));
            }
            m_isWriting = isWritten && !m_changes.empty();
            if (m_isWriting) write();
            if (hasFailed() == isWritten) hasFailed.set(!isWritten);
        });
    });
}
