#pragma once

#include "base/JsonRecord.h"

// A text in an object; empty when it is absent or anything else.
inline QString textOf(const Json& object, const char* key)
{
    if (!object.is_object()) return {};
    const auto found = object.find(key);
    return found != object.end() && found->is_string() ? fromJson<QString>(*found) : QString();
}
