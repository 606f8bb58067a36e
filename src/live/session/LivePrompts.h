#pragma once

#include "live/values/QuickActions.h"
#include "live/values/SessionStatus.h"

// The messages that the program itself sends to the live model. They begin with a tag in brackets:
// by it transcripts leave them out when the model reads them back, and the clients know what asks
// for no answer. The practice voice goes by the words behind it, too.

// What the program shows and knows at the moment, each as a text that is never empty.
struct LiveNativeState {
    QString card;
    QString plan;
    QString transcript;
    QString contextStatus;
    bool isPlanUnderWay = false;
};

// Goes ahead of a request and asks for no answer itself.
QString screenContextText(const QString& reason, const QString& applicationText);

QString nextStepRequestText(const LiveNativeState& state);
QString nextCardRequestText(const LiveNativeState& state);
QString adaptiveBarQuickActionPrompt(
    GeminiLiveAdaptiveBarQuickActionID id, const QString& label, const LiveNativeState& state);

// Open a session that was started from a guided template, or any other. With a plan under way it
// goes on with that.
QString guideStartRequestText(
    const QString& templateName, const QString& templateSlug, const LiveNativeState& state);
enum class WayToAnswer { Speaking, HoldingToTalk, Typing };
QString starterNudgeText(WayToAnswer way, bool isPlanUnderWay = false);

QString contextSupplementRequestText();

// What a fresh connection is told about the conversation so far.
QString reconnectContinuityText(const LiveNativeState& state);
