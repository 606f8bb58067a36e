#include "Slugs.h"

#include "Text.h"

#include <QRegularExpression>

bool isSlug(const QString& text)
{
    // Without the anchored pattern a text with a final line break would match, too.
    static const QRegularExpression form(QRegularExpression::anchoredPattern("[a-z0-9-]{1,80}"));
    return form.match(text).hasMatch();
}

std::optional<QString> readableIdentifier(const QString& text, qsizetype maxLength)
{
    // A letter keeps its accents and vowel signs.
    static const QRegularExpression word("(?:[\\p{L}\\p{N}]\\p{M}*|_)++");
    static const QRegularExpression ends("^[-_]+|[-_]+$");
    QStringList words;
    for (const auto& match : word.globalMatch(text.toLower())) words += match.captured();
    const QString identifier = words.join('-').remove(ends);
    if (identifier.isEmpty()) return std::nullopt;
    return firstCharacters(identifier, maxLength);
}

bool isProgramLink(const QUrl& link, const QString& host)
{
    // QUrl keeps scheme and host in lower case.
    return link.isValid() && (link.scheme() == "quillfern" || link.scheme() == "quillfern-dev")
        && link.host() == host;
}

QString pathOfProgramLink(const QUrl& link)
{
    static const QRegularExpression outerSlashes("^/+|/+$");
    return link.path(QUrl::FullyDecoded).remove(outerSlashes);
}
