#include "memory/GeminiLiveWorkflowMemoryStore.h"

#include <gmock/gmock.h>

namespace {

using namespace GeminiLiveWorkflowMemoryStore;
using enum GeminiLiveSessionWorkflowID;
using testing::ElementsAre;

const QDateTime ten(QDate(2026, 3, 1), QTime(10, 0), Qt::UTC);
const QString created = "remotion-project-created";
const QString rendered = "first-video-rendered";
const QString installed = "claude-code-installed";

TEST(WorkflowMemory, KeepsKnownMilestonesInTheirOrder)
{
    const QStringList ids{rendered, " " + created.toUpper(), installed, created, "unknown"};
    EXPECT_EQ(normalizedMilestoneIDs(ids, WeeklyProductVideo), QStringList({created, rendered}));
    EXPECT_EQ(normalizedMilestoneIDs(ids, {}), QStringList({installed, created, rendered}));
}

TEST(WorkflowMemory, KeepsOneUsefulEntryAWorkflow)
{
    EXPECT_THAT(
        normalizedEntries({{WeeklyProductVideo, {}, " Cut  it ", ten},
            {WeeklyProductVideo, {created}, {}, ten}, {SystemDesignInterview, {created}, "Go", ten},
            {LocalSetup, {installed}, "Go", ten}}),
        ElementsAre(GeminiLiveWorkflowMemoryEntry{WeeklyProductVideo, {}, "Cut it", ten},
            GeminiLiveWorkflowMemoryEntry{LocalSetup, {installed}, {}, ten}));
    EXPECT_TRUE(normalizedEntries({{LocalSetup, {}, "Go", ten}}).empty());
}

TEST(WorkflowMemory, MergesProgressAndKeepsTheLatestNextStep)
{
    struct Case {
        int incomingHour;
        std::optional<QString> incomingStep;
        int mergedHour;
        QString mergedStep;
    };
    for (const Case& c : {Case{11, {}, 11, "A"}, {9, "B", 10, "A"}, {10, "B", 10, "B"}}) {
        const auto hour = [](int hour) { return ten.addSecs((hour - 10) * 3600); };
        EXPECT_THAT(
            mergedEntries({{WeeklyProductVideo, {rendered}, c.incomingStep, hour(c.incomingHour)}},
                {{LocalSetup, {installed}, {}, hour(8)},
                    {WeeklyProductVideo, {created}, "A", ten}}),
            ElementsAre(GeminiLiveWorkflowMemoryEntry{WeeklyProductVideo, {created, rendered},
                            c.mergedStep, hour(c.mergedHour)},
                GeminiLiveWorkflowMemoryEntry{LocalSetup, {installed}, {}, hour(8)}));
    }
}

TEST(WorkflowMemory, AppliesWhatASessionReports)
{
    const QDateTime now = ten.addSecs(60);
    const Entries entries{
        {LocalSetup, {installed}, {}, ten}, {WeeklyProductVideo, {created}, "Render", ten}};
    EXPECT_THAT(applyingUpdate({{rendered}, {}}, WeeklyProductVideo, entries, now),
        ElementsAre(
            GeminiLiveWorkflowMemoryEntry{WeeklyProductVideo, {created, rendered}, "Render", now},
            entries[0]));
    EXPECT_EQ(applyingUpdate({{"unknown"}, "Go"}, LocalSetup, entries, now), entries);
}

TEST(WorkflowMemory, TellsTheModelAndTheUser)
{
    const GeminiLiveWorkflowMemoryEntry entry{
        WeeklyProductVideo, {created, rendered}, "Cut it", ten};
    EXPECT_EQ(entry.workflowMemoryPromptText(),
        "Quillfern memory for Weekly product video:\n"
        "- The Remotion project has already been created.\n"
        "- The first video render has already completed.\n"
        "- Next likely step: Cut it\n"
        "Build on this progress. Do not ask the user to repeat completed steps unless they say "
        "this "
        "is a new machine, a prior step broke, or they want to redo it.");
    EXPECT_EQ(GeminiLiveWorkflowMemoryEntry::historyDisplayLines({"unknown", rendered}, "Cut it"),
        QStringList({"A first video render was completed.", "Next time: Cut it"}));
}

TEST(WorkflowMemory, IsStoredUnderItsKeys)
{
    const Json json = Json::parse(R"({"workflowID": "local-setup", "completedMilestoneIDs": ["a"],
        "updatedAt": "2026-03-01T10:00:00Z"})");
    const GeminiLiveWorkflowMemoryEntry entry{LocalSetup, {"a"}, {}, ten};
    EXPECT_EQ(toJson(entry), json);
    EXPECT_EQ(fromJson<GeminiLiveWorkflowMemoryEntry>(json), entry);
    Json other = json;
    other["workflowID"] = "Local-setup";
    EXPECT_THROW(fromJson<GeminiLiveWorkflowMemoryEntry>(other), JsonError);
}

}
