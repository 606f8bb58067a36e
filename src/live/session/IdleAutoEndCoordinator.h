#pragma once

#include "base/Clock.h"

// Ends a live session that nobody uses, after a countdown.
class IdleAutoEndCoordinator {
public:
    struct Rules {
        std::function<bool()> isSessionActive;
        std::function<bool()> isBusy; // answering, or being spoken to
        std::function<void()> onIdleTimeout;
        // The seconds left while the countdown runs; none when it has ended.
        std::function<void(std::optional<int>)> onWarningRemainingSecondsChanged;
    };

    IdleAutoEndCoordinator(Clock& clock, Rules rules)
        : m_clock(clock)
        , m_rules(std::move(rules)) { }

    // Starts the full time anew, as every activity of the user does.
    void schedule();
    void stop();

private:
    Task<> run(std::stop_token stop);
    std::chrono::milliseconds idleTime() const;
    void endWarning();

    Clock& m_clock;
    Rules m_rules;
    QDateTime m_lastActivity;
    bool m_isWarning = false;
    bool m_isCountdownOver = false; // it comes once after each activity
    TaskSlot m_timer; // one for all activities: each only moves m_lastActivity
};
