#include "panels/StartProjectRequests.h"

#include <gtest/gtest.h>

using Kind = ProjectPlanRequestKind;

TEST(StartProjectRequests, ReadTheConversation)
{
    const Json payload = Json::parse(R"({
        "turns": [{"role": "system", "text": "Hi"}, {"role": "assistant"},
            {"role": "assistant", "text": "And?"}, 7, {"text": "A blog"}],
        "slots": {"budget": null, "team": 3, "goal": "A blog"}})");
    using Role = ProjectIntakeTurn::Role;
    EXPECT_EQ(intakeTurnsIn(payload),
        (std::vector<ProjectIntakeTurn>{
            {Role::User, "Hi"}, {Role::Assistant, "And?"}, {Role::User, "A blog"}}));
    EXPECT_EQ(
        intakeSlotsIn(payload), (ProjectIntakeSlots{{"budget", std::nullopt}, {"goal", "A blog"}}));
    EXPECT_TRUE(intakeTurnsIn(Json::object()).empty());
    EXPECT_TRUE(intakeSlotsIn({{"slots", "none"}}).empty());
}

TEST(StartProjectRequests, AnswerATurn)
{
    ProjectIntakeTurnResult result{.updatedSlots = {{"budget", std::nullopt}},
        .assistantMessage = "How many?",
        .suggestedChips = {{.title = "Ten", .text = "About ten."}},
        .ready = true};
    EXPECT_EQ(intakeReply(result), Json::parse(R"({"kind": "collect",
        "updatedSlots": {"budget": null}, "assistantMessage": "How many?",
        "suggestedChips": [{"title": "Ten", "text": "About ten."}], "ready": true,
        "resolvedProject": null})"));
    result.resolvedProject = {.title = "Blog", .summary = "Mine", .requirements = {"Fast"}};
    EXPECT_EQ(intakeReply(result)["resolvedProject"],
        Json::parse(R"({"title": "Blog", "summary": "Mine", "requirements": ["Fast"]})"));
}

TEST(StartProjectRequests, ReadWhatIsToBePlanned)
{
    const ProjectPlanGoal nothing = planGoalIn(Json::object());
    EXPECT_EQ(nothing.goal + nothing.background + nothing.constraints, "");
    EXPECT_FALSE(nothing.forcePlan || nothing.stretchOptIn);

    const ProjectPlanGoal goal = planGoalIn(Json::parse(R"({"goal": "Blog", "background": 5,
        "forcePlan": 1, "stretchOptIn": "yes",
        "clarificationAnswers": [{"question": "A?", "answer": "a"}, {"question": "B?"}, "c"]})"));
    EXPECT_EQ(goal.goal, "Blog");
    EXPECT_EQ(goal.background, "");
    EXPECT_TRUE(goal.forcePlan);
    EXPECT_FALSE(goal.stretchOptIn);
    EXPECT_EQ(goal.clarificationAnswers,
        (std::vector<ProjectPlanClarificationAnswer>{{.question = "A?", .answer = "a"}}));

    const std::pair<Json, Kind> kinds[] = {{"answer", Kind::Answer}, {"plan", Kind::Plan},
        {"challenge", Kind::Challenge}, {"guided_project", Kind::GuidedProject},
        {"roadmap", Kind::GuidedProject}, {3, Kind::GuidedProject}};
    for (const auto& [name, kind] : kinds)
        EXPECT_EQ(planGoalIn({{"resultKind", name}}).requestKind, kind) << name;
}
