#include "GeminiLiveTranscriptEntry.h"

#include "base/Localized.h"

#include <QStringList>

QString displayName(GeminiLiveTranscriptSpeaker speaker)
{
    return localized(speaker == GeminiLiveTranscriptSpeaker::User ? "You" : "Quillfern");
}

QString transcriptText(const std::vector<GeminiLiveTranscriptEntry>& entries)
{
    QStringList lines;
    for (const auto& entry : entries) lines += displayName(entry.speaker) + ": " + entry.text;
    return lines.join('\n');
}
