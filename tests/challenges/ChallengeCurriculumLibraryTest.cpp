#include "challenges/ChallengeCurriculumLibrary.h"

#include <gtest/gtest.h>

namespace {

const QDateTime now(QDate(2026, 3, 1), QTime(12, 0), Qt::UTC);

TEST(ChallengeCurriculumLibrary, StartsAChallengeOnDayOne)
{
    const auto record = ChallengeCurriculumLibrary::record("hands-on-ai-for-leaders", now);
    ASSERT_TRUE(record);
    const ChallengeRecord expected{.id = "hands-on-ai-for-leaders",
        .title = "Hands-On Agentic AI for Leaders",
        .totalDays = 30,
        .milestones = record->milestones,
        .activeMilestoneNumber = 1,
        .activeCheckpointID = "audit-recurring-work",
        .createdAt = now,
        .updatedAt = now};
    EXPECT_EQ(*record, expected);
    EXPECT_EQ(record->milestones[0].checkpoints[0].steps[3].text,
        "Pick the top 3 and write a one-sentence description of each.");
}

TEST(ChallengeCurriculumLibrary, HasNothingForOtherSlugs)
{
    for (const char* slug : {"", " vibe-code-launch-saas", "Vibe-Code-Launch-SaaS"})
        EXPECT_FALSE(ChallengeCurriculumLibrary::record(slug, now)) << slug;
}

TEST(ChallengeCurriculumLibrary, PlansEveryWeekInSessionsAndSteps)
{
    const std::set<QString> withFiveSteps{"build-core-loop", "apply-lifecycle", "first-agent-skill",
        "design-multi-agent", "hook-up-db"};
    std::set<QString> texts;
    for (const QString& slug : ChallengeCurriculumLibrary::templateSlugs()) {
        qint64 lastDay = 0;
        qint64 week = 0;
        const auto record = ChallengeCurriculumLibrary::record(slug, now);
        for (const auto& milestone : record->milestones) {
            EXPECT_EQ(milestone.milestoneNumber, ++week);
            EXPECT_EQ(milestone.dayStart, lastDay + 1);
            lastDay = milestone.dayEnd;
            EXPECT_EQ(
                milestone.checkpoints.size(), week == 3 && slug != "vibe-code-launch-saas" ? 2 : 3);
            for (const auto& checkpoint : milestone.checkpoints) {
                EXPECT_EQ(checkpoint.steps.size(), withFiveSteps.contains(checkpoint.id) ? 5 : 4);
                int position = 0;
                for (const auto& step : checkpoint.steps) {
                    EXPECT_EQ(step.id, checkpoint.id + "-" + QString::number(++position));
                    EXPECT_LE(step.text.size(), 136) << step.id.toStdString();
                    texts.insert(step.text);
                }
            }
        }
        EXPECT_EQ(lastDay, record->totalDays);
    }
    EXPECT_EQ(texts.size(), 141);
}

}
