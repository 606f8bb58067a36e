#pragma once

#include "live/inputs/screen/SharedScreen.h"
#include "live/values/GeminiQuillfernDirective.h"
#include "live/values/SessionStatus.h"
#include "live/values/TodoPlan.h"
#include "memory/GeminiLiveTranscriptEntry.h"

enum class TranscriptPanel { Show, Leave };

// Shows what a live session does and says, where no adaptive bar does.
class GeminiQuillfernOverlayManager {
public:
    virtual ~GeminiQuillfernOverlayManager() = default;

    virtual void resetState() = 0;
    virtual void hideTranscriptPanel() = 0;
    virtual void hideActionPanel() = 0;
    virtual void updateSharedScreen(const std::optional<SharedScreen>& screen) = 0;
    virtual void updateInteractionPhase(
        GeminiLiveInteractionPhase phase, TranscriptPanel panel) = 0;
    virtual void updateTranscriptEntries(const std::vector<GeminiLiveTranscriptEntry>& entries) = 0;
    virtual void apply(const GeminiQuillfernDirective& directive) = 0;
    // The visible card as text.
    virtual std::optional<QString> actionCardSummaryText() const = 0;
};

class GeminiLiveTodoOverlayManager {
public:
    virtual ~GeminiLiveTodoOverlayManager() = default;

    virtual void hide() = 0;
    virtual void updateSharedScreen(const std::optional<SharedScreen>& screen) = 0;
    virtual void apply(const GeminiLiveTodoPlanDirective& directive) = 0;
    virtual std::optional<GeminiLiveTodoPlan> currentPlan() const = 0;
};
