#pragma once

#include "projects/QuillfernProjectStore.h"
#include "support/Writable.h"

// Small records for the tests. Ids are made from numbers, times are minutes after nine o'clock.

inline QUuid uuid(int number) { return QUuid(quint32(number), 0, 0, 0, 0, 0, 0, 0, 0, 0, 0); }

inline QDateTime at(int minute)
{
    return QDateTime(QDate(2026, 3, 1), QTime(9, 0), Qt::UTC).addSecs(minute * 60);
}

inline QuillfernProject project(int id, const QString& title, int updated)
{
    return {.id = uuid(id), .title = title, .createdAt = at(0), .updatedAt = at(updated)};
}

inline QuillfernProjectSession session(int id, int projectID, const QString& title, int activity)
{
    return {.id = uuid(id),
        .projectID = uuid(projectID),
        .title = title,
        .lastActivityAt = at(activity),
        .createdAt = at(0),
        .updatedAt = at(0)};
}

inline QuillfernProjectMessage message(int id, int sessionID, qint64 sequence, const QString& text)
{
    return {.id = uuid(id),
        .projectID = uuid(1),
        .sessionID = uuid(sessionID),
        .text = text,
        .sequence = sequence,
        .createdAt = at(0),
        .updatedAt = at(0)};
}

inline QuillfernProjectPlanItem planItem(int id, int projectID, const QString& title,
    qint64 sortOrder, QuillfernProjectPlanItemStatus status = {},
    std::map<QString, QString> metadata = {})
{
    return {.id = uuid(id),
        .projectID = uuid(projectID),
        .title = title,
        .status = status,
        .sortOrder = sortOrder,
        .metadata = std::move(metadata),
        .createdAt = at(0),
        .updatedAt = at(0)};
}

template <typename Record>
QStringList titles(const std::vector<Record>& records)
{
    QStringList result;
    for (const Record& record : records) result.append(record.title);
    return result;
}
