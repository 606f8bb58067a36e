#pragma once

#include "SessionRecorder.h"
#include "projects/PlanSteps.h"

// Makes, changes and deletes the user's projects, and stores that, too. A plan has three ways in:
// an answer of the backend changes it or brings a new one, the live model shows one, and a
// challenge goes on. A new plan never takes the place of one that is still to do: it gets a project
// of its own, which is at work from then on, unless the user has gone on to something else.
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
    // A plan that has the project's name gets the new one, too.
    void renameProject(QUuid id, const QString& title);
    void deleteProject(QUuid id);
    void deleteAllProjects();

    // Where something belongs that the user does now. Without any project there is one afterwards,
    // unless a session runs whose project was deleted.
    std::optional<Selection> placeForWork(const QString& title);
    // Replaces those of the project at work.
    void instruct(const QString& text);
    void setInstructions(QUuid projectID, const SessionInstructions& instructions);

    // A question with its answer, and what the backend made of them
    struct Turn {
        QString question;
        QString answer;
        std::optional<QuillfernWorkingContextPatch> contextPatch;
        std::optional<QuillfernWorkingPlanPatch> planPatch;
        std::optional<PlanPurpose> purpose;
    };
    struct Landing {
        // Where it was asked, or the project that its plan got. None when there is no such project.
        std::optional<Selection> place;
        bool hasChangedPlan = false; // not one that was deleted or rewritten meanwhile
    };
    Landing applyTurn(const WorkPlace& asked, const Turn& turn);
    // Whether the user has turned to no other project or talk since, and isn't ending theirs.
    bool isStillAt(const WorkPlace& asked) const;

    // The live model shows a plan: how far it is, or a new one where that is allowed.
    enum class NewPlans { Accept, Ignore };
    void showPlan(const GeminiLiveTodoPlan& plan, NewPlans newPlans);

private:
    Selection insertProject(const QuillfernProjectDetails& details, PlanItems plan);
    // None when the project is gone.
    std::optional<QuillfernProject> projectAt(const WorkPlace& place) const;

    Landing applyPatch(const WorkPlace& asked, const QuillfernWorkingPlanPatch& patch,
        std::optional<PlanPurpose> purpose);
    bool isNewPlan(const WorkPlace& asked, const QuillfernWorkingPlanPatch& patch,
        std::optional<PlanPurpose> purpose) const;
    bool isSketchedSince(const WorkPlace& asked, const std::optional<QString>& title) const;
    std::optional<Selection> placeOf(const GeminiLiveTodoPlan& plan) const;
    bool isTitleOf(QUuid projectID, const PlanItems& plan, const QString& title) const;
    Selection startPlan(const WorkPlace& asked, const QString& title, PlanItems plan);
    void goOnIn(const Selection& selection);

    PlanItems planOf(QUuid projectID) const;
    void changePlan(QUuid projectID, const PlanItems& plan);
    void replacePlan(QUuid projectID, const PlanItems& plan);
    void finishChallengeSteps(const QString& challengeID, const PlanItems& plan);
    void applyChallengeProgressToProject(const ChallengeRecord& record);
    void recordPlanUpdate(QUuid projectID, const PlanItems& previous);

    const CompanionServices& m_services;
    SessionRecorder& m_recorder;
    PlanItems m_deletedPlan; // of the session's project: the model may still go on with it
    std::map<QUuid, QStringList> m_formerTitles; // of renamed projects: it may still use them
};
