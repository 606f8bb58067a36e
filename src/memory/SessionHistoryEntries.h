#pragma once

#include "GeminiLiveSessionHistoryEntry.h"

// There may be ten thousand, each with all that was said: a list with one entry more shares the
// others.
using SessionHistoryEntries = std::vector<std::shared_ptr<const GeminiLiveSessionHistoryEntry>>;

// The entries without those that have no content, newest first. What `known` holds already is
// shared with it. Takes its time with a long list; for any thread.
SessionHistoryEntries normalizedSessionHistory(
    std::vector<GeminiLiveSessionHistoryEntry> entries, const SessionHistoryEntries& known);
