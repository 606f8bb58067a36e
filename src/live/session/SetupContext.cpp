#include "SetupContext.h"

#include "base/Dates.h"

namespace {

const QString blankLine = "\n\n";

constexpr char demoModeInstructionText[] =
    "Session mode: sorvella-demo.\n\n"
    "Treat this Live session as Sorvella's polished demo mode. Keep guidance concise, "
    "confident, and demo-safe. Prioritize what the user can do next on the visible screen, keep "
    "spoken replies to one short sentence when possible, and use native quillfern todo/action "
    "cards for concrete steps, commands, prompts, or links.\n\n"
    "Do not mention that a demo mode is enabled unless the user asks. Do not expose "
    "implementation details, API keys, or internal diagnostics. If the screen state is unclear, "
    "ask one short clarifying question instead of inventing progress.";

QString orPlaceholder(const QString& text, const char* placeholder)
{
    const QString trimmed = text.trimmed();
    return trimmed.isEmpty() ? QString::fromUtf8(placeholder) : trimmed;
}

}

std::optional<QString> composeSetupContextText(const QString& body,
    const std::optional<QString>& screenVisibilityNote, const std::optional<QString>& openingPrefix)
{
    QStringList parts;
    const QString prefix = openingPrefix.value_or(QString()).trimmed();
    if (!prefix.isEmpty()) parts << prefix;
    if (!body.isEmpty()) parts << body;
    if (screenVisibilityNote) parts << *screenVisibilityNote;
    const QString text = parts.join(blankLine).trimmed();
    return text.isEmpty() ? std::nullopt : std::optional(text);
}

QStringList sessionInstructionParts(bool isDemoModeEnabled, const QString& sessionContextText)
{
    QStringList parts;
    if (isDemoModeEnabled) parts << demoModeInstructionText;
    const QString text = sessionContextText.trimmed();
    if (!text.isEmpty()) parts << text;
    return parts;
}

std::optional<QString> workflowMemoryContextText(
    const std::vector<GeminiLiveWorkflowMemoryEntry>& entries,
    std::optional<GeminiLiveSessionWorkflowID> workflow)
{
    std::vector wanted{GeminiLiveSessionWorkflowID::LocalSetup};
    if (workflow && workflow != wanted[0]) wanted.push_back(*workflow);

    QStringList texts;
    for (const auto id : wanted) {
        const auto entry =
            std::ranges::find(entries, id, &GeminiLiveWorkflowMemoryEntry::workflowID);
        if (entry != entries.end()
            && (entry->nextStepText || !entry->completedMilestones().empty()))
            texts << entry->workflowMemoryPromptText();
    }
    return texts.isEmpty() ? std::nullopt : std::optional(texts.join(blankLine));
}

QString workflowMemoryStatusText(
    const std::optional<QString>& memoryText, std::optional<GeminiLiveSessionWorkflowID> workflow)
{
    if (memoryText) return *memoryText;
    if (!workflow) return "No workflow-specific memory is active.";
    return "No saved progress for " + titleText(*workflow) + " yet.";
}

QString recentTranscriptPromptText(const QString& transcript)
{
    return orPlaceholder(transcript, "No recent conversation transcript.");
}

QString summaryTranscriptPromptText(const QString& transcript)
{
    return orPlaceholder(transcript, "No conversation transcript was captured.");
}

QString sessionDurationText(const std::optional<QDateTime>& startedAt, const QDateTime& now)
{
    if (!startedAt) return "Unknown";
    const qint64 seconds = qint64(wholeSecondsBetween(*startedAt, now));
    if (seconds < 60) return QString::number(seconds) + " seconds";
    return QString::number(seconds / 60) + " min " + QString::number(seconds % 60) + " sec";
}
