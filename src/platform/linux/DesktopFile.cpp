#include "DesktopFile.h"

#include <QFile>
#include <QRegularExpression>
#include <QStringList>

DesktopFile readDesktopFile(const QString& path)
{
    DesktopFile values;
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) return values;
    bool isMainGroup = false;
    for (const QString& line : QString::fromUtf8(file.readAll()).split('\n')) {
        if (line.startsWith('['))
            isMainGroup = line.trimmed() == "[Desktop Entry]";
        else if (const auto equals = line.indexOf('='); isMainGroup && equals > 0)
            values.emplace(line.left(equals).trimmed(), line.mid(equals + 1).trimmed());
    }
    return values;
}

QString execArgument(const QString& path)
{
    // Quoted for the argument, then once more for the file, which reads backslashes as well.
    QString text = path;
    text.replace(QRegularExpression(R"(([\\"`$]))"), R"(\\1)").replace('\\', R"(\\)");
    return '"' + text.replace('%', "%%") + '"';
}
