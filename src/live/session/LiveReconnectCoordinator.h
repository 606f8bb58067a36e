#pragma once

#include "LiveConnection.h"
#include "LiveSessionState.h"
#include "LiveUsageTracker.h"
#include "base/DelayedAction.h"

// Whether a failed resumption is worth a fresh connection. Without a credential neither works.
bool shouldFallBackToFreshConnection(std::exception_ptr afterResumeError);

// Keeps a session alive over the loss of its connection: decides when it is replaced and by what,
// and when that has failed too often.
class LiveReconnectCoordinator {
public:
    struct Actions {
        // Whether somebody speaks on the present one, or is to be answered there.
        std::function<bool()> isConnectionNeeded;
        // Replaces the connection. With a handle the provider goes on where it was.
        std::function<Task<>(std::optional<QString> resumptionHandle, std::stop_token)> connect;
        std::function<void(bool isResumed)> reconnected;
        std::function<void(std::exception_ptr reason)> giveUp;
    };

    LiveReconnectCoordinator(
        LiveSessionState& state, const LiveUsageTracker& usage, Clock& clock, Actions actions);

    // By which the provider finds the conversation again.
    void setResumptionHandle(std::optional<QString> handle) { m_resumptionHandle = handle; }

    // These wait and reconnect, unless that is under way already.
    void connectionLost(const QuillfernLiveClientError& error);
    void connectionEnding(std::optional<double> secondsLeft);
    bool isUnderWay() const { return m_waiting.isPending() || m_reconnect.isRunning(); }
    // Without a delay, and uncounted; for developers.
    void forceReconnect(const QString& source, const LiveConnection* connection);

    // Forgets what is waiting or running, and takes back what it has told the user of that.
    void cancel();
    // Nothing of the last session counts any more.
    void reset();

private:
    void schedule(std::chrono::milliseconds delay, std::exception_ptr error);
    Task<> reconnect(std::stop_token stop);
    Task<std::exception_ptr> failureOfConnecting(
        std::optional<QString> handle, std::stop_token stop);
    void showNotice(const QString& text);
    QString providerTitle() const { return titleText(m_state.liveProvider()); }

    LiveSessionState& m_state;
    const LiveUsageTracker& m_usage;
    Clock& m_clock;
    const Actions m_actions;
    std::optional<QString> m_resumptionHandle;
    std::optional<QString> m_notice;
    bool m_isResumed = false; // the present connection
    int m_consecutiveRecoveries = 0;
    DelayedAction m_waiting;
    DelayedAction m_stabilityReset;
    TaskSlot m_reconnect;
};
