#include "UnsentRecordsFile.h"

#include "base/DamagedFiles.h"

#include <QDir>
#include <QScopeGuard>
#include <QSqlError>

namespace {

constexpr int formatVersion = 2;
const QString noteVersion = QString("PRAGMA user_version = %1").arg(formatVersion);

struct IsUnreadable : std::runtime_error {
    using runtime_error::runtime_error;
};

std::runtime_error failure(const QSqlError& error)
{
    return std::runtime_error(error.text().toStdString());
}

// Cut between the objects of a list, so that a line of a talk that grows moves no other one.
QByteArrayList piecesOf(const QByteArray& json)
{
    QByteArrayList pieces;
    for (qsizetype begin = 0; begin < json.size(); begin += pieces.back().size()) {
        const qsizetype gap = json.indexOf("},{", begin);
        pieces += json.mid(begin, gap < 0 ? -1 : gap + 1 - begin);
    }
    return pieces;
}

}

void UnsentRecordsFile::write(const std::vector<UnsentRecordsChange>& changes)
{
    // At the end, for this very write may put one aside, and also when it fails.
    const auto end = qScopeGuard([&] {
        if (std::ranges::any_of(changes, [](auto& each) { return !each.clearedAccount.isEmpty(); }))
            removeFilesPutAside(m_path);
    });
    use([&] {
        if (!m_database.transaction()) throw failure(m_database.lastError());
        try {
            for (const auto& change : changes) apply(change);
            run(noteVersion); // writes in any case, which tells whether there is room
            if (!m_database.commit()) throw failure(m_database.lastError());
        } catch (const std::exception&) {
            m_database.rollback();
            throw;
        }
    });
}

void UnsentRecordsFile::apply(const UnsentRecordsChange& change) const
{
    const auto& [added, removedID, clearedAccount] = change;
    if (added) {
        run("INSERT OR REPLACE INTO records"
            " (id, account, route, body, key, date, is_of_stored_project)"
            " VALUES (?, ?, ?, ?, ?, ?, ?)",
            {added->id.toRfc4122(), added->account, added->route,
                added->isDraft ? QByteArray("") : added->body, added->key,
                added->date.toMSecsSinceEpoch(), added->isOfStoredProject});
        if (added->isDraft) writePieces(added->id, piecesOf(added->body));
    } else if (!removedID.isNull()) {
        run("DELETE FROM pieces WHERE id = ?", {removedID.toRfc4122()});
        run("DELETE FROM records WHERE id = ?", {removedID.toRfc4122()});
    } else {
        run("DELETE FROM pieces WHERE id IN (SELECT id FROM records WHERE account = ?)",
            {clearedAccount});
        run("DELETE FROM records WHERE account = ?", {clearedAccount});
    }
}

void UnsentRecordsFile::writePieces(QUuid id, const QByteArrayList& pieces) const
{
    const QByteArrayList written = loadPieces(id);
    for (qsizetype number = 0; number < pieces.size(); ++number)
        if (pieces[number] != written.value(number))
            run("INSERT OR REPLACE INTO pieces (id, number, bytes) VALUES (?, ?, ?)",
                {id.toRfc4122(), number, pieces[number]});
    run("DELETE FROM pieces WHERE id = ? AND number >= ?", {id.toRfc4122(), pieces.size()});
}

QByteArrayList UnsentRecordsFile::loadPieces(QUuid id) const
{
    QSqlQuery query =
        run("SELECT bytes FROM pieces WHERE id = ? ORDER BY number", {id.toRfc4122()});
    QByteArrayList pieces;
    while (query.next()) pieces += query.value(0).toByteArray();
    return pieces;
}

std::vector<UnsentRecord> UnsentRecordsFile::load(const QString& account)
{
    std::vector<UnsentRecord> records;
    use([&] {
        records.clear();
        QSqlQuery query = run("SELECT route, body, key, date, is_of_stored_project, id FROM records"
                              " WHERE account = ? ORDER BY place",
            {account});
        while (query.next()) {
            const QUuid id = QUuid::fromRfc4122(query.value(5).toByteArray());
            records.push_back({.account = account,
                .route = query.value(0).toString(),
                .body = query.value(1).toByteArray() + loadPieces(id).join(),
                .key = query.value(2).toString(),
                .date = QDateTime::fromMSecsSinceEpoch(query.value(3).toLongLong(), Qt::UTC),
                .isOfStoredProject = query.value(4).toBool(),
                .id = id,
                .isLate = true});
        }
    });
    return records;
}

void UnsentRecordsFile::use(const std::function<void()>& work)
{
    try {
        open();
        return work();
    } catch (const IsUnreadable& error) {
        qWarning("⚠️ Put the file of unsent records aside: %s", error.what());
    }
    close();
    putAside(m_path);
    QFile::remove(m_path + "-journal"); // would be taken for the new file's
    open();
    work();
}

void UnsentRecordsFile::open()
{
    if (m_database.isOpen()) return;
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
        // Small pages, for each that changes is written twice.
        for (const char* setting : {"page_size = 1024", "locking_mode = EXCLUSIVE",
                 "journal_mode = TRUNCATE", "secure_delete = ON"})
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
        run("CREATE TABLE IF NOT EXISTS records (place INTEGER PRIMARY KEY AUTOINCREMENT,"
            " id BLOB NOT NULL UNIQUE, account TEXT NOT NULL, route TEXT NOT NULL,"
            " body BLOB NOT NULL, key TEXT NOT NULL, date INTEGER NOT NULL,"
            " is_of_stored_project INTEGER NOT NULL)");
        run("CREATE TABLE IF NOT EXISTS pieces (id BLOB NOT NULL, number INTEGER NOT NULL,"
            " bytes BLOB NOT NULL, PRIMARY KEY (id, number)) WITHOUT ROWID");
        // Each time: a write empties the journal, in which a killed program leaves what it removed.
        // On a full disk it fails, and what is kept can be read all the same.
        QSqlQuery(m_database).exec(noteVersion);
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

QSqlQuery UnsentRecordsFile::run(const QString& statement, const QVariantList& values) const
{
    QSqlQuery query(m_database);
    const bool isPrepared = query.prepare(statement);
    for (const QVariant& value : values) query.addBindValue(value);
    if (isPrepared && query.exec()) return query;
    // SQLite's result codes: a table is not as this program makes it, the content is not what it
    // should be, or it is no database at all.
    const QString code = query.lastError().nativeErrorCode();
    if (code == "1" || code == "11" || code == "26")
        throw IsUnreadable(query.lastError().text().toStdString());
    throw failure(query.lastError());
}
