#pragma once

#include "base/JsonRecord.h"

// A live model sometimes speaks a tool call instead of making it. These tests recognise that.

bool looksLikeLeakedToolCallText(const QString& text);

// The JSON that the whole text consists of, in a code fence or bare; null when it is none.
Json parseLeakedDirectiveJSON(const QString& text);
// Whether a value has the shape of what the program's tools take.
bool isLeakedDirectivePayload(const Json& value);
