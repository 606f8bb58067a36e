#include "UnsentRecords.h"

#include "UnsentRecordsFile.h"
#include "base/WorkerTask.h"
#include "challenges/ChallengeRecordStore.h"

QString UnsentRecords::defaultFilePath()
{
    return ChallengeRecordStore::defaultBaseDirectory() + "/unsent.sqlite";
}

UnsentRecords::UnsentRecords(QString filePath)
    : m_file(filePath.isEmpty() ? nullptr : std::make_unique<UnsentRecordsFile>(filePath))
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

void UnsentRecords::add(const UnsentRecord& record) { change({.added = record}); }

void UnsentRecords::remove(QUuid id)
{
    const auto isOfRecord = [id](const Change& change) {
        return change.added && change.added->id == id;
    };
    if (std::erase_if(m_changes, isOfRecord) == 0) change({.removedID = id});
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
    const auto read = [file = m_file.get(), account] {
        try {
            return file->load(account);
        } catch (const std::exception& error) {
            qWarning("⚠️ Could not read what is not stored yet: %s", error.what());
            return std::vector<UnsentRecord>();
        }
    };
    co_return std::move(*co_await runOn(m_worker, read, stop));
}

void UnsentRecords::change(Change change)
{
    if (!m_file) return;
    m_changes.push_back(std::move(change));
    // Later, so that what belongs together is written as one.
    if (!std::exchange(m_isWriting, true)) later(&m_context, [this] { write(); });
}

void UnsentRecords::write()
{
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
                if (!m_isFailing)
                    qWarning("⚠️ Could not keep what is not stored yet: %s", qPrintable(problem));
                m_changes.insert(m_changes.begin(), changes.begin(), changes.end());
            }
            m_isFailing = !isWritten;
            m_isWriting = isWritten && !m_changes.empty();
            if (m_isWriting) write();
        });
    });
}
