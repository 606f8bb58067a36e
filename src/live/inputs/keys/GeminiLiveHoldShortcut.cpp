#include "GeminiLiveHoldShortcut.h"

GeminiLiveHoldShortcut GeminiLiveHoldShortcut::defaultShortcut()
{
    return {{GeminiLiveShortcutModifier::Option, GeminiLiveShortcutModifier::Shift}};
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

QString GeminiLiveHoldShortcut::displayText() const
{
    QStringList names = modifierRawValues();
    for (QString& name : names) name[0] = name[0].toUpper();
    return names.join(" + ");
}
