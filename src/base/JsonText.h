#pragma once

#include "JsonRecord.h"

// Reads JSON from outside; throws JsonError for anything else. Also for nesting that no honest
// sender needs: copying, writing and walking such a value would overflow the stack.
Json parseJson(const QByteArray& text);

QByteArray jsonText(const Json& json);
