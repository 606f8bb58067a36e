#include "app/WebUILocale.h"

#include <gtest/gtest.h>

TEST(WebUILocale, IsChineseWhereTraditionalSignsAreRead)
{
    const std::pair<QStringList, QString> cases[] = {
        {{"zh-Hant-TW", "en"}, "zh-Hant-TW"},
        {{"zh-TW"}, "zh-Hant-TW"},
        {{"zh-HK"}, "zh-Hant-TW"},
        {{"zh-MO"}, "zh-Hant-TW"},
        {{"zh-CN"}, "en"},
        {{"zh-Hans-CN"}, "en"},
        {{"de-DE", "zh-TW"}, "en"},
        {{}, "en"},
    };
    for (const auto& [languages, locale] : cases)
        EXPECT_EQ(preferredWebUILocale(languages), locale) << languages.join(' ').toStdString();
}
