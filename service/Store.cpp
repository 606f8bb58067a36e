#include "Store.h"

#include <QFile>
#include <QSqlError>
#include <QSqlQuery>
#include <QUuid>

namespace {

// The files that SQLite adds take over the first one's permissions. After a crash they are there.
void keepFromOtherUsers(const QString& filePath)
{
    if (filePath == ":memory:") return;
    static_cast<void>(QFile(filePath).open(QIODevice::Append)); // makes it where there is none
    for (const char* addition : {"", "-wal", "-shm"})
        QFile::setPermissions(filePath + addition, QFile::ReadOwner | QFile::WriteOwner);
}

}

Store::Store(const QString& filePath)
    : m_database(QSqlDatabase::addDatabase("QSQLITE", QUuid::createUuid().toString()))
{
    keepFromOtherUsers(filePath);
    m_database.setDatabaseName(filePath);
    if (!m_database.open())
        throw std::runtime_error("Could not open " + filePath.toStdString() + ": "
            + m_database.lastError().text().toStdString());
    run("PRAGMA journal_mode = WAL", {});
    run("CREATE TABLE IF NOT EXISTS documents (place INTEGER PRIMARY KEY, account TEXT NOT NULL,"
        " collection TEXT NOT NULL, id TEXT NOT NULL, document TEXT NOT NULL,"
        " UNIQUE (account, collection, id))",
        {});
}

Store::~Store()
{
    const QString name = m_database.connectionName();
    m_database = {};
    QSqlDatabase::removeDatabase(name);
}

QSqlQuery Store::run(const QString& statement, const QStringList& values) const
{
    QSqlQuery query(m_database);
    query.prepare(statement);
    for (const QString& value : values) query.addBindValue(value);
    if (!query.exec()) throw std::runtime_error(query.lastError().text().toStdString());
    return query;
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
    QSqlQuery query =
        run("SELECT document FROM documents WHERE account = ? AND collection = ? ORDER BY place",
            {account, collection});
    std::vector<Json> documents;
    while (query.next()) documents.push_back(Json::parse(query.value(0).toString().toStdString()));
    return documents;
}

bool Store::remove(const QString& account, const QString& collection, const QString& id)
{
    return run("DELETE FROM documents WHERE account = ? AND collection = ? AND id = ?",
               {account, collection, id})
               .numRowsAffected()
        > 0;
}

void Store::clear(const QString& account, const QString& collection)
{
    run("DELETE FROM documents WHERE account = ? AND collection = ?", {account, collection});
}

void Store::clearAccount(const QString& account)
{
    run("DELETE FROM documents WHERE account = ?", {account});
}

void Store::together(const std::function<void()>& changes)
{
    m_database.transaction();
    try {
        changes();
    } catch (...) {
        m_database.rollback();
        throw;
    }
    if (!m_database.commit()) throw std::runtime_error(m_database.lastError().text().toStdString());
}
