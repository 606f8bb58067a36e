#include "Text.h"

#include <QRegularExpression>
#include <QTextBoundaryFinder>

#include <algorithm>

QString firstCharacters(const QString& text, qsizetype count)
{
    if (text.size() <= count) return text;
    QTextBoundaryFinder finder(QTextBoundaryFinder::Grapheme, text);
    for (; count > 0; --count)
        if (finder.toNextBoundary() < 0) return text;
    return text.left(finder.position());
}

QString lastCharacters(const QString& text, qsizetype count)
{
    if (text.size() <= count) return text;
    QTextBoundaryFinder finder(QTextBoundaryFinder::Grapheme, text);
    finder.toEnd();
    for (; count > 0; --count)
        if (finder.toPreviousBoundary() < 0) return text;
    return text.mid(finder.position());
}

qsizetype characterCount(const QString& text)
{
    QTextBoundaryFinder finder(QTextBoundaryFinder::Grapheme, text);
    qsizetype count = 0;
    while (finder.toNextBoundary() > 0) ++count;
    return count;
}

std::optional<QString> normalizedSingleLineText(
    const std::optional<QString>& text, qsizetype maxLength)
{
    const QString line = text.value_or(QString()).simplified();
    if (line.isEmpty()) return std::nullopt;
    return firstCharacters(line, maxLength);
}

QString normalizedMultiLineText(const QString& text, qsizetype maxLength)
{
    return firstCharacters(text.trimmed().replace("\r\n", "\n"), maxLength);
}

bool containsAny(const QString& text, const QStringList& parts)
{
    return std::ranges::any_of(parts, [&](const QString& part) { return text.contains(part); });
}

bool startsWithAny(const QString& text, const QStringList& starts)
{
    return std::ranges::any_of(
        starts, [&](const QString& start) { return text.startsWith(start); });
}

QString withoutMarks(QString text)
{
    static const QRegularExpression mark(
        R"((\[(?=[\s\p{C}/]*quillfern)|<(?=[\s\p{C}/]*session_context)))",
        QRegularExpression::CaseInsensitiveOption | QRegularExpression::UseUnicodePropertiesOption);
    return text.replace(mark, "(");
}

QString fillFormat(const QString& format, const QStringList& values)
{
    QString text;
    auto value = values.begin();
    for (qsizetype at = 0; at < format.size(); ++at) {
        const QChar kind = format[at] == '%' && at + 1 < format.size() ? format[at + 1] : QChar();
        if (kind == '%') {
            text += '%';
            ++at;
        } else if ((kind == '@' || kind == 'd') && value != values.end()) {
            text += withoutMarks(*value++);
            ++at;
        } else {
            text += format[at];
        }
    }
    return text;
}
