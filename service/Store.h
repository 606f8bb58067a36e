#pragma once

#include "base/JsonRecord.h"

#include <QSqlDatabase>

// The service's memory: JSON documents in one SQLite file. Each belongs to an account and a
// collection, and keeps its place when it is written again. What is removed can't be read from the
// disk any more.
class Store {
public:
    // ":memory:" keeps nothing. A file that is damaged is put aside, and a new one begun.
    explicit Store(const QString& filePath);
    ~Store();
    Store(const Store&) = delete;
    Store& operator=(const Store&) = delete;

    void put(
        const QString& account, const QString& collection, const QString& id, const Json& document);
    std::optional<Json> get(
        const QString& account, const QString& collection, const QString& id) const;
    std::vector<Json> list(const QString& account, const QString& collection) const;
    bool remove(const QString& account, const QString& collection, const QString& id);
    void clear(const QString& account, const QString& collection);
    // The files that were put aside go, too: nobody can tell what they hold of the account.
    void clearAccount(const QString& account);

    // The damaged file that this one has taken the place of; empty where there is none.
    QString fileBefore() const;

    // Runs `changes` as one: all are kept or none. Within other such changes they are a part of
    // those.
    void together(const std::function<void()>& changes);

private:
    void open();
    QSqlQuery run(const QString& statement, const QStringList& values) const;
    bool removeWhere(const QString& condition, const QStringList& values);
    void emptyLog();

    QSqlDatabase m_database;
    bool m_isChanging = false;
    bool m_isRemovedInLog = false; // SQLite's log keeps earlier states of the file
};
