#pragma once

#include "ScreenQuestionHistory.h"
#include "SessionHistory.h"
#include "memory/QuillfernWorkingContextManager.h"
#include "memory/UserProfileManager.h"
#include "projects/ProjectAtWork.h"

// All that the program knows of the user and their work while it runs. CompanionStorage fills it
// and stores its changes.
struct CompanionMemory {
    CompanionMemory(CompanionState& state, Clock& clock)
        : sessionHistory(state)
        , screenQuestions(state, clock)
        , challenges(clock)
        , workingContext(clock, [this] { return workInHand(); })
        , userProfile(clock)
    {
    }

    // For another user
    void forget();
    // The same, and questions that were asked before don't come back.
    void clear();

    SessionHistory sessionHistory;
    ScreenQuestionHistory screenQuestions;
    ChallengeMilestoneManager challenges;
    QuillfernProjectStore projects;
    ProjectAtWork atWork{projects, challenges};
    QuillfernWorkingContextManager workingContext;
    UserProfileManager userProfile;

private:
    std::optional<QuillfernWorkingContextManager::Work> workInHand() const;
};
