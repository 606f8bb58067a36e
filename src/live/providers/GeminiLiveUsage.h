#pragma once

#include "live/values/GeminiLiveUsageSnapshot.h"

// The tokens and searches that a server message reports. None when it speaks of no usage.
std::optional<GeminiLiveUsageSnapshot> usageSnapshot(const Json& message);

// Flags of a server message count only as real booleans.
bool isTrue(const Json& object, const char* key);
// Whether the server message's content ends the model's turn.
bool endsModelTurn(const Json& serverContent);
