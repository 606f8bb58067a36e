#pragma once

#include "base/JsonRecord.h"

#include <QSqlDatabase>

// The service's memory: JSON documents in one SQLite file. Each belongs to an account and a
// collection, and keeps its place when it is written again.
class Store {
public:
    // ":memory:" keeps nothing.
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
    void clearAccount(const QString& account);

    // Runs `changes` as one: all are kept or none.
    void together(const std::function<void()>& changes);

private:
    QSqlQuery run(const QString& statement, const QStringList& values) const;

    QSqlDatabase m_database;
};
