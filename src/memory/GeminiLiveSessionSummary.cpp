#include "GeminiLiveSessionSummary.h"

#include "base/Localized.h"
#include "base/Text.h"
#include "memory/GeminiLiveWorkflowMemoryStore.h"

namespace {

QStringList normalizedItems(const QStringList& items)
{
    std::set<QString> seen;
    QStringList result;
    for (const QString& item : items) {
        if (result.size() == 6) break;
        const auto text = normalizedSingleLineText(item, 220);
        if (text && seen.insert(text->toLower()).second) result += *text;
    }
    return result;
}

std::optional<GeminiLiveWorkflowMemoryUpdate> normalizedUpdate(
    const GeminiLiveWorkflowMemoryUpdate& update)
{
    // The summary doesn't say which workflow the session ran.
    const GeminiLiveWorkflowMemoryUpdate result = {
        GeminiLiveWorkflowMemoryStore::normalizedMilestoneIDs(
            update.completedMilestoneIDs, std::nullopt),
        normalizedSingleLineText(update.nextStepText, 220)};
    if (result.completedMilestoneIDs.isEmpty() && !result.nextStepText) return std::nullopt;
    return result;
}

}

std::optional<GeminiLiveSessionSummary> GeminiLiveSessionSummary::normalized() const
{
    GeminiLiveSessionSummary result;
    if (const auto title = normalizedSingleLineText(titleText, 80)) result.titleText = *title;
    result.summaryText = normalizedSingleLineText(summaryText, 1500).value_or(QString());
    result.completedItems = normalizedItems(completedItems);
    result.decisions = normalizedItems(decisions);
    result.blockers = normalizedItems(blockers);
    result.nextSteps = normalizedItems(nextSteps);
    if (memoryUpdate) result.memoryUpdate = normalizedUpdate(*memoryUpdate);
    result.profileFacts = QuillfernUserProfileSnapshot::limitedFacts(
        QuillfernUserProfileSnapshot::sanitizedFacts(profileFacts));
    if (!result.hasContent()) return std::nullopt;
    return result;
}

bool GeminiLiveSessionSummary::hasContent() const
{
    return !summaryText.isEmpty() || !completedItems.isEmpty() || !decisions.isEmpty()
        || !blockers.isEmpty() || !nextSteps.isEmpty();
}

QString GeminiLiveSessionSummary::displayText() const
{
    QStringList lines{titleText};
    if (!summaryText.isEmpty()) lines << "" << summaryText;
    for (const auto& [heading, items] :
        {std::pair(localizable("Done"), &completedItems), {localizable("Decisions"), &decisions},
            {localizable("Blockers"), &blockers}, {localizable("Next"), &nextSteps}}) {
        if (items->isEmpty()) continue;
        lines << "" << localized(heading);
        for (const QString& item : *items) lines += "- " + item;
    }
    return lines.join('\n').trimmed();
}

QString GeminiLiveSessionSummary::memoryText(const QDate& day) const
{
    const auto textWith = [&](qsizetype itemCount) {
        QStringList parts{"As of " + day.toString(Qt::ISODate)};
        for (const auto& [heading, items] : {std::pair("Next: ", &nextSteps),
                 {"Blocked by: ", &blockers}, {"Decided: ", &decisions}})
            if (!items->isEmpty()) parts += heading + items->mid(0, itemCount).join("; ");
        if (parts.size() == 1 && summaryText.isEmpty())
            parts += "Done: " + completedItems.mid(0, itemCount).join("; ");
        return parts.join(" — ");
    };
    // The last decisions would fall off the end of what is kept.
    qsizetype itemCount = 6;
    while (itemCount > 1 && textWith(itemCount).size() > 1900) --itemCount;
    return textWith(itemCount) + (summaryText.isEmpty() ? "" : " — " + summaryText);
}

QString GeminiLiveSessionSummary::memoryTitle() { return localized("Session memory saved"); }

GeminiLiveSessionSummary GeminiLiveSessionSummary::forReading() const
{
    GeminiLiveSessionSummary shown = *this;
    if (isWritten()) return shown;
    shown.titleText = localized("Everything is saved");
    shown.summaryText = localized("The conversation and your plan are kept in the project. You can "
                                  "go on where you stopped.");
    return shown;
}
