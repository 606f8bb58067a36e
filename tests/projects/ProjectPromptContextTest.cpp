#include "projects/ProjectPromptContext.h"
#include "ProjectFixtures.h"

#include <gtest/gtest.h>

namespace {

class ProjectPromptContext : public testing::Test {
protected:
    ProjectPromptContext() { writable(store.projects).set({project(1, "Garden", 0)}); }
    QString text() const { return promptContextText(store, selection).value_or("none"); }
    QuillfernProjectStore store;
    const QuillfernProjectSelection selection{uuid(1), uuid(11)};
};

TEST_F(ProjectPromptContext, HoldsPlanAndMessages)
{
    store.updateProject(uuid(1), [](auto& project) { project.summary = " "; });
    for (int index = 14; index >= 0; --index)
        writable(store.planItems).change([&](auto& items) {
            items.push_back(planItem(index, 1, "Item " + QString::number(index), index));
        });
    auto part = planItem(20, 1, "A part of the first", 0);
    part.parentID = uuid(0);
    writable(store.planItems).change([&](auto& items) { items.push_back(part); });
    auto answer = message(2, 11, 2, "Yes,\nclay.");
    answer.role = QuillfernProjectMessageRole::Assistant;
    answer.metadata["detail"] = "Dig in some sand.";
    writable(store.messages)
        .set({answer, message(1, 11, 1, "Is it clay?"), message(3, 12, 0, "Elsewhere")});
    EXPECT_EQ(text(), R"(Current project: Garden

Project summary:  

Project plan:
- [pending] Item 0
- [pending] Item 1
- [pending] Item 2
- [pending] Item 3
- [pending] Item 4
- [pending] Item 5
- [pending] Item 6
- [pending] Item 7
- [pending] Item 8
- [pending] Item 9
- [pending] Item 10
- [pending] Item 11

Recent project session messages:
user: Is it clay?
assistant: Yes,
clay.

Dig in some sand.)");
}

TEST_F(ProjectPromptContext, NeedsAProjectAndASession)
{
    EXPECT_EQ(text(), "Current project: Garden\n\nProject plan: None.");
    EXPECT_FALSE(promptContextText(store, std::nullopt));
    EXPECT_FALSE(promptContextText(store, QuillfernProjectSelection{uuid(9), uuid(11)}));
}

TEST_F(ProjectPromptContext, GivesTheOlderOfTheLastEightMessagesTheirRoomFirst)
{
    for (int index = 0; index < 10; ++index)
        writable(store.messages).change([&](auto& messages) {
            messages.push_back(message(index, 11, index, QString(1000, QChar('a' + index))));
            messages.back().role = QuillfernProjectMessageRole::Assistant;
        });
    const QStringList lines = text().section("messages:\n", 1).split('\n');
    ASSERT_EQ(lines.size(), 5);
    EXPECT_EQ(lines[0], "assistant: " + QString(800, 'c'));
    EXPECT_EQ(lines[4], "assistant: " + QString(745, 'g'));

    store.updateProject(uuid(1), [](auto& project) { project.title = QString(12000, 't'); });
    EXPECT_EQ(text().size(), 12000);
}

}
