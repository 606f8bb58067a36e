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

void removeFilesPutAside(const QString& filePath)
{
    const QFileInfo file(filePath);
    QDir folder = file.dir();
    for (const QString& name : folder.entryList({file.fileName() + asideMark + "*"}, QDir::Files))
        folder.remove(name);
}
