#pragma once

#include "challenges/ChallengeRecord.h"
#include "live/values/LiveDirective.h"

// Shows what the live model puts up: the adaptive bar, or overlays where there is none. It follows
// LiveSessionState for everything else, and clears itself when the phase turns idle.
class LiveSessionDisplay {
public:
    virtual ~LiveSessionDisplay() = default;

    virtual void show(const LiveDirective& directive) = 0;
    // Takes over how far the plan on show is, where it is the same one. For a while after a plan
    // was drawn up, the model's own may not take its place. Returns the text of another plan, out
    // of sight, in which steps were ticked.
    virtual std::optional<QString> applyProgress(const GeminiLiveTodoPlan&) { return std::nullopt; }
    // A challenge that the model has started.
    virtual void showChallenge(const ChallengeRecord&) { }
    // One that the user has worked on. A talk that has hardly begun goes on there, unless it has a
    // project or plan of its own.
    virtual void goBackToChallenge(const ChallengeRecord&) { }

    // What the model is told of the current card and plan; none without one.
    virtual std::optional<QString> cardText() const = 0;
    virtual std::optional<QString> planText() const = 0;
};
