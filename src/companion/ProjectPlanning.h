#pragma once

#include "ChallengeProjects.h"
#include "LiveMode.h"
#include "backend/ProjectIntakeClient.h"

// Has the backend plan for the user, and makes projects of its plans.
class ProjectPlanning {
public:
    ProjectPlanning(const CompanionServices& services, CompanionProjects& projects,
        ChallengeProjects& challenges, LiveMode& liveMode)
        : m_services(services)
        , m_projects(projects)
        , m_challenges(challenges)
        , m_liveMode(liveMode)
        , m_plans(services.backend)
        , m_intakes(services.backend)
    {
    }

    // Called where a user's sign-in was refused. They may be signed out already.
    std::function<void()> onSignInLost = [] { };

    // Both answer in the session's language. They end in Cancelled when the account does.
    Task<ProjectPlanResult> requestProjectPlan(
        ProjectPlanGoal goal, ProjectPlanClient::OnPhase onPhase, std::stop_token stop);
    Task<ProjectIntakeTurnResult> requestProjectIntake(std::vector<ProjectIntakeTurn> turns,
        ProjectIntakeSlots slots, bool stretchOptIn, std::stop_token stop);
    // For a failed request, after the user was told by projectPlanFailureMessage(): signs out who
    // has to sign in again. Does nothing after any other failure.
    void endRefusedSignIn(const std::exception& error);

    // None for an answer, for questions, and for a guided project that can't be used. The new
    // project takes over the talk in which it was asked for, and none that has begun since. What
    // the user wants of it are its first decisions.
    std::optional<ProjectPlanAppliedSummary> applyProjectPlanResult(const ProjectPlanResult& result,
        const QString& goal, const WorkPlace& asked, const QStringList& wishes = {});

    void forgetUser() { std::exchange(m_accountEnd, {}).request_stop(); }

private:
    struct Applied {
        QUuid projectID;
        ProjectPlanAppliedSummary summary;
    };
    using Application = std::optional<Applied>;

    Application apply(
        const ProjectPlanWorkingPlan& result, const QString& goal, const WorkPlace& asked);
    Application apply(
        const ProjectPlanGuidedProject& result, const QString& goal, const WorkPlace& asked);
    Application apply(
        const ProjectPlanChallenge& result, const QString& goal, const WorkPlace& asked);
    template <typename Result>
    Application applyPlan(ProjectPlanAppliedSummary::Kind kind, const Result& result,
        QuillfernProjectDetails details, const QString& goal, const WorkPlace& asked);
    bool goOnIn(const QuillfernProjectSelection& place, const WorkPlace& asked);

    template <typename Result>
    Task<Result> ask(
        std::function<Task<Result>(std::optional<QString> token, std::stop_token)> request,
        std::stop_token stop);

    const CompanionServices& m_services;
    CompanionProjects& m_projects;
    ChallengeProjects& m_challenges;
    LiveMode& m_liveMode;
    const ProjectPlanClient m_plans;
    const ProjectIntakeClient m_intakes;
    std::optional<QString> m_askingUserID; // whose request was the last
    std::stop_source m_accountEnd;
};
