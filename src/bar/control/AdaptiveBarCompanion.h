#pragma once

#include "CompanionState.h"

// What the bar asks of the companion.
class AdaptiveBarCompanion {
public:
    virtual ~AdaptiveBarCompanion() = default;

    // From sign-in to sign-out. Before and afterwards the bar doesn't show itself.
    virtual bool isStarted() const = 0;

    virtual const CompanionState& state() const = 0;

    // Questions about the screen
    virtual bool canAskScreenQuestion() const = 0;
    virtual void askScreenQuestion(const QString& question) = 0;
    virtual void startScreenQuestionThread() = 0;

    // The live session
    virtual void startLiveMode() = 0; // in the selected project
    virtual void startQuickLiveMode() = 0; // in a new one
    virtual void stopSession() = 0;
    virtual void setListeningActive(bool isActive, const QString& source) = 0;
    virtual void summarizeAndEndSession() = 0;
    virtual bool canDiscardSessionWithoutSummary() const = 0;
    virtual void discardSessionWithoutSummary() = 0;

    virtual void openProjectsWebPage() = 0;
};
