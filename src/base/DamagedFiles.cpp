#include "DamagedFiles.h"

#include <QDateTime>
#include <QDir>

static constexpr auto asideMark = ".unreadable-";

QString putAside(const QString& filePath, const QStringList& endings)
{
    const QString aside =
        filePath + asideMark + QDateTime::currentDateTimeUtc().toString("yyyyMMdd-hhmmss-zzz");
    for (const QString& ending : endings) QFile::rename(filePath + ending, aside + ending);
    return aside + endings.first();
}

void removeFilesPutAside(const QString& filePath)
{
    const QFileInfo file(filePath);
    QDir folder = file.dir();
    for (const QString& name : folder.entryList({file.fileName() + asideMark + "*"}, QDir::Files))
        folder.remove(name);
}
