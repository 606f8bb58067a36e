#pragma once

#include "base/JsonRecord.h"

enum class GeminiLiveTranscriptSpeaker { User, Gemini };

template <>
inline constexpr auto namesOf<GeminiLiveTranscriptSpeaker> =
    std::to_array<Name<GeminiLiveTranscriptSpeaker>>({{GeminiLiveTranscriptSpeaker::User, "user"},
        {GeminiLiveTranscriptSpeaker::Gemini, "gemini"}});

QString displayName(GeminiLiveTranscriptSpeaker speaker);

// What one speaker said without a longer break.
struct GeminiLiveTranscriptEntry {
    qint64 id = 0;
    GeminiLiveTranscriptSpeaker speaker = GeminiLiveTranscriptSpeaker::User;
    QString text;

    static void fields(auto& self, auto&& field)
    {
        field("id", self.id);
        field("speaker", self.speaker);
        field("text", self.text);
    }
    bool operator==(const GeminiLiveTranscriptEntry&) const = default;
};

// A line for each entry: who spoke, and what.
QString transcriptText(const std::vector<GeminiLiveTranscriptEntry>& entries);
