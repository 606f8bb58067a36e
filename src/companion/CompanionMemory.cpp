#include "CompanionMemory.h"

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
