#pragma once

#include "DelayedAction.h"
#include "live/values/LiveProvider.h"
#include "live/values/SessionStatus.h"

// Decides when a lost connection is replaced, and when that has failed too often.
class LiveReconnectCoordinator {
public:
    struct Actions {
        std::function<Task<>(std::stop_token)> reconnect;
        std::function<void(std::exception_ptr reason)> giveUp;
    };

    LiveReconnectCoordinator(Clock& clock, Actions actions);

    // Waits and reconnects, unless that is under way already.
    void connectionLost(std::exception_ptr error);
    // The provider has announced the end of the connection.
    void connectionEnding(std::optional<double> secondsLeft);
    // At once, and uncounted. `onDone` tells that it came to an end.
    void reconnectNow(std::function<void()> onDone = {});

    // Forgets what is waiting or running.
    void cancel();
    // The running reconnect has succeeded.
    void reconnected();
    // Nothing of the last session counts any more.
    void reset();
    bool isUnderWay() const { return m_waiting.isPending() || m_reconnect.isRunning(); }

private:
    void schedule(std::chrono::milliseconds delay, std::exception_ptr error);

    Actions m_actions;
    int m_consecutiveRecoveries = 0;
    DelayedAction m_waiting;
    DelayedAction m_stabilityReset;
    TaskSlot m_reconnect;
};
