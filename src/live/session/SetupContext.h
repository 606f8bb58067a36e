#pragma once

#include "live/values/SessionStatus.h"
#include "memory/GeminiLiveWorkflowMemoryEntry.h"

// Pieces of the text that a new connection's model is set up with, and of the program's messages.

// What counts for a session beyond the model's own instructions: none when there is nothing.
std::optional<QString> composeSetupContextText(const QString& body,
    const std::optional<QString>& screenVisibilityNote,
    const std::optional<QString>& openingPrefix);

QStringList sessionInstructionParts(bool isDemoModeEnabled, const QString& sessionContextText);

// The progress in local set-up and in the session's own workflow.
std::optional<QString> workflowMemoryContextText(
    const std::vector<GeminiLiveWorkflowMemoryEntry>& entries,
    std::optional<GeminiLiveSessionWorkflowID> workflow);
QString workflowMemoryStatusText(
    const std::optional<QString>& memoryText, std::optional<GeminiLiveSessionWorkflowID> workflow);

QString recentTranscriptPromptText(const QString& transcript);
QString summaryTranscriptPromptText(const QString& transcript);
QString sessionDurationText(const std::optional<QDateTime>& startedAt, const QDateTime& now);
