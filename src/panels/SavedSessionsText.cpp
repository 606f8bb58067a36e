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

// As it stands between the quotes. Most lines need no escapes, and there may be half a million.
static QByteArray escaped(const QString& text)
{
    QByteArray utf8 = text.toUtf8();
    const auto isPlain = [](char c) { return uchar(c) >= ' ' && c != '"' && c != '\\'; };
    if (std::ranges::all_of(utf8, isPlain)) return utf8;
    const QByteArray quoted = jsonText(toJson(text));
    return quoted.mid(1, quoted.size() - 2);
}

// Its entries, and the same as one text
static void appendTranscript(
    QByteArray& json, const std::vector<GeminiLiveTranscriptEntry>& entries)
{
    const QByteArray user = escaped(displayName(GeminiLiveTranscriptSpeaker::User));
    const QByteArray model = escaped(displayName(GeminiLiveTranscriptSpeaker::Gemini));
    QByteArray whole;
    json += ",\"transcriptEntries\":[";
    for (const auto& entry : entries) {
        if (!whole.isEmpty()) {
            json += ',';
            whole += "\\n";
        }
        const QByteArray& speaker =
            entry.speaker == GeminiLiveTranscriptSpeaker::User ? user : model;
        const QByteArray text = escaped(entry.text);
        json.append("{\"id\":").append(QByteArray::number(entry.id));
        json.append(",\"speaker\":\"").append(speaker);
        json.append("\",\"text\":\"").append(text).append("\"}");
        whole.append(speaker).append(": ").append(text);
    }
    json.append("],\"transcriptText\":\"").append(whole).append('"');
}

static void appendSession(QByteArray& json, const GeminiLiveSessionHistoryEntry& entry)
{
    const auto summary = entry.summary ? std::optional(entry.summary->forReading()) : std::nullopt;
    json += jsonText({{"id", toJson(entry.id)},
        {"titleText", toJson(summary ? summary->titleText : localized("Working session"))},
        {"metadataText",
            toJson(dateText(entry.startedAt) + " - " + durationText(entry.durationSeconds))},
        {"summary", summary ? summaryObject(*summary) : Json()},
        {"sortKey", secondsSince1970(entry.startedAt)}});
    json.chop(1); // the brace
    appendTranscript(json, entry.transcriptEntries);
    json += '}';
}

SavedSessionsText::SavedSessionsText(const SessionHistoryEntries& entries, bool canClear,
    const SavedSessionsText& earlier, bool isLoading)
{
    const QString status = entries.empty()
        ? localized(isLoading ? "Still loading" : "No saved sessions yet")
        : localizedFormat("%d saved %@ on this computer",
              {QString::number(entries.size()),
                  localized(entries.size() == 1 ? "session" : "sessions")});
    m_json = jsonText({{"statusText", toJson(status)}, {"canClear", canClear}});
    m_json.chop(1); // the brace
    m_json += ",\"entries\":[";
    // Ample, for growing copies all of it. Room that isn't used takes no memory.
    m_json.reserve(earlier.m_json.size() + 10'000 * qsizetype(entries.size()));
    for (const auto& entry : entries) {
        if (!m_places.empty()) m_json += ',';
        const qsizetype start = m_json.size();
        if (const auto known = earlier.m_places.find(entry); known != earlier.m_places.end())
            m_json.append(earlier.m_json.constData() + known->second.start, known->second.length);
        else
            appendSession(m_json, *entry);
        m_places[entry] = {start, m_json.size() - start};
    }
    m_json += "]}";
}
