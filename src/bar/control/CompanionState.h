#pragma once

#include "backend/GeminiScreenAnalysis.h"
#include "base/Published.h"
#include "memory/ScreenQuestionHistoryEntry.h"
#include "memory/SessionHistoryEntries.h"
#include "projects/SessionInstructionTemplate.h"

class CompanionManager;
class CompanionPermissions;
class GuidedProjects;
class ScreenQuestionHistory;
class ScreenQuestions;
class SessionHistory;

// What everybody may know of the companion, beside what its stores publish themselves.
struct CompanionState {
    PublishedBy<CompanionManager, bool> isSignInLost; // the server has ended it

    PublishedBy<CompanionPermissions, bool> hasAccessibilityPermission;
    PublishedBy<CompanionPermissions, bool> hasScreenRecordingPermission;
    PublishedBy<CompanionPermissions, bool> hasMicrophonePermission;
    // a picture of the screen was taken once
    PublishedBy<CompanionPermissions, bool> hasScreenContentPermission;
    PublishedBy<CompanionPermissions, bool> isRequestingScreenContent;

    PublishedBy<GuidedProjects, bool> hasCompletedOnboarding;
    PublishedBy<GuidedProjects, SessionInstructionTemplateImportState>
        sessionInstructionTemplateImportState;

    PublishedBy<ScreenQuestions, GeminiScreenAnalysisState> screenAnalysisState;

    // newest first
    PublishedBy<SessionHistory, SessionHistoryEntries> sessionHistoryEntries;
    // likewise
    PublishedBy<ScreenQuestionHistory, std::vector<ScreenQuestionHistoryEntry>>
        screenQuestionHistoryEntries;
    // takes new questions
    PublishedBy<ScreenQuestionHistory, std::optional<QUuid>> activeScreenQuestionThreadID;
    PublishedBy<ScreenQuestionHistory, std::optional<QString>> activeScreenQuestionThreadTitle;
};
