#pragma once

#include <QString>
#include <QStringList>

// Lengths count what a reader calls characters: an accented letter or a joined emoji is one.
QString firstCharacters(const QString& text, qsizetype count);
QString lastCharacters(const QString& text, qsizetype count);
qsizetype characterCount(const QString& text);

// Fills "%@" and "%d" with the values in their order and "%%" with "%", in one pass: a value that
// holds a placeholder itself stays as it is. Placeholders without a value stay, too.
QString fillFormat(const QString& format, const QStringList& values);
