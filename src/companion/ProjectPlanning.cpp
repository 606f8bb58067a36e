#include "ProjectPlanning.h"

#include "AccessToken.h"
#include "ProjectPlanTexts.h"
#include "bar/control/AdaptiveBarAnswers.h"
#include "base/Localized.h"
#include "memory/WorkingContextNormalization.h"
#include "projects/ProjectContext.h"

using Kind = ProjectPlanAppliedSummary::Kind;

template <typename Result>
Task<Result> ProjectPlanning::ask(
    std::function<Task<Result>(std::optional<QString> token, std::stop_token)> request,
    std::stop_token stop)
{
    const std::stop_source end;
    const auto endAll = [end] { std::stop_source(end).request_stop(); };
    const std::stop_callback onStop(stop, endAll);
    const std::stop_callback onAccountEnd(m_accountEnd.get_token(), endAll);

    const auto askAs = [this, request, end](std::optional<QString> token) {
        m_askingUserID = m_services.account.storedUserID();
        return request(std::move(token), end.get_token());
    };
    co_return co_await askWithAccessToken<Result>(m_services.account, askAs, end.get_token());
}

Task<ProjectPlanResult> ProjectPlanning::requestProjectPlan(
    ProjectPlanGoal goal, ProjectPlanClient::OnPhase onPhase, std::stop_token stop)
{
    goal.responseLanguage = m_services.session.settings().resolvedResponseLanguage();
    const auto request = [this, goal, onPhase](std::optional<QString> token, std::stop_token stop) {
        return m_plans.requestPlan(m_plans.makeRequest(goal, token), onPhase, stop);
    };
    return ask<ProjectPlanResult>(request, stop);
}

Task<ProjectIntakeTurnResult> ProjectPlanning::requestProjectIntake(
    std::vector<ProjectIntakeTurn> turns, ProjectIntakeSlots slots, bool stretchOptIn,
    std::stop_token stop)
{
    const auto request = [this, turns, slots, stretchOptIn](
                             std::optional<QString> token, std::stop_token stop) {
        if (!token)
            throw ProjectPlanClientError(localized("Sign in again to personalize a project."),
                {.statusCode = 401, .serverErrorCode = "supabase_access_token_required"});
        return m_intakes.sendProjectIntakeTurn(turns, slots, stretchOptIn, token,
            m_services.session.settings().resolvedResponseLanguage(), stop);
    };
    return ask<ProjectIntakeTurnResult>(request, stop);
}

void ProjectPlanning::endRefusedSignIn(const std::exception& error)
{
    BetaAccessManager& account = m_services.account;
    if (!isSignInLost(error) || account.isValidating()) return; // they are signing in again
    // Where nobody is signed in, a refused renewal has signed them out already.
    const auto userID = account.storedUserID();
    if (userID && userID != m_askingUserID) return;
    const QString message = projectPlanFailureMessage(error);
    onSignInLost();
    account.signOut(message, BetaAccessManager::Email::Keep);
}

std::optional<ProjectPlanAppliedSummary> ProjectPlanning::applyProjectPlanResult(
    const ProjectPlanResult& result, const QString& goal, const WorkPlace& asked,
    const QStringList& wishes)
{
    const auto applied = std::visit(
        [&](const auto& value) -> Application {
            if constexpr (requires { apply(value, goal, asked); })
                return apply(value, goal, asked);
            else
                return std::nullopt;
        },
        result);
    if (!applied) return std::nullopt;
    m_projects.keepWishes(applied->projectID, wishes);
    return applied->summary;
}

ProjectPlanning::Application ProjectPlanning::apply(
    const ProjectPlanWorkingPlan& result, const QString& goal, const WorkPlace& asked)
{
    return applyPlan(Kind::Plan, result,
        {.title = result.planPatch.titleText.value_or(goal),
            .summary = result.contextPatch ? result.contextPatch->summaryText : std::nullopt,
            .sourceType = QuillfernProjectSourceType::Generated},
        goal, asked);
}

ProjectPlanning::Application ProjectPlanning::apply(
    const ProjectPlanGuidedProject& result, const QString& goal, const WorkPlace& asked)
{
    SessionInstructionTemplate guide;
    try {
        guide = result.sessionTemplate.validated(result.sessionTemplate.slug.trimmed(),
            SessionInstructionTemplate::maximumInstructionsLength);
    } catch (const SessionInstructionTemplateImportError&) {
        return std::nullopt;
    }
    m_services.memory.userProfile.mergeFacts(
        result.profileFactsDelta, UserProfileProvenance::Intake);
    return applyPlan(Kind::GuidedProject, result,
        {.title = guide.name,
            .summary = guide.summary,
            .sourceType = QuillfernProjectSourceType::GuidedTemplate,
            .sourceSlug = guide.slug,
            .context = withInstructions(
                {}, {.text = guide.sessionInstructions, .workflowID = guide.workflowID})},
        goal, asked);
}

template <typename Result>
ProjectPlanning::Application ProjectPlanning::applyPlan(Kind kind, const Result& result,
    QuillfernProjectDetails details, const QString& goal, const WorkPlace& asked)
{
    details.context.merge(verificationContext(result.verification));
    const auto place = m_projects.addPlannedProject(details, result.planPatch, asked);
    goOnIn(place, asked);

    const int stepCount = int(normalizedSteps(result.planPatch.steps).size());
    const QString answer =
        localizedFormat("Created a project plan with %d steps.", {QString::number(stepCount)});
    m_projects.applyTurn({.selection = place},
        {goal, answer, verifiedContextPatch(result.contextPatch, result.verification)});
    return {{place.projectID,
        {kind, m_services.memory.projects.project(place.projectID)->title, stepCount,
            result.verification}}};
}

ProjectPlanning::Application ProjectPlanning::apply(
    const ProjectPlanChallenge& result, const QString&, const WorkPlace& asked)
{
    const QDateTime now = m_services.clock.now();
    ChallengeRecord challenge = result.challenge;
    m_services.memory.userProfile.mergeFacts(
        result.profileFactsDelta, UserProfileProvenance::Intake);
    challenge.createdAt = challenge.updatedAt = now;
    const auto place = m_challenges.start(challenge, verificationContext(result.verification));
    if (!goOnIn(place, asked)) m_projects.takeUpChallenge(); // the talk's own
    return {{place.projectID,
        {Kind::Challenge, m_services.memory.projects.project(place.projectID)->title,
            int(challenge.milestones.size()), result.verification}}};
}

bool ProjectPlanning::goOnIn(const QuillfernProjectSelection& place, const WorkPlace& asked)
{
    const auto& atWork = m_services.memory.atWork;
    if (atWork.isInSession() && atWork.hasTalkBegunSince(asked)) return false;
    m_liveMode.moveLiveSessionIfRunning(place);
    if (showsSessionSummarySurface(m_services.bar.state()))
        m_services.bar.change(dismissSessionSummary);
    if (atWork.is(place.projectID)) m_services.bar.presentPlan();
    return true;
}
