#include "base/Slugs.h"

#include <gtest/gtest.h>

namespace {

TEST(Slugs, HaveOneForm)
{
    for (const QString& slug : {QString(80, 'a'), QString("a-1"), QString("-")})
        EXPECT_TRUE(isSlug(slug)) << qPrintable(slug);
    for (const QString& text :
        {QString(81, 'a'), QString(), QString("A"), QString("é"), QString("a_b"), QString("a\n")})
        EXPECT_FALSE(isSlug(text)) << qPrintable(text);
}

TEST(ReadableIdentifier, KeepsTheLettersOfEveryScript)
{
    EXPECT_EQ(readableIdentifier("_Über -- हिन्दी!", 64), "über-हिन्दी");
    EXPECT_EQ(readableIdentifier("ab c", 3), "ab-");
    EXPECT_EQ(readableIdentifier("../_", 64), std::nullopt);
    EXPECT_EQ(readableIdentifier(QString(100000, 'a'), 64), QString(64, 'a'));
}

TEST(ProgramLinks, AreKnownBySchemeAndHost)
{
    for (const char* link : {"quillfern://projects", "QUILLFERN-DEV://Projects/a?b#c"})
        EXPECT_TRUE(isProgramLink(QUrl(link), "projects")) << link;
    for (const char* link : {"https://projects/a", "quillfern:projects/a", "quillfern://other/a",
             "quillfern://projects:99999/a", "projects", ""})
        EXPECT_FALSE(isProgramLink(QUrl(link), "projects")) << link;
    EXPECT_EQ(pathOfProgramLink(QUrl("quillfern://projects//a%2Fb//")), "a/b");
}

}
