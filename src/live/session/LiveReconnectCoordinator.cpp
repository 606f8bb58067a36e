#include "LiveReconnectCoordinator.h"

#include "base/Localized.h"
#include "live/providers/QuillfernLiveClient.h"

using namespace std::chrono_literals;

namespace {

constexpr std::chrono::milliseconds interruptionDelay = 3s;
constexpr double headroomSeconds = 15; // a connection is replaced this long before its end
constexpr int unstableRecoveryCount = 3;
constexpr auto stabilityTime = 45s;

}

LiveReconnectCoordinator::LiveReconnectCoordinator(Clock& clock, Actions actions)
    : m_actions(std::move(actions))
    , m_waiting(clock, [this] { reconnectNow(); })
    , m_stabilityReset(clock, [this] {
        if (!isUnderWay()) m_consecutiveRecoveries = 0;
    })
{
}

void LiveReconnectCoordinator::connectionLost(std::exception_ptr error)
{
    // A loss doesn't wait for the end that was announced.
    if (m_waiting.isPending()) return m_waiting.scheduleNoLaterThan(interruptionDelay);
    schedule(interruptionDelay, error);
}

void LiveReconnectCoordinator::connectionEnding(std::optional<double> secondsLeft)
{
    const double delay = std::max(1.0, secondsLeft.value_or(0) - headroomSeconds);
    schedule(secondsLeft ? std::chrono::milliseconds(qint64(delay * 1000)) : interruptionDelay, {});
}

void LiveReconnectCoordinator::schedule(std::chrono::milliseconds delay, std::exception_ptr error)
{
    if (isUnderWay()) return;
    m_stabilityReset.cancel();
    if (++m_consecutiveRecoveries < unstableRecoveryCount) return m_waiting.schedule(delay);
    if (!error)
        error = std::make_exception_ptr(
            QuillfernLiveClientError(localized("Live reconnect did not stabilize.")));
    m_actions.giveUp(error);
}

void LiveReconnectCoordinator::reconnectNow(std::function<void()> onDone)
{
    m_reconnect.start([this, onDone](std::stop_token stop) -> Task<> {
        co_await m_actions.reconnect(stop);
        if (onDone) onDone();
    });
}

void LiveReconnectCoordinator::cancel()
{
    m_waiting.cancel();
    m_reconnect.cancel();
}

void LiveReconnectCoordinator::reconnected()
{
    cancel(); // the job itself, which ends now; a loss from here on is a new one
    if (m_consecutiveRecoveries > 0) m_stabilityReset.schedule(stabilityTime);
}

void LiveReconnectCoordinator::reset()
{
    cancel();
    m_stabilityReset.cancel();
    m_consecutiveRecoveries = 0;
}
