#include "QuillfernAppearanceSettings.h"

#include "UserDefaultsKeyCatalog.h"

using Mode = QuillfernAppearanceMode;

static const QString& key = UserDefaultsKeyCatalog::quillfernAppearanceMode;

std::optional<Mode> storedAppearanceMode(const QString& storedValue)
{
    if (storedValue == "gruvboxLight") return Mode::VitesseLightSoft;
    if (storedValue == "gruvboxDark") return Mode::VitesseDarkSoft;
    return valueNamed<Mode>(storedValue);
}

QColor panelPaperColor(Mode mode) { return mode == Mode::VitesseDarkSoft ? "#222222" : "#F1F0E9"; }

QColor panelBorderColor(Mode mode)
{
    return mode == Mode::VitesseDarkSoft ? QColor::fromRgbF(1, 1, 1, 0.16F)
                                         : QColor::fromRgbF(0, 0, 0, 0.1F);
}

QuillfernAppearanceSettings::QuillfernAppearanceSettings(Settings& settings)
    : mode(storedAppearanceMode(settings.text(key)).value_or(Mode::VitesseLightSoft))
    , m_settings(settings)
{
    if (settings.contains(key) && settings.text(key) != nameOf(mode())) settings.set(key, mode());
}

void QuillfernAppearanceSettings::setMode(Mode next)
{
    if (next == mode()) return;
    m_settings.set(key, next); // first: whoever observes the mode may read the palette
    mode.set(next);
}

Mode QuillfernPalette::mode() const
{
    return storedAppearanceMode(m_settings.text(key)).value_or(Mode::VitesseLightSoft);
}

QColor QuillfernPalette::primaryText() const
{
    QColor text = color("#DBD7CA", "#393A34");
    if (isDark()) text.setAlphaF(0.93F);
    return text;
}

QColor QuillfernPalette::border() const
{
    return panelBorderColor(isDark() ? Mode::VitesseDarkSoft : Mode::VitesseLightSoft);
}
