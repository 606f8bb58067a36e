#pragma once

#include "UnsentRecords.h"

#include <QSqlDatabase>
#include <QSqlQuery>

// The file itself, for one thread. It is opened when it is first used. One that is damaged or of a
// newer version is put aside, and a new one begun.
class UnsentRecordsFile {
public:
    explicit UnsentRecordsFile(QString path) : m_path(std::move(path)) { }
    ~UnsentRecordsFile() { close(); }

    // All of them or, with an exception, none.
    void write(const std::vector<UnsentRecords::Change>& changes);
    std::vector<UnsentRecord> load(const QString& account);
    void close();

private:
    void open();
    void tryToOpen();
    void putAside() const;
    QSqlQuery run(const QString& statement, const QVariantList& values = {}) const;

    const QString m_path;
    QSqlDatabase m_database;
};
