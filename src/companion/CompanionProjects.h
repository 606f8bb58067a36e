#pragma once

#include "SessionRecorder.h"
#include "projects/PlanSteps.h"

// Makes, changes and deletes the user's projects, and stores that, too. A plan has three ways in:
// an answer of the backend changes it or brings a new one, the live model shows one, and a
// challenge goes on. A new plan never takes the place of one that is still to do: it gets a project
// of its own, which is at work from then on.
class CompanionProjects {
public:
    using Selection = QuillfernProjectSelection;

    CompanionProjects(const CompanionServices& services, SessionRecorder& recorder);

    // Called for each project that is gone, so that nobody goes on with it.
    std::function<void(QUuid id)> onProjectDeleted = [](QUuid) { };

    // With its first session, both selected.
    Selection addProject(const QuillfernProjectDetails& details, PlanItems plan = {});
    // The same, but takes the active project that was made from the same source, if there is one,
    // and gives it the details. Its plan stays where none is given.
    Selection addOrUpdateProject(
        const QuillfernProjectDetails& details, const std::optional<PlanItems>& plan = {});
    // For a plan that the user has had drawn up. A project from the same source goes on, unless its
    // plan is another one and still to do.
    Selection addPlannedProject(
        const QuillfernProjectDetails& details, const QuillfernWorkingPlanPatch& plan);
    void deleteProject(QUuid id);
    void deleteAllProjects();

    // Where something belongs that the user does now. Without any project there is one afterwards,
    // unless a session runs whose project was deleted.
    std::optional<Selection> placeForWork(const QString& title);
    // Replaces those of the project at work.
    void instruct(const QString& text);
    void setInstructions(QUuid projectID, const SessionInstructions& instructions);

    // Records a question with its answer, and what the backend made of them.
    void applyTurn(const QString& question, const QString& answer,
        const std::optional<QuillfernWorkingContextPatch>& contextPatch,
        const std::optional<QuillfernWorkingPlanPatch>& planPatch,
        std::optional<PlanPurpose> purpose = {});
    // The live model shows a plan: how far it is, or a new one where that is allowed.
    enum class NewPlans { Accept, Ignore };
    void showPlan(const GeminiLiveTodoPlan& plan, NewPlans newPlans);

private:
    void applyPatch(const QuillfernWorkingPlanPatch& patch, std::optional<PlanPurpose> purpose);
    bool isPlanAtWork(const GeminiLiveTodoPlan& plan) const;
    bool returnToPlan(const GeminiLiveTodoPlan& plan);
    void startPlan(const QString& title, PlanItems plan);
    void goOnIn(const Selection& selection);

    PlanItems planAtWork() const;
    void changePlanAtWork(const PlanItems& plan);
    void replacePlan(QUuid projectID, const PlanItems& plan);
    void finishChallengeSteps(const PlanItems& plan);
    void applyChallengeProgressToProject(const ChallengeRecord& record);
    void recordPlanUpdate(QUuid projectID, const PlanItems& previous);

    const CompanionServices& m_services;
    SessionRecorder& m_recorder;
    PlanItems m_deletedPlan; // of the session's project: the model may still go on with it
};
