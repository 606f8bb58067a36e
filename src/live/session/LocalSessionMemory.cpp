#include "LocalSessionMemory.h"

#include "base/Text.h"
#include "live/values/GeminiLiveSessionSummaryFallbackTodoItem.h"

#include <QRegularExpression>

namespace {

constexpr qsizetype excerptCharacters = 1100;

// The plan's own text names each task's id, "1. id=t1 [done current] Label", which the reader of
// such lists doesn't know.
std::optional<QString> withoutTaskIDs(std::optional<QString> planText)
{
    static const QRegularExpression taskID(
        "^([0-9]+\\. )id=.*?(?=\\[(?:pending|active|done|blocked|skipped)(?: current)?\\])",
        QRegularExpression::MultilineOption);
    if (planText) planText->replace(taskID, "\\1");
    return planText;
}

QString recentConversationText(const QString& transcript)
{
    const QString whole = transcript.trimmed();
    if (whole.isEmpty()) return {};
    const QString end = lastCharacters(whole, excerptCharacters).trimmed();
    return "Recent conversation memory:\n" + (end.size() == whole.size() ? whole : "...\n" + end);
}

}

std::optional<GeminiLiveSessionSummary> localSessionMemorySummary(
    const QString& transcript, const std::optional<QString>& planText)
{
    const auto items =
        GeminiLiveSessionSummaryFallbackTodoItem::parseItems(withoutTaskIDs(planText));
    if (transcript.isEmpty() && items.empty()) return std::nullopt;

    const auto itemsThatAre = [&items](const char* status, const QString& format = "%@") {
        QStringList texts;
        for (const auto& item : items)
            if (item.statusText.contains(QLatin1String(status), Qt::CaseInsensitive))
                texts << fillFormat(format, {item.itemText});
        return texts;
    };
    QStringList nextSteps = itemsThatAre("active", localized("Continue: %@"));
    if (nextSteps.isEmpty()) nextSteps = itemsThatAre("pending", localized("Next: %@"));
    if (nextSteps.isEmpty() && !transcript.isEmpty())
        nextSteps << localized("Continue from the last point in the conversation.");

    GeminiLiveSessionSummary summary;
    summary.titleText = GeminiLiveSessionSummary::memoryTitle();
    summary.summaryText = recentConversationText(transcript);
    summary.completedItems = itemsThatAre("done").mid(0, 4);
    summary.blockers = itemsThatAre("blocked").mid(0, 3);
    summary.nextSteps = nextSteps.mid(0, 4);
    return summary.normalized();
}
