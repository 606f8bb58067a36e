#pragma once

#include "ScreenQuestionHistory.h"
#include "SessionHistory.h"
#include "challenges/ChallengeMilestoneManager.h"
#include "memory/QuillfernWorkingContextManager.h"
#include "memory/UserProfileManager.h"
#include "projects/QuillfernProjectStore.h"

// All that the program knows of the user and their work while it runs. CompanionStorage fills it
// and stores its changes.
struct CompanionMemory {
    CompanionMemory(CompanionState& state, Clock& clock)
        : sessionHistory(state)
        , screenQuestions(state, clock)
        , workingContext(clock)
        , userProfile(clock)
        , challenges(clock)
    {
    }

    // For another user
    void forget();
    // The same, and questions that were asked before don't come back.
    void clear();

    SessionHistory sessionHistory;
    ScreenQuestionHistory screenQuestions;
    QuillfernProjectStore projects;
    QuillfernWorkingContextManager workingContext;
    UserProfileManager userProfile;
    ChallengeMilestoneManager challenges;
};
