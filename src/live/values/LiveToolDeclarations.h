#pragma once

#include "base/JsonRecord.h"

// What the live models may call, as a list of tools with JSON schemas for their arguments. Without
// blocking, a model talks on while a tool works.
Json functionDeclarations(bool nonBlocking);
