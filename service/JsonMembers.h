#pragma once

#include "live/values/LenientValues.h"

// A text in an object; empty when it is absent or anything else.
inline QString textOf(const Json& object, const char* key)
{
    return textValue(object, {key}).value_or(QString());
}
