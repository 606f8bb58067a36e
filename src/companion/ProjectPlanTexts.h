#pragma once

#include "backend/ProjectPlanResult.h"

// How the planner's results are told and remembered. Lengths count characters.

// What the live model says of a result, and what it may tell beyond that, with three sources
QString planAnswerText(const QuillfernWorkingPlanPatch& plan, std::size_t stepCount);
QString planDetailText(const QuillfernWorkingPlanPatch& plan,
    const std::optional<ProjectPlanVerification>& verification);
// Where a planner has more steps than a part of a challenge takes.
QString noRoomText();
// Where the plan that they were to change is no longer that one.
QString planTooLateText();
QString challengeAnswerText(const ChallengeRecord& challenge);
QString challengeDetailText(
    const ChallengeRecord& challenge, const std::optional<ProjectPlanVerification>& verification);
QString deepThinkingAnswerDetailText(
    const QString& answer, const std::optional<ProjectPlanVerification>& verification);
// For the user to read: without a detail the sources alone, if there are any
std::optional<QString> readableDetailText(
    const QString& detail, const std::optional<ProjectPlanVerification>& verification);

// What the working context remembers: the patch with the answer, or with the check of the sources
QuillfernWorkingContextPatch deepThinkingAnswerContextPatch(
    const std::optional<QuillfernWorkingContextPatch>& patch, const QString& answer,
    const std::optional<ProjectPlanVerification>& verification);
std::optional<QuillfernWorkingContextPatch> verifiedContextPatch(
    const std::optional<QuillfernWorkingContextPatch>& patch,
    const std::optional<ProjectPlanVerification>& verification);

// What a project remembers.
std::map<QString, QString> verificationContext(
    const std::optional<ProjectPlanVerification>& verification);

// What the user is told of a plan or a question before it that failed.
QString projectPlanFailureMessage(const std::exception& error);
// The service doesn't take the user's sign-in any more, or there is none.
bool isSignInLost(const std::exception& error);
