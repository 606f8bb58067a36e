#pragma once

// Readers for JSON from senders that are loose about types, such as the live models. They never
// fail: a value that can't be read is absent. The object to read from may be any JSON value; one
// that is no object has no keys. Returned pointers and references live as long as that value.

#include "base/JsonRecord.h"

using JsonKeys = std::initializer_list<const char*>;

// The value of the first key that is present, null values included.
const Json* firstPresent(const Json& object, JsonKeys keys);
// The value of the first key that holds an object.
const Json* objectValue(const Json& object, JsonKeys keys);
// The value of the first key that holds a text, even an empty one.
std::optional<QString> textValue(const Json& object, JsonKeys keys);
// The entries of a list of objects. One entry of another kind makes the whole list empty.
const Json& objectList(const Json& object, const char* key);

// The trimmed text under the first key that is present.
std::optional<QString> nonEmptyText(const Json& object, JsonKeys keys);
// Seconds under the first key that is present, as a number or as a text such as "1.5s".
std::optional<double> durationSeconds(const Json& object, JsonKeys keys);

// The text under the first key as normalizedSingleLineText() gives it; keys without one are passed
// over.
std::optional<QString> singleLineText(const Json& object, JsonKeys keys, qsizetype maximumLength);
std::optional<QString> singleLineText(const Json& object, const char* key, qsizetype maximumLength);

// Which texts count as a flag, in any case: "true" and "false", or also "yes", "no", "1" and "0".
enum class FlagWords { TrueFalse, Everyday };
// A number is true unless it is zero.
std::optional<bool> lenientBoolean(const Json& value, FlagWords words = FlagWords::TrueFalse);
std::optional<bool> lenientBoolean(
    const Json& object, const char* key, FlagWords words = FlagWords::TrueFalse);

// Whether a text may have white space around its number.
enum class OuterSpace { Ignored, Refused };
// A fraction is cut off. A boolean is no number.
std::optional<qint64> lenientInteger(const Json& value, OuterSpace space = OuterSpace::Ignored);
std::optional<qint64> lenientInteger(
    const Json& object, const char* key, OuterSpace space = OuterSpace::Ignored);
