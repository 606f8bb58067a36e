#pragma once

#include "memory/GeminiLiveSessionSummary.h"

// The summary that is made on this computer when the service gives none: from the transcript and
// the last plan. None without either.
std::optional<GeminiLiveSessionSummary> localSessionMemorySummary(
    const QString& transcript, const std::optional<QString>& planText);
