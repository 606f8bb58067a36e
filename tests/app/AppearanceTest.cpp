#include "app/QuillfernAppearanceSettings.h"

#include "app/UserDefaultsKeyCatalog.h"

#include <gtest/gtest.h>

namespace {

using Mode = QuillfernAppearanceMode;
const QString key = UserDefaultsKeyCatalog::quillfernAppearanceMode;

TEST(Appearance, ReadsAndRenewsStoredNames)
{
    const struct {
        const char* stored;
        Mode mode;
        const char* storedAfterwards;
    } cases[] = {
        {"vitesseDarkSoft", Mode::VitesseDarkSoft, "vitesseDarkSoft"},
        {"gruvboxDark", Mode::VitesseDarkSoft, "vitesseDarkSoft"},
        {"gruvboxLight", Mode::VitesseLightSoft, "vitesseLightSoft"},
        {"GruvboxDark", Mode::VitesseLightSoft, "vitesseLightSoft"},
        {"", Mode::VitesseLightSoft, "vitesseLightSoft"},
    };
    for (const auto& [stored, mode, storedAfterwards] : cases) {
        Settings settings;
        settings.set(key, stored);
        EXPECT_EQ(QuillfernAppearanceSettings(settings).mode(), mode) << stored;
        EXPECT_EQ(settings.text(key), storedAfterwards);
    }
    Settings untouched;
    EXPECT_EQ(QuillfernAppearanceSettings(untouched).mode(), Mode::VitesseLightSoft);
    EXPECT_FALSE(untouched.contains(key));
}

TEST(Appearance, ObserversOfAChangeAlreadySeeTheNewColours)
{
    Settings settings;
    QuillfernAppearanceSettings appearance(settings);
    const QuillfernPalette palette(settings);
    EXPECT_EQ(palette.primaryText(), QColor("#393A34"));

    std::vector<QString> backgrounds;
    const auto observation = appearance.mode.observeChanges(
        [&](Mode) { backgrounds.push_back(palette.background().name()); });
    appearance.setMode(Mode::VitesseDarkSoft);
    appearance.setMode(Mode::VitesseDarkSoft);
    appearance.setMode(Mode::VitesseLightSoft);
    EXPECT_EQ(backgrounds, (std::vector<QString>{"#222222", "#f1f0e9"}));

    appearance.setMode(Mode::VitesseDarkSoft);
    EXPECT_NEAR(palette.primaryText().alphaF(), 0.93, 0.001);
}

}
