#include "SavedSessionsText.h"

#include "DisplayTexts.h"
#include "base/JsonText.h"
#include "base/Localized.h"

static Json summaryObject(const GeminiLiveSessionSummary& summary)
{
    QStringList memoryItems;
    if (const auto& update = summary.memoryUpdate)
        memoryItems = GeminiLiveWorkflowMemoryEntry::historyDisplayLines(
            update->completedMilestoneIDs, update->nextStepText);
    return {{"titleText", toJson(summary.titleText)}, {"summaryText", toJson(summary.summaryText)},
        {"completedItems", toJson(summary.completedItems)},
        {"decisions", toJson(summary.decisions)}, {"blockers", toJson(summary.blockers)},
        {"nextSteps", toJson(summary.nextSteps)}, {"memoryItems", toJson(memoryItems)},
        {"copyableText", toJson(summary.displayText())}};
}

static Json sessionObject(const GeminiLiveSessionHistoryEntry& entry)
{
    Json transcript = Json::array();
    for (const auto& line : entry.transcriptEntries)
        transcript.push_back({{"id", line.id}, {"speaker", toJson(displayName(line.speaker))},
            {"text", toJson(line.text)}});
    const auto& summary = entry.summary;
    return {{"id", toJson(entry.id)},
        {"titleText", toJson(summary ? summary->titleText : localized("Working session"))},
        {"metadataText",
            toJson(dateText(entry.startedAt) + " - " + durationText(entry.durationSeconds))},
        {"summary", summary ? summaryObject(*summary) : Json()}, {"transcriptEntries", transcript},
        {"transcriptText", toJson(entry.sessionTranscriptText())},
        {"sortKey", secondsSince1970(entry.startedAt)}};
}

SavedSessionsText::SavedSessionsText(
    const SessionHistoryEntries& entries, bool canClear, const SavedSessionsText& earlier)
{
    const QString status = entries.empty()
        ? localized("No saved sessions yet")
        : localizedFormat("%d saved %@ on this computer",
              {QString::number(entries.size()),
                  localized(entries.size() == 1 ? "session" : "sessions")});
    m_json = jsonText({{"statusText", toJson(status)}, {"canClear", canClear}});
    m_json.chop(1); // the brace
    m_json += ",\"entries\":[";
    m_json.reserve(m_json.size() + earlier.m_json.size());
    for (const auto& entry : entries) {
        if (!m_places.empty()) m_json += ',';
        const qsizetype start = m_json.size();
        if (const auto known = earlier.m_places.find(entry); known != earlier.m_places.end())
            m_json.append(earlier.m_json.constData() + known->second.start, known->second.length);
        else
            m_json += jsonText(sessionObject(*entry));
        m_places[entry] = {start, m_json.size() - start};
    }
    m_json += "]}";
}
