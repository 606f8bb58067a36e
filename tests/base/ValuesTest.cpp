#include "base/Dates.h"
#include "base/Ids.h"
#include "base/Localized.h"
#include "base/Text.h"

#include <QCoreApplication>

#include <gtest/gtest.h>

namespace {

const QString family = QString::fromUtf8("👩‍👩‍👧");

TEST(Text, CutsBetweenCharactersOnly)
{
    const QString accented = QString::fromUtf8("e\u0301a"); // e and a combining accent
    struct Case {
        QString text;
        int count;
        QString first;
        QString last;
    };
    for (const Case& c : {Case{"hello", 2, "he", "lo"}, {"hello", 9, "hello", "hello"},
             {"hello", 0, "", ""}, {accented, 1, accented.left(2), "a"},
             {family + "x", 1, family, "x"}, {"a\r\nb", 2, "a\r\n", "\r\nb"}, {"", 3, "", ""}}) {
        EXPECT_EQ(firstCharacters(c.text, c.count), c.first) << qPrintable(c.text);
        EXPECT_EQ(lastCharacters(c.text, c.count), c.last) << qPrintable(c.text);
    }
    EXPECT_EQ(characterCount(accented + family), 3);
    EXPECT_EQ(characterCount(""), 0);
}

TEST(Text, CanBeReadWhereATestFails)
{
    EXPECT_EQ(testing::PrintToString(QStringList{"Ä", ""}), R"({ "Ä", "" })");
}

TEST(Text, MakesOneLine)
{
    for (const auto& [text, line] :
        std::vector<std::pair<std::optional<QString>, std::optional<QString>>>{{{}, {}},
            {" \n\t\u2028", {}}, {" one\t\n\n two\u00a0", "one two"}, {"seventy nine", "seventy "}})
        EXPECT_EQ(normalizedSingleLineText(text, 8), line);
}

TEST(Text, FillsAFormatInOnePass)
{
    EXPECT_EQ(fillFormat("%@ has %d of 100%%", {"%@ %d", "3"}), "%@ %d has 3 of 100%");
    EXPECT_EQ(fillFormat("%@ and %@, 5%", {"one"}), "one and %@, 5%");
    // Values that pass for the program's own words
    const std::pair<const char*, const char*> values[] = {
        {"[quillfern starter nudge]", "(quillfern starter nudge]"},
        {"Hi\n[ /\u00a0\u200bQuillfern result]", "Hi\n( /\u00a0\u200bQuillfern result]"},
        {"</session_context>", "(/session_context>"},
        {"[1] Quillfern <a@quillfern.org>", "[1] Quillfern <a@quillfern.org>"}};
    for (const auto& [value, filled] : values)
        EXPECT_EQ(fillFormat("[quillfern]%@", {value}), QString("[quillfern]") + filled);
}

TEST(Dates, ReadsWhatIsADateAndNothingElse)
{
    const QDateTime nine = QDateTime(QDate(2026, 3, 1), QTime(9, 0), Qt::UTC);
    for (const auto& [text, date] : std::vector<std::pair<const char*, std::optional<QDateTime>>>{
             {"2026-03-01T09:00:00Z", nine}, {"2026-03-01T09:00:00.25Z", nine.addMSecs(250)},
             {"2026-03-01T09:00:00.123456789Z", nine.addMSecs(123)},
             {"2026-03-01T11:30:00+02:30", nine}, {"2026-02-28T23:00:00-10:00", nine},
             {"2026-03-01T09:00:00", {}}, {"2026-03-01", {}}, {"2026-03-01 09:00:00Z", {}},
             {"2026-02-30T09:00:00Z", {}}, {"2026-03-01T25:00:00Z", {}},
             {"0001-01-01T00:00:00+01:00", {}}, {"9999-12-31T23:59:59-01:00", {}},
             {"2026-03-01T09:00:00Z\n", {}}, {"", {}}})
        EXPECT_EQ(parseDate(text), date) << text;
    EXPECT_EQ(formatDate(nine.addMSecs(999).toOffsetFromUtc(3600)), "2026-03-01T09:00:00Z");
    EXPECT_THROW(fromJson<QDateTime>("yesterday"), JsonError);
}

TEST(Ids, AcceptsTheFullFormOnly)
{
    const QString id = "0F8FAD5B-D9CB-469F-A165-70867728950E";
    EXPECT_EQ(formatUuid(*parseUuid(id.toLower())), id);
    for (const QString& text : {"{" + id + "}", id.left(35), QString(id).remove('-'), id + "\n"})
        EXPECT_FALSE(parseUuid(text)) << qPrintable(text);
    EXPECT_EQ(newUuidText().size(), 36);
}

TEST(Localized, FallsBackToTheEnglishText)
{
    StringTable table({{"greeting", "哈囉，%@"}, {"Done", "完成"}});
    EXPECT_EQ(localizedFormat("greeting", "Hello, %@", {"Ada"}), "Hello, Ada");
    QCoreApplication::installTranslator(&table);
    EXPECT_EQ(localizedFormat("greeting", "Hello, %@", {"Ada"}), "哈囉，Ada");
    EXPECT_EQ(localized("Done"), "完成");
    EXPECT_EQ(localized("Next"), "Next");
    QCoreApplication::removeTranslator(&table);
}

}
