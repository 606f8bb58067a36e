#include "ScreenQuestionHistoryEntry.h"

#include "memory/ScreenQuestionHistoryStore.h"

ScreenQuestionHistoryEntry JsonValue<ScreenQuestionHistoryEntry>::read(const Json& json)
{
    auto entry = readRecord<ScreenQuestionHistoryEntry>(json);
    if (entry.workThreadID.isNull()) entry.workThreadID = entry.id;
    entry.workThreadTitle =
        ScreenQuestionHistoryStore::threadTitle(entry.workThreadTitle, entry.questionText);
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
