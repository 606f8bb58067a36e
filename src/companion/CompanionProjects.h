#pragma once

#include "SessionRecorder.h"
#include "bar/control/AdaptiveBarManager.h"
#include "bar/control/AdaptiveBarWindowManager.h"

// Makes and deletes the user's projects, and keeps in step what is known of a plan: the items of
// its project, the working plan, and what the bar shows. Everything is stored, too.
//
// Follows by itself the challenges and what the storage loads.
class CompanionProjects {
public:
    struct Services {
        CompanionMemory& memory;
        CompanionStorage& storage;
        AdaptiveBarManager& bar;
        AdaptiveBarWindowManager& barWindows;
        const SessionRecorder& recorder;
        const Clock& clock;
    };
    using PlanItems = std::vector<QuillfernProjectPlanItem>;
    using Bar = StorageCallbacks::Bar;

    explicit CompanionProjects(Services services);

    // Called for each project that is gone, so that nobody goes on with it.
    std::function<void(QUuid id)> onProjectDeleted = [](QUuid) { };

    // With its first session, both selected.
    QuillfernProjectSelection addProject(
        const QuillfernProjectDetails& details, PlanItems plan = {});
    // The same, but takes the active project that was made from the same source, if there is one,
    // and gives it the details. Its plan stays where none is given.
    QuillfernProjectSelection addOrUpdateProject(
        const QuillfernProjectDetails& details, const std::optional<PlanItems>& plan = {});
    void deleteProject(QUuid id);
    void deleteAllProjects();

    // Records a question with its answer, and what the backend made of them. Shows the plan, and
    // puts it into the selected project when there is a patch for it.
    void applyTurn(const QString& question, const QString& answer,
        const std::optional<QuillfernWorkingContextPatch>& contextPatch,
        const std::optional<QuillfernWorkingPlanPatch>& planPatch, ChallengeSource challengeSource);
    // The live model shows a plan, or hides it.
    void handleLiveTodoPlanDirective(const GeminiLiveTodoPlanDirective& directive);

    // Makes the selected project's plan the working plan. There is none afterwards when the project
    // has none, or belongs to a challenge that the user isn't doing.
    void restoreProjectPlan();
    // Drops a working plan that belongs to a challenge that the user isn't doing. Tells whether
    // there was one.
    bool applyActiveChallengePlanToWorkingContext();
    // Has the bar show the working plan.
    void refreshLiveWorkingContext(Bar bar);

private:
    void applyChallengeProgressToProject(const ChallengeRecord& record);
    void keepLivePlan();
    void replacePlan(QUuid projectID, const PlanItems& plan);
    void recordPlanUpdate(QUuid projectID, const PlanItems& previous);

    const Services m_services;
};
