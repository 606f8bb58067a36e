#pragma once

#include "base/JsonRecord.h"

#include <QStringList>

// In the order in which a chord names them. Option is Alt, Command is Super; AltGr is none of them.
enum class GeminiLiveShortcutModifier { Control, Option, Shift, Command };

template <>
inline constexpr auto namesOf<GeminiLiveShortcutModifier> =
    std::to_array<Name<GeminiLiveShortcutModifier>>(
        {{GeminiLiveShortcutModifier::Control, "control"},
            {GeminiLiveShortcutModifier::Option, "option"},
            {GeminiLiveShortcutModifier::Shift, "shift"},
            {GeminiLiveShortcutModifier::Command, "command"}});

using HeldModifiers = std::set<GeminiLiveShortcutModifier>;

// The modifier keys that are held together while the user speaks.
struct GeminiLiveHoldShortcut {
    std::vector<GeminiLiveShortcutModifier> modifiers;

    // `keyboardOptions` are those of XKB: a chord that switches the layout can't serve.
    static GeminiLiveHoldShortcut defaultShortcut(const QStringList& keyboardOptions = {});

    bool isUsable() const { return modifiers.size() >= 2; }
    // Exactly these: one key more breaks the chord.
    bool matches(const HeldModifiers& held) const;
    QString displayText() const;
    QStringList modifierRawValues() const;

    bool operator==(const GeminiLiveHoldShortcut&) const = default;
    static void fields(auto& self, auto&& field) { field("modifiers", self.modifiers); }
};
