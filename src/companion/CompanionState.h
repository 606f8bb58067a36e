#pragma once

#include "SessionHistoryEntries.h"
#include "backend/GeminiScreenAnalysis.h"
#include "base/Published.h"
#include "memory/ScreenQuestionHistoryEntry.h"
#include "projects/SessionInstructionTemplate.h"

// What everybody may know of the companion, beside what its stores publish themselves. Each value
// is set by the one duty that is named here.
struct CompanionState {
    // CompanionPermissions
    Published<bool> hasAccessibilityPermission;
    Published<bool> hasScreenRecordingPermission;
    Published<bool> hasMicrophonePermission;
    Published<bool> hasScreenContentPermission; // a picture of the screen was taken once
    Published<bool> isRequestingScreenContent;

    // GuidedProjects
    Published<bool> hasCompletedOnboarding;
    Published<SessionInstructionTemplateImportState> sessionInstructionTemplateImportState;

    // ScreenQuestions
    Published<GeminiScreenAnalysisState> screenAnalysisState;

    // SessionHistory and ScreenQuestionHistory
    Published<SessionHistoryEntries> sessionHistoryEntries; // newest first
    Published<std::vector<ScreenQuestionHistoryEntry>> screenQuestionHistoryEntries; // likewise
    Published<std::optional<QUuid>> activeScreenQuestionThreadID; // takes new questions
    Published<std::optional<QString>> activeScreenQuestionThreadTitle;
};
