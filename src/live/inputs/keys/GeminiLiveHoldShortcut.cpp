#include "GeminiLiveHoldShortcut.h"

#include <QRegularExpression>

GeminiLiveHoldShortcut GeminiLiveHoldShortcut::defaultShortcut(const QStringList& keyboardOptions)
{
    using enum GeminiLiveShortcutModifier;
    static const QRegularExpression switchesLayout("^grp:[lr]?alt_[lr]?shift_toggle");
    if (keyboardOptions.filter(switchesLayout).isEmpty()) return {{Option, Shift}};
    return {{Control, Command}};
}

bool GeminiLiveHoldShortcut::matches(const HeldModifiers& held) const
{
    return isUsable() && held == HeldModifiers(modifiers.begin(), modifiers.end());
}

QStringList GeminiLiveHoldShortcut::modifierRawValues() const
{
    QStringList values;
    for (const auto modifier : modifiers) values << nameOf(modifier);
    return values;
}

// As they are written on the keys
static const char* nameOnKey(GeminiLiveShortcutModifier modifier)
{
    switch (modifier) {
    case GeminiLiveShortcutModifier::Control:
        return "Control";
    case GeminiLiveShortcutModifier::Option:
        return "Alt";
    case GeminiLiveShortcutModifier::Shift:
        return "Shift";
    case GeminiLiveShortcutModifier::Command:
        break;
    }
    return "Super";
}

QString GeminiLiveHoldShortcut::displayText() const
{
    QStringList names;
    for (const auto modifier : modifiers) names << nameOnKey(modifier);
    return names.join(" + ");
}
