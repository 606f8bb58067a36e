#pragma once

#include "base/JsonRecord.h"

struct GeminiLiveUsageTokenCounts {
    qint64 text = 0;
    qint64 audio = 0;
    qint64 image = 0;
    qint64 video = 0;
    qint64 document = 0;
    qint64 other = 0;

    bool operator==(const GeminiLiveUsageTokenCounts&) const = default;
};

// The tokens that one server message reports. There are no running totals.
struct GeminiLiveUsageSnapshot {
    qint64 promptTokenCount = 0;
    qint64 cachedContentTokenCount = 0;
    qint64 candidatesTokenCount = 0;
    qint64 toolUsePromptTokenCount = 0;
    qint64 thoughtsTokenCount = 0;
    qint64 totalTokenCount = 0;
    GeminiLiveUsageTokenCounts promptTokens;
    GeminiLiveUsageTokenCounts cachedContentTokens;
    GeminiLiveUsageTokenCounts candidatesTokens;
    GeminiLiveUsageTokenCounts toolUsePromptTokens;
    qint64 webSearchQueryCount = 0;
    qint64 imageSearchQueryCount = 0;
    bool isFinalSnapshot = false; // the message also ended the model's turn

    // Counts that aren't positive are left out.
    Json analyticsProperties(const QString& sessionID, qint64 snapshotSequence) const;

    bool operator==(const GeminiLiveUsageSnapshot&) const = default;
};
