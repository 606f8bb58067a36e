#include "TranscriptText.h"

#include "base/Text.h"
#include "memory/LeakedDirectives.h"

#include <QRegularExpression>

QString cleanedTranscriptChunk(const QString& text)
{
    static const QRegularExpression controlTokens("<ctrl\\d+>");
    return QString(text).remove(controlTokens).simplified();
}

QString sanitizedTranscriptChunk(const QString& text)
{
    const QString chunk = cleanedTranscriptChunk(text);
    if (chunk.startsWith("[quillfern ") || chunk.startsWith("[/quillfern ")
        || looksLikeLeakedToolCallText(chunk)
        || isLeakedDirectivePayload(parseLeakedDirectiveJSON(chunk)))
        return {};
    return chunk;
}

QString mergedTranscriptText(const QString& existing, const QString& incoming)
{
    // "is" ends "This", but does not repeat it.
    if ((' ' + existing).endsWith(' ' + incoming)) return existing;
    if (incoming.startsWith(existing)) return incoming;

    // ", my name" goes on without a space, ".NET" doesn't.
    static const QRegularExpression punctuation("^[,.;:!?…]+(?: |$)");
    if (incoming.contains(punctuation)) return existing + incoming;

    const QStringList said = existing.split(' ', Qt::SkipEmptyParts);
    const QStringList heard = incoming.split(' ', Qt::SkipEmptyParts);
    qsizetype overlap = std::min({qsizetype(24), said.size(), heard.size()});
    while (!std::equal(said.end() - overlap, said.end(), heard.begin())) --overlap;
    return (QStringList(existing) + heard.sliced(overlap)).join(' ');
}

QString withoutSpacesInChinese(QString text)
{
    static const QRegularExpression spaces("(?<=\\p{Han}) (?=\\p{Han}|[,.;:!?…]+(?![A-Za-z0-9]))"
                                           "| (?=[，。、；：！？（）「」『』《》])"
                                           "|(?<=[，。、；：！？（）「」『』《》]) ");
    return text.remove(spaces);
}

QString normalizedTranscriptTerms(QString text)
{
    constexpr auto options =
        QRegularExpression::CaseInsensitiveOption | QRegularExpression::UseUnicodePropertiesOption;
    static const QRegularExpression misheard(
        "\\b(?:quad|clok|clock|clod|cloth|cloud)\\s+code\\b", options);
    static const QRegularExpression joined("\\bclockwork(?:\\s+code)?\\b", options);
    return text.replace(misheard, "Claude Code").replace(joined, "Claude Code");
}

QString tailTruncatedTranscriptText(const QString& text, qsizetype limit)
{
    const QString tail = lastCharacters(text, limit);
    if (tail.size() == text.size()) return text;
    const auto space = std::ranges::find_if(tail, [](QChar c) { return c == ' ' || c == '\n'; });
    const QString words = tail.sliced(space - tail.begin()).trimmed();
    return "... " + (words.isEmpty() ? tail : words);
}
