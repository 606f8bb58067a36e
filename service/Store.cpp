#include "Store.h"

#include "base/DamagedFiles.h"

#include <QFile>
#include <QScopedValueRollback>
#include <QSqlError>
#include <QSqlQuery>
#include <QUuid>

namespace {

struct IsUnreadable : std::runtime_error {
    using runtime_error::runtime_error;
};

const QString inMemory = ":memory:";
// The file itself, and those that SQLite adds. After a crash they are there.
const QStringList fileEndings{"", "-wal", "-shm"};

// The files that SQLite adds take over the first one's permissions.
void keepFromOtherUsers(const QString& filePath)
{
    if (filePath == inMemory) return;
    static_cast<void>(QFile(filePath).open(QIODevice::Append)); // makes it where there is none
    for (const QString& ending : fileEndings)
        QFile::setPermissions(filePath + ending, QFile::ReadOwner | QFile::WriteOwner);
}

}

Store::Store(const QString& filePath)
    : m_database(QSqlDatabase::addDatabase("QSQLITE", QUuid::createUuid().toString()))
{
    m_database.setDatabaseName(filePath);
    try {
        open();
    } catch (const IsUnreadable& error) {
        qWarning("Put %s aside, for it can't be read: %s", qPrintable(filePath), error.what());
        m_database.close();
        putAside(filePath, fileEndings);
        open();
    }
}

Store::~Store()
{
    const QString name = m_database.connectionName();
    m_database = {};
    QSqlDatabase::removeDatabase(name);
}

void Store::open()
{
    keepFromOtherUsers(m_database.databaseName());
    if (!m_database.open())
        throw std::runtime_error("Could not open " + m_database.databaseName().toStdString() + ": "
            + m_database.lastError().text().toStdString());
    run("PRAGMA journal_mode = WAL", {});
    run("PRAGMA secure_delete = ON", {});
    if (QSqlQuery check = run("PRAGMA quick_check", {}); !check.next() || check.value(0) != "ok")
        throw IsUnreadable("it is damaged");
    run("CREATE TABLE IF NOT EXISTS documents (place INTEGER PRIMARY KEY, account TEXT NOT NULL,"
        " collection TEXT NOT NULL, id TEXT NOT NULL, document TEXT NOT NULL,"
        " UNIQUE (account, collection, id))",
        {});
    // The check doesn't know what the columns are called.
    run("SELECT place, account, collection, id, document FROM documents LIMIT 0", {});
    emptyLog(); // the service may have been killed just before it did
}

QSqlQuery Store::run(const QString& statement, const QStringList& values) const
{
    QSqlQuery query(m_database);
    const bool isPrepared = query.prepare(statement);
    for (const QString& value : values) query.addBindValue(value);
    if (isPrepared && query.exec()) return query;
    const std::string text = query.lastError().text().toStdString();
    // SQLite's result codes: the table is not ours, the content is damaged, it is no database.
    if (QStringList{"1", "11", "26"}.contains(query.lastError().nativeErrorCode()))
        throw IsUnreadable(text);
    throw std::runtime_error(text);
}

void Store::put(
    const QString& account, const QString& collection, const QString& id, const Json& document)
{
    run("INSERT INTO documents (account, collection, id, document) VALUES (?, ?, ?, ?)"
        " ON CONFLICT (account, collection, id) DO UPDATE SET document = excluded.document",
        {account, collection, id, QString::fromStdString(document.dump())});
}

std::optional<Json> Store::get(
    const QString& account, const QString& collection, const QString& id) const
{
    QSqlQuery query =
        run("SELECT document FROM documents WHERE account = ? AND collection = ? AND id = ?",
            {account, collection, id});
    if (!query.next()) return std::nullopt;
    return Json::parse(query.value(0).toString().toStdString());
}

std::vector<Json> Store::list(const QString& account, const QString& collection) const
{
    QSqlQuery query = run(
        "SELECT document, place FROM documents WHERE account = ? AND collection = ? ORDER BY place",
        {account, collection});
    std::vector<Json> documents;
    while (query.next()) {
        Json document = Json::parse(query.value(0).toString().toStdString(), nullptr, false);
        if (document.is_discarded())
            qWarning("Left out document %lld, for it can't be read", query.value(1).toLongLong());
        else
            documents.push_back(std::move(document));
    }
    return documents;
}

bool Store::remove(const QString& account, const QString& collection, const QString& id)
{
    return removeWhere("account = ? AND collection = ? AND id = ?", {account, collection, id});
}

void Store::clear(const QString& account, const QString& collection)
{
    removeWhere("account = ? AND collection = ?", {account, collection});
}

void Store::clearAccount(const QString& account)
{
    removeWhere("account = ?", {account});
    removeFilesPutAside(m_database.databaseName());
}

QString Store::fileBefore() const { return lastFilePutAside(m_database.databaseName()); }

bool Store::removeWhere(const QString& condition, const QStringList& values)
{
    bool hadAny = false;
    together([&] {
        hadAny = run("DELETE FROM documents WHERE " + condition, values).numRowsAffected() > 0;
        m_isRemovedInLog |= hadAny;
    });
    return hadAny;
}

void Store::together(const std::function<void()>& changes)
{
    if (m_isChanging) return changes();
    {
        const QScopedValueRollback isChanging(m_isChanging, true);
        run("BEGIN", {});
        try {
            changes();
            run("COMMIT", {});
        } catch (...) {
            m_database.rollback();
            throw;
        }
    }
    if (m_isRemovedInLog) emptyLog();
}

// What fails here, for a full disk or another reader, is tried again after the next change.
void Store::emptyLog()
{
    QSqlQuery checkpoint("PRAGMA wal_checkpoint(TRUNCATE)", m_database);
    m_isRemovedInLog = !checkpoint.next() || checkpoint.value("busy").toBool();
}
