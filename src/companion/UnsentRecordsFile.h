#pragma once

#include "UnsentRecord.h"

#include <QSqlDatabase>
#include <QSqlQuery>

// One of the three
struct UnsentRecordsChange {
    std::optional<UnsentRecord> added;
    QUuid removedID;
    QString clearedAccount;
};

// The file itself, for one thread. It is opened when it is first used. One that is damaged or of a
// newer version is put aside, and a new one begun. The body of a draft is kept in pieces, of which
// only those are written that have changed.
class UnsentRecordsFile {
public:
    explicit UnsentRecordsFile(QString path) : m_path(std::move(path)) { }
    ~UnsentRecordsFile() { close(); }

    // All of them or, with an exception, none.
    void write(const std::vector<UnsentRecordsChange>& changes);
    std::vector<UnsentRecord> load(const QString& account);
    void close();

private:
    // Runs `work` on the open file, and again on a new one when this turns out to be unreadable.
    void use(const std::function<void()>& work);
    void open();
    void apply(const UnsentRecordsChange& change) const;
    void writePieces(QUuid id, const QByteArrayList& pieces) const;
    QByteArrayList loadPieces(QUuid id) const;
    QSqlQuery run(const QString& statement, const QVariantList& values = {}) const;

    const QString m_path;
    QSqlDatabase m_database;
};
