#include "UnsentRecordsFile.h"

#include <QDir>
#include <QSqlError>

namespace {

constexpr int formatVersion = 1;

struct IsUnreadable : std::runtime_error {
    using runtime_error::runtime_error;
};

std::runtime_error failure(const QSqlError& error)
{
    return std::runtime_error(error.text().toStdString());
}

}

void UnsentRecordsFile::write(const std::vector<UnsentRecords::Change>& changes)
{
    open();
    if (!m_database.transaction()) throw failure(m_database.lastError());
    try {
        for (const auto& [added, removedID, clearedAccount] : changes) {
            if (added)
                run("INSERT OR REPLACE INTO records"
                    " (id, account, route, body, key, date, is_of_stored_project)"
                    " VALUES (?, ?, ?, ?, ?, ?, ?)",
                    {added->id.toRfc4122(), added->account, added->route, added->body, added->key,
                        added->date.toMSecsSinceEpoch(), added->isOfStoredProject});
            else if (!removedID.isNull())
                run("DELETE FROM records WHERE id = ?", {removedID.toRfc4122()});
            else
                run("DELETE FROM records WHERE account = ?", {clearedAccount});
        }
        if (!m_database.commit()) throw failure(m_database.lastError());
    } catch (const std::exception&) {
        m_database.rollback();
        throw;
    }
}

std::vector<UnsentRecord> UnsentRecordsFile::load(const QString& account)
{
    open();
    QSqlQuery query = run("SELECT route, body, key, date, is_of_stored_project, id FROM records"
                          " WHERE account = ? ORDER BY place",
        {account});
    std::vector<UnsentRecord> records;
    while (query.next())
        records.push_back({.account = account,
            .route = query.value(0).toString(),
            .body = query.value(1).toByteArray(),
            .key = query.value(2).toString(),
            .date = QDateTime::fromMSecsSinceEpoch(query.value(3).toLongLong(), Qt::UTC),
            .isOfStoredProject = query.value(4).toBool(),
            .id = QUuid::fromRfc4122(query.value(5).toByteArray()),
            .isLate = true});
    return records;
}

void UnsentRecordsFile::open()
{
    if (m_database.isOpen()) return;
    try {
        tryToOpen();
    } catch (const IsUnreadable& error) {
        qWarning("⚠️ Put the file of unsent records aside: %s", error.what());
        close();
        putAside();
        tryToOpen();
    }
}

void UnsentRecordsFile::tryToOpen()
{
    QDir().mkpath(QFileInfo(m_path).path());
    QFile file(m_path);
    if (!file.open(QIODevice::Append)) throw std::runtime_error(file.errorString().toStdString());
    file.setPermissions(QFile::ReadOwner | QFile::WriteOwner); // the journal gets the same
    file.close();

    m_database = QSqlDatabase::addDatabase("QSQLITE", QUuid::createUuid().toString());
    m_database.setDatabaseName(m_path);
    m_database.setConnectOptions("QSQLITE_BUSY_TIMEOUT=1000");
    try {
        if (!m_database.open()) throw failure(m_database.lastError());
        // Only one program writes, and nothing that was removed can be read, in the journal either.
        for (const char* setting :
            {"locking_mode = EXCLUSIVE", "journal_mode = TRUNCATE", "secure_delete = ON"})
            run(QString("PRAGMA ") + setting);
        run("BEGIN EXCLUSIVE");
        run("COMMIT");
        QSqlQuery check = run("PRAGMA quick_check");
        if (!check.next() || check.value(0) != "ok") throw IsUnreadable("it is damaged");
        check.finish();
        QSqlQuery version = run("PRAGMA user_version");
        version.next();
        const int found = version.value(0).toInt();
        version.finish();
        if (found > formatVersion) throw IsUnreadable("it is of a newer version");
        if (found == formatVersion) return;
        run("CREATE TABLE IF NOT EXISTS records (place INTEGER PRIMARY KEY AUTOINCREMENT,"
            " id BLOB NOT NULL UNIQUE, account TEXT NOT NULL, route TEXT NOT NULL,"
            " body BLOB NOT NULL, key TEXT NOT NULL, date INTEGER NOT NULL,"
            " is_of_stored_project INTEGER NOT NULL)");
        run(QString("PRAGMA user_version = %1").arg(formatVersion));
    } catch (const std::exception&) {
        close();
        throw;
    }
}

void UnsentRecordsFile::close()
{
    const QString name = m_database.connectionName();
    m_database = {};
    if (!name.isEmpty()) QSqlDatabase::removeDatabase(name);
}

void UnsentRecordsFile::putAside() const
{
    const QString date = QDateTime::currentDateTimeUtc().toString("yyyyMMdd-hhmmss-zzz");
    QFile::rename(m_path, m_path + ".unreadable-" + date);
    QFile::remove(m_path + "-journal"); // would be taken for the new file's
}

QSqlQuery UnsentRecordsFile::run(const QString& statement, const QVariantList& values) const
{
    QSqlQuery query(m_database);
    const bool isPrepared = query.prepare(statement);
    for (const QVariant& value : values) query.addBindValue(value);
    if (isPrepared && query.exec()) return query;
    // SQLite's result codes: the content is not what it should be, or no database at all.
    const QString code = query.lastError().nativeErrorCode();
    if (code == "11" || code == "26") throw IsUnreadable(query.lastError().text().toStdString());
    throw failure(query.lastError());
}
