#include "DamagedFiles.h"

#include <QDateTime>
#include <QDir>

static constexpr auto asideMark = ".unreadable-";

void putAside(const QString& filePath, const QStringList& endings)
{
    const QString date = QDateTime::currentDateTimeUtc().toString("yyyyMMdd-hhmmss-zzz");
    for (const QString& ending : endings)
        QFile::rename(filePath + ending, filePath + asideMark + date + ending);
}

QString lastFilePutAside(const QString& filePath)
{
    const QFileInfo file(filePath);
    // The date ends in a digit, and the names of those that belong to it don't.
    const QStringList names =
        file.dir().entryList({file.fileName() + asideMark + "*[0-9]"}, QDir::Files, QDir::Name);
    return names.isEmpty() ? QString() : file.dir().filePath(names.last());
}

void removeFilesPutAside(const QString& filePath)
{
    const QFileInfo file(filePath);
    QDir folder = file.dir();
    for (const QString& name : folder.entryList({file.fileName() + asideMark + "*"}, QDir::Files))
        folder.remove(name);
}
