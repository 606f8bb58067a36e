#include "companion/ProjectPlanTexts.h"
#include "backend/GeminiContextTurnClient.h"
#include "backend/ProjectPlanClient.h"
#include "companion/CompanionTexts.h"
#include "companion/DeepThinkingTexts.h"
#include "companion/GuidedProjects.h"
#include "companion/ProjectPlanIntakeBridgeResult.h"

#include <gtest/gtest.h>

namespace {

ProjectPlanVerification checked(int sourceCount)
{
    ProjectPlanVerification verification{.verifiedAt = "2026-03-01T09:00:00Z"};
    for (int number = 1; number <= sourceCount; ++number)
        verification.sources.push_back(
            {"Source " + QString::number(number), "https://" + QString::number(number)});
    return verification;
}

TEST(ProjectPlanTextsTest, Plans)
{
    QuillfernWorkingPlanPatch plan{.titleText = " A blog ",
        .steps = {{.id = "a", .labelText = " Write ", .detailText = "At noon"},
            {.id = "b", .labelText = "Publish"}}};
    EXPECT_EQ(planAnswerText(plan, 2), "I drafted a 2-step plan for A blog. Start with Write.");
    EXPECT_EQ(planAnswerText({}, 0), "I drafted a plan for this goal.");
    EXPECT_EQ(planDetailText(plan, checked(5)),
        "Plan: A blog\n\n1.  Write  - At noon\n2. Publish\n\nSources:\n- Source 1: https://1\n"
        "- Source 2: https://2\n- Source 3: https://3");
    EXPECT_EQ(
        planDetailText({.steps = {{.id = "a", .labelText = QString(2000, 'x')}}}, {}).size(), 1800);
    plan.steps[0].status = GeminiLiveTodoTaskStatus::Done;
    EXPECT_EQ(planAnswerText(plan, 2), "I drafted a 2-step plan for A blog. Start with Publish.");
    plan.steps.push_back({.id = "c", .labelText = "Tell it"});
    plan.activeStepID = "c"; // somebody has gone on there
    EXPECT_EQ(planAnswerText(plan, 3), "I drafted a 3-step plan for A blog. Start with Tell it.");
    for (auto& step : plan.steps) step.status = GeminiLiveTodoTaskStatus::Done;
    EXPECT_EQ(planAnswerText(plan, 3), "I drafted a plan for A blog.");

    const ChallengeRecord challenge{
        .title = "Run", .totalDays = 30, .milestones = {{.milestoneNumber = 1, .title = "Walk"}}};
    EXPECT_EQ(challengeAnswerText(challenge),
        "I drafted a 30-day challenge plan for Run. Start with Walk.");
    EXPECT_EQ(challengeDetailText(challenge, {}), "Challenge: Run\n\n1. Walk -");
}

TEST(ProjectPlanTextsTest, WhatTheContextRemembers)
{
    EXPECT_EQ(deepThinkingAnswerContextPatch({}, "", {}).recentEvents,
        QStringList("Deep Thinking answer:"));
    const auto patch = deepThinkingAnswerContextPatch(
        QuillfernWorkingContextPatch{"Summary", {"Earlier"}}, "Yes", checked(4));
    EXPECT_EQ(patch.summaryText, "Summary");
    EXPECT_EQ(patch.recentEvents,
        QStringList({"Earlier", "Deep Thinking answer: Yes",
            "Deep Thinking checked sources: Source 1, Source 2, Source 3"}));
    EXPECT_EQ(verifiedContextPatch({}, {}), std::nullopt);
    EXPECT_EQ(verifiedContextPatch({}, checked(4))->recentEvents,
        QStringList("Project plan verified on 2026-03-01 with 4 sources."));
}

TEST(ProjectPlanTextsTest, Failures)
{
    const auto refused = [](int status, const char* code, const char* reply = "") {
        return projectPlanFailureMessage(ProjectPlanClientError("Its own text",
            {.statusCode = status, .responseText = reply, .serverErrorCode = code}));
    };
    const QString generic = "Quillfern could not create the project plan. Try again.";
    const QString connection =
        "Quillfern could not create the project plan. Check your connection and try again.";
    EXPECT_EQ(refused(401, "", "Supabase access token required"),
        "Sign in again to create a project plan.");
    EXPECT_EQ(refused(401, "other"), generic);
    EXPECT_EQ(
        refused(503, "gemini_upstream"), "Project planning is temporarily unavailable. Try again.");
    EXPECT_EQ(refused(500, ""), generic);
    EXPECT_EQ(projectPlanFailureMessage(ProjectPlanClientError("Its own text")), "Its own text");
    EXPECT_EQ(projectPlanFailureMessage(HttpFailure("", HttpFailure::TimedOut)), connection);
    EXPECT_EQ(projectPlanFailureMessage(HttpFailure("", HttpFailure::Other)), generic);

    BackendFailure failure{.statusCode = 502, .upstreamErrorMessage = "No credit"};
    for (const auto& [code, planning, thinking] :
        {std::tuple("provider_refused", "No credit", "No credit"), // the local service's own
            {"gemini_upstream", "Project planning is temporarily unavailable. Try again.",
                "Deep Thinking is temporarily unavailable. Try again."}}) {
        failure.serverErrorCode = code;
        EXPECT_EQ(projectPlanFailureMessage(ProjectPlanClientError("", failure)), planning);
        EXPECT_EQ(deepThinkingFailureMessage(GeminiContextTurnClientError("", failure)), thinking);
    }
}

TEST(ProjectPlanTextsTest, ImportFailures)
{
    const QUrl website("https://quillfern.example");
    const QString unreachable =
        "quillfern could not reach quillfern.example. Check your connection and try again.";
    const QString other = "quillfern could not load this guided project.";
    using enum HttpFailure::Kind;
    for (const auto& [kind, category, text] : {std::tuple(TimedOut, "network_timeout", unreachable),
             {NetworkUnavailable, "network_unavailable", unreachable},
             {HostUnreachable, "host_unreachable", unreachable}, {Other, "url_error", other}}) {
        EXPECT_EQ(templateImportErrorCategory(HttpFailure("", kind)), category);
        EXPECT_EQ(templateImportFailureMessage(HttpFailure("", kind), website), text);
    }
    EXPECT_EQ(templateImportErrorCategory(std::runtime_error("")), "unknown");
}

TEST(ProjectPlanTextsTest, AnswersToThePage)
{
    const auto text = [](const ProjectPlanIntakeBridgeResult& result) {
        return bridgeDictionary(result).dump();
    };
    EXPECT_EQ(
        text(std::vector<ProjectPlanClarifyingQuestion>{}), R"({"kind":"clarify","questions":[]})");
    EXPECT_EQ(text(QString("No")), R"({"kind":"error","message":"No"})");
    EXPECT_EQ(text(ProjectPlanAppliedSummary{}),
        R"({"kind":"applied","appliedKind":"plan","title":"","stepCount":0,"verification":null})");
    EXPECT_EQ(text(ProjectPlanAppliedSummary{
                  ProjectPlanAppliedSummary::Kind::GuidedProject, "T", 2, checked(1)}),
        R"({"kind":"applied","appliedKind":"guided_project","title":"T","stepCount":2,)"
        R"("verification":{"verifiedAt":"2026-03-01T09:00:00Z","sourceCount":1,)"
        R"("sources":[{"title":"Source 1","url":"https://1"}]}})");
}

TEST(ProjectPlanTextsTest, ShortcutKeys)
{
    EXPECT_EQ(shortcutKeyCapLabels("ctrl + alt"), QStringList({"ctrl", "alt"}));
    EXPECT_EQ(shortcutKeyCapLabels(" a+b  +  + c"), QStringList({"a+b", "c"}));
    EXPECT_EQ(shortcutKeyCapLabels(" "), QStringList());
}

}
