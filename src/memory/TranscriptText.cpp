#include "TranscriptText.h"

#include "base/Text.h"
#include "memory/LeakedDirectives.h"

#include <QRegularExpression>

static QString withoutControlTokens(QString text)
{
    static const QRegularExpression controlTokens("<ctrl\\d+>");
    return text.remove(controlTokens);
}

QString cleanedTranscriptChunk(const QString& text)
{
    return withoutControlTokens(text).simplified();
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

QString transcriptPiece(const QString& text)
{
    const QString chunk = sanitizedTranscriptChunk(text);
    const bool hasSpace = !chunk.isEmpty() && withoutControlTokens(text).front().isSpace();
    return hasSpace ? ' ' + chunk : chunk;
}

QString mergedTranscriptText(const QString& existing, const QString& incoming)
{
    const bool isNextPiece = incoming.startsWith(' ');
    const QString piece = incoming.trimmed();
    if (repeatsTranscriptText(existing, incoming)) return piece;
    // "is" ends "This", but does not repeat it.
    if (!isNextPiece && (' ' + existing).endsWith(' ' + piece)) return existing;

    // ", my name" goes on without a space, ".NET" doesn't.
    static const QRegularExpression punctuation("^[,.;:!?…]+(?: |$)");
    if (piece.contains(punctuation)) return existing + piece;

    const QStringList said = existing.split(' ', Qt::SkipEmptyParts);
    const QStringList heard = piece.split(' ', Qt::SkipEmptyParts);
    qsizetype overlap = isNextPiece ? 0 : std::min({qsizetype(24), said.size(), heard.size()});
    while (!std::equal(said.end() - overlap, said.end(), heard.begin())) --overlap;
    return (QStringList(existing) + heard.sliced(overlap)).join(' ');
}

bool repeatsTranscriptText(const QString& existing, const QString& incoming)
{
    // One or two words are soon said again.
    const bool mayRepeat = !incoming.startsWith(' ') || existing.count(' ') >= 2;
    return mayRepeat && incoming.trimmed().startsWith(existing);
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
