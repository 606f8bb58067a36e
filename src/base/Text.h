#pragma once

#include <QString>
#include <QStringList>

#include <optional>

// Lengths count what a reader calls characters: an accented letter or a joined emoji is one.
QString firstCharacters(const QString& text, qsizetype count);
QString lastCharacters(const QString& text, qsizetype count);
qsizetype characterCount(const QString& text);

// One trimmed line with single spaces between its words, cut to a number of characters; none when
// nothing is left. A cut may end in a space.
std::optional<QString> normalizedSingleLineText(
    const std::optional<QString>& text, qsizetype maxLength);

// Trimmed text that keeps its lines, which end in "\n", cut to a number of characters.
QString normalizedMultiLineText(const QString& text, qsizetype maxLength);

bool containsAny(const QString& text, const QStringList& parts);
bool startsWithAny(const QString& text, const QStringList& starts);

// Words from outside can't pass for a message of the program to a model, nor end the context in
// which they stand: the bracket of such a mark becomes a "(". So it does in what fillFormat() fills
// in.
QString withoutMarks(QString text);

// Fills "%@" and "%d" with the values in their order and "%%" with "%", in one pass: a value that
// holds a placeholder itself stays as it is. Placeholders without a value stay, too.
QString fillFormat(const QString& format, const QStringList& values);
