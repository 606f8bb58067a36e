#pragma once

#include "base/JsonRecord.h"

// What the live models may call, as a list of tools with JSON schemas for their arguments. The
// behavior says whether a model waits while a tool works; null where it isn't to be told.
Json functionDeclarations(const char* behavior = nullptr);
