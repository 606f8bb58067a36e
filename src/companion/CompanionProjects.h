#pragma once

#include "PlanOwners.h"
#include "SessionRecorder.h"
#include "projects/PlanSteps.h"
#include "projects/ProjectContext.h"

// Makes, changes and deletes the user's projects, and stores that, too. A plan is one project, and
// a project one plan. Whoever brings a plan (the live model, an answer of the backend, a challenge)
// is asked two things: whose plan it is, by PlanOwners, and what it changes, by the functions in
// PlanSteps.h. A new plan gets a project of its own, which is at work from then on, unless the user
// has gone on to something else.
class CompanionProjects {
public:
    using Selection = QuillfernProjectSelection;

    CompanionProjects(const CompanionServices& services, SessionRecorder& recorder);

    // Called for each project that is gone, so that nobody goes on with it.
    std::function<void(QUuid id)> onProjectDeleted = [](QUuid) { };
    // Called when a session has left a project in which nothing stays of it.
    std::function<void()> onProjectLeftEmpty = [] { };

    // With its first session, both selected.
    Selection addProject(const QuillfernProjectDetails& details, PlanItems plan = {});
    // The same, but takes the active project that was made from the same source, if there is one,
    // and gives it the details. Its plan stays where none is given.
    Selection addOrUpdateProject(
        const QuillfernProjectDetails& details, const std::optional<PlanItems>& plan = {});
    // For a plan that the user has had drawn up. The project from the same source with the same
    // instructions, or that where they asked, goes on where it is the same plan.
    Selection addPlannedProject(const QuillfernProjectDetails& details,
        const QuillfernWorkingPlanPatch& plan, const WorkPlace& asked);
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
    void keepWishes(QUuid projectID, const QStringList& wishes);

    // A question with its answer, and what the backend made of them
    struct Turn {
        QString question;
        QString answer;
        std::optional<QuillfernWorkingContextPatch> contextPatch;
        std::optional<QuillfernWorkingPlanPatch> planPatch;
        std::optional<PlanPurpose> purpose;
        bool isTyped = false;
        bool isPlanNamed = false; // as the one to change
        bool isOnlyPlan = false; // then the answer is true only if that was taken over
        QString firstTitle; // of the project that it makes where the user has none
    };
    struct Landing {
        // Where it was asked, or the project that its plan got. None when there is no such project.
        std::optional<Selection> place;
        bool hasChangedPlan = false; // not one that was deleted or rewritten meanwhile
        bool hadNoRoom = false; // in the part of a challenge, which is as it was
    };
    Landing applyTurn(const WorkPlace& asked, const Turn& turn);
    // Behind the others of that session. Each brings its role, kind, text and metadata.
    void keepMessages(const Selection& place, std::vector<QuillfernProjectMessage> messages);
    // Whether the user has turned to no other project or talk since, and isn't ending theirs.
    bool isStillAt(const WorkPlace& asked) const;

    // Where the live model shows what the user worked on before, they go on there. Returns the plan
    // that is meant.
    GeminiLiveTodoPlan goBackIfMeant(const GeminiLiveTodoPlan& shown);
    // They mean the plan of that title from now on. Nothing happens where there is none.
    void goToPlan(const QString& title);
    // What the live model is told where there is none, but others are.
    std::optional<QString> objectionToPlan(const QString& title) const;
    // A running session goes on there without a new connection. What was said last has led there,
    // unless they typed.
    void goOnIn(const Selection& selection, bool isTyped = false);
    // Who works in a challenge's project means that challenge, as it stands today. One that rests
    // goes on only when the user turns to it.
    enum class Paused { Leave, Resume };
    void takeUpChallenge(Paused paused = Paused::Leave);
    // For who has changed a plan in the memory.
    void storePlan(QUuid projectID, const PlanItems& previous, const PlanItems& updated);

    // The live model shows a plan: how far it is, and what it may add just now. While the planner
    // changes a plan, steps of the model's would stand there twice.
    enum class News { PlansAndSteps, Plans, None };
    void showPlan(const GeminiLiveTodoPlan& plan, News news);
    // While a new plan is on its way, a tick in another one counts, and the talk stays where it is.
    // Returns that plan.
    std::optional<GeminiLiveTodoPlan> tickElsewhere(const GeminiLiveTodoPlan& shown);

private:
    Selection insertProject(const QuillfernProjectDetails& details, PlanItems plan);
    // None when the project is gone.
    std::optional<QuillfernProject> projectAt(const WorkPlace& place) const;
    std::optional<QuillfernProject> projectLike(const QuillfernProjectDetails& details) const;

    Landing applyPatch(const WorkPlace& asked, const Turn& turn);
    std::vector<Selection> placesOfTalk() const;

    // A new plan gets a project of its own, unless there is one without a plan.
    Selection startPlan(
        const WorkPlace& asked, const QString& title, PlanItems plan, bool isTyped = false);

    void changeContext(
        QUuid projectID, const std::function<ProjectContext(const ProjectContext&)>& change);

    // The steps at work, which are all that anybody changes.
    PlanItems planOf(QUuid projectID) const;
    void changePlan(QUuid projectID, const PlanItems& steps);
    void replacePlan(QUuid projectID, PlanItems plan);
    void recordPlanUpdate(QUuid projectID, const PlanItems& previous);

    const CompanionServices& m_services;
    SessionRecorder& m_recorder;
    PlanOwners m_owners;
    PlanItems m_deletedPlan; // of the session's project: the model may still go on with it
};
