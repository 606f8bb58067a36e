#include "GeminiLiveTranscriptEntry.h"

#include "base/Localized.h"

#include <QStringList>

QString displayName(GeminiLiveTranscriptSpeaker speaker)
{
    return localized(speaker == GeminiLiveTranscriptSpeaker::User ? "You" : "Quillfern");
}

QString transcriptText(const std::vector<GeminiLiveTranscriptEntry>& entries)
{
    const QString user = displayName(GeminiLiveTranscriptSpeaker::User) + ": ";
    const QString model = displayName(GeminiLiveTranscriptSpeaker::Gemini) + ": ";
    QStringList lines;
    for (const auto& entry : entries)
        lines += (entry.speaker == GeminiLiveTranscriptSpeaker::User ? user : model) + entry.text;
    return lines.join('\n');
}
