#pragma once

#include "bar/control/AdaptiveBarManager.h"
#include "live/values/LenientValues.h"

// What the bar's pages send with their actions. A value that can't be read is absent.

inline std::optional<qint64> wholeNumber(const Json& payload, const char* key)
{
    return lenientInteger(payload, key, OuterSpace::Refused);
}

// A text counts only if it is exactly "true" or "false".
inline std::optional<bool> exactFlag(const Json& payload, const char* key)
{
    if (const auto text = textValue(payload, {key}); text && *text != "true" && *text != "false")
        return std::nullopt;
    return lenientBoolean(payload, key);
}

template <typename Enumeration>
std::optional<Enumeration> namedValue(const Json& payload, const char* key)
{
    const auto name = textValue(payload, {key});
    return name ? valueNamed<Enumeration>(*name) : std::nullopt;
}

// The microphone's button, which both pages have.
inline void setListeningActive(AdaptiveBarManager& manager, const Json& payload)
{
    manager.companion().setListeningActive(
        exactFlag(payload, "isActive").value_or(false), "adaptive_bar");
}
