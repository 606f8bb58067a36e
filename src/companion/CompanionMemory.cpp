#include "CompanionMemory.h"

#include "projects/ProjectContext.h"

void CompanionMemory::forget()
{
    sessionHistory.clear();
    screenQuestions.forgetUser();
    projects.clearAllProjects();
    projects.clearSelection();
    workingContext.replaceSnapshot(std::nullopt);
    userProfile.replaceSnapshot(std::nullopt);
    challenges.clearCurrentChallenge(ChallengeMilestoneManager::Lists::Empty);
}

void CompanionMemory::clear()
{
    forget();
    screenQuestions.clear();
}

std::optional<QuillfernWorkingContextManager::Work> CompanionMemory::workInHand() const
{
    const auto& project = atWork.project();
    if (!project) return std::nullopt;
    QuillfernWorkingContextManager::Work work{
        formatUuid(project->id), workingSummary(*project), {}};
    const auto& plan = atWork.plan();
    if (!plan || !plan->hasOpenTask()) return work;
    work.plan = {.titleText = plan->titleText,
        .activeStepID = plan->activeTaskID,
        .steps = plan->tasks,
        .updatedAt = project->createdAt};
    if (project->sourceType == QuillfernProjectSourceType::ChallengeTemplate)
        work.plan->sourceChallengeID = project->sourceSlug;
    for (const auto& item : projects.planItems())
        if (item.projectID == project->id)
            work.plan->updatedAt = std::max(work.plan->updatedAt, item.updatedAt);
    return work;
}
