#pragma once

#include <QDateTime>
#include <QUuid>

// Records of one kind are sent one after the other, and each kind by itself.
enum class StorageKind {
    UserData, // all of it
    Projects,
    SessionHistory,
    ScreenQuestions,
    WorkflowMemory,
    WorkingContext,
    UserProfile,
    Challenges
};

// A change of the user's data that waits to be stored on the server.
struct UnsentRecord {
    QString account;
    QString route;
    QByteArray body; // as it is sent
    QString key; // what it is about: the id of a project or entry
    QDateTime date; // of the change
    bool isOfStoredProject = false; // else the server may not know the project yet
    QUuid id = QUuid::createUuid();
    StorageKind kind = StorageKind::UserData; // of its route
    // It is kept again and again under its id, with little that is new.
    bool isDraft = false;
    // It may come after something newer: it was tried before, or has waited for more than a moment.
    bool isLate = false;
    // The service can't store it for the moment, while it takes others.
    bool isRefused = false;
    bool isFailureLogged = false;
};

// Whether nobody can have done anything at another computer since then.
inline bool isRecent(const QDateTime& time, const QDateTime& now)
{
    return std::abs(time.msecsTo(now)) <= 3000; // the clock may have been put back
}
