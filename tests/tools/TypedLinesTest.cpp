#include "tools/talk/TypedLines.h"

#include "support/RunTask.h"

#include <gtest/gtest.h>

TEST(TypedLines, HandsOverEveryPastedLine)
{
    int pipe[2];
    ASSERT_EQ(::pipe(pipe), 0);
    QStringList lines;
    bool hasEnded = false;
    const TypedLines typed(pipe[0], [&](const std::optional<QString>& line) {
        if (line)
            lines << *line;
        else
            hasEnded = true;
    });
    const auto paste = [&](const QByteArray& text) {
        EXPECT_EQ(write(pipe[1], text.data(), size_t(text.size())), text.size());
    };
    paste("one\ntwo\n\nthr");
    EXPECT_TRUE(waitUntil([&] { return lines.size() == 3; }));
    paste("ee\nlast");
    close(pipe[1]);
    EXPECT_TRUE(waitUntil([&] { return hasEnded; }));
    EXPECT_EQ(lines, QStringList({"one", "two", "", "three", "last"}));
    close(pipe[0]);
}
