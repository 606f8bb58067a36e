#pragma once

#include "base/Published.h"
#include "base/Settings.h"

#include <QColor>

enum class QuillfernAppearanceMode { VitesseLightSoft, VitesseDarkSoft };

template <>
inline constexpr auto namesOf<QuillfernAppearanceMode> =
    std::to_array<Name<QuillfernAppearanceMode>>(
        {{QuillfernAppearanceMode::VitesseLightSoft, "vitesseLightSoft"},
            {QuillfernAppearanceMode::VitesseDarkSoft, "vitesseDarkSoft"}});

// Reads the names that earlier versions stored, too.
std::optional<QuillfernAppearanceMode> storedAppearanceMode(const QString& storedValue);

// What the pages' panels are made of, and its border, for what is drawn without a page.
QColor panelPaperColor(QuillfernAppearanceMode mode);
QColor panelBorderColor(QuillfernAppearanceMode mode);

// The light or dark look that the user has chosen.
class QuillfernAppearanceSettings {
public:
    explicit QuillfernAppearanceSettings(Settings& settings);

    PublishedBy<QuillfernAppearanceSettings, QuillfernAppearanceMode> mode;
    void setMode(QuillfernAppearanceMode next);

private:
    Settings& m_settings;
};

// The colours of what is drawn without a web page, as the chosen look has them at the moment.
class QuillfernPalette {
public:
    explicit QuillfernPalette(const Settings& settings) : m_settings(settings) { }

    QColor background() const { return panelPaperColor(mode()); }
    QColor primaryText() const;
    QColor surface() const { return color("#303030", "#E0DED4"); }
    QColor secondaryText() const { return color("#BFBAAA", "#4E4F47"); }
    QColor mutedText() const { return color("#959DA5", "#6A737D"); }
    QColor mint() const { return color("#7BBDA0", "#1C6B48"); }
    QColor green() const { return color("#4D9375", "#1E754F"); }
    QColor blue() const { return color("#6394BF", "#296AA3"); }
    QColor border() const;
    bool isDark() const { return mode() == QuillfernAppearanceMode::VitesseDarkSoft; }

private:
    QuillfernAppearanceMode mode() const;
    QColor color(const char* dark, const char* light) const { return isDark() ? dark : light; }

    const Settings& m_settings;
};
