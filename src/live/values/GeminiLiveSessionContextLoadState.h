#pragma once

#include <QString>

// Compares the session instructions that the user wrote with those that the session works by.
struct GeminiLiveSessionContextLoadState {
    QString lastLoadedSessionContextText; // empty when none were applied

    bool hasUnappliedChanges(const QString& configuredText) const;
    // Whether a session must drop its instructions because the user emptied them.
    bool shouldResetAfterClearing(
        const QString& previousText, const QString& newText, bool isSessionActive) const;
    QString statusText(const QString& configuredText) const;

    bool operator==(const GeminiLiveSessionContextLoadState&) const = default;
};
