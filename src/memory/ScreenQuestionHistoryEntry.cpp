#include "ScreenQuestionHistoryEntry.h"

#include "base/Text.h"

ScreenQuestionHistoryEntry JsonValue<ScreenQuestionHistoryEntry>::read(const Json& json)
{
    auto entry = readRecord<ScreenQuestionHistoryEntry>(json);
    if (entry.workThreadID.isNull()) entry.workThreadID = entry.id;
    entry.workThreadTitle =
        ScreenQuestionHistoryEntry::threadTitle(entry.workThreadTitle, entry.questionText);
    return entry;
}

bool ScreenQuestionHistoryEntry::hasSeparateDetail() const
{
    const QString detail = detailText.trimmed();
    return !detail.isEmpty() && detail != answerText.trimmed();
}

QString ScreenQuestionHistoryEntry::copyText() const
{
    QString text = "Question\n" + questionText + "\n\nAnswer\n" + answerText;
    if (hasSeparateDetail()) text += "\n\nDetail\n" + detailText;
    return text;
}

QString ScreenQuestionHistoryEntry::threadTitle(const QString& title, const QString& question)
{
    for (const QString& text : {title, question})
        if (const auto line = normalizedSingleLineText(text, 80)) return *line;
    return "Screen task";
}
