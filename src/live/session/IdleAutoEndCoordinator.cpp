#include "IdleAutoEndCoordinator.h"

using namespace std::chrono_literals;

namespace {
constexpr std::chrono::milliseconds idleLimit = 900s;
constexpr std::chrono::milliseconds warningStart = 870s;
}

void IdleAutoEndCoordinator::schedule()
{
    m_lastActivity = m_clock.now();
    m_isCountdownOver = false;
    endWarning();
    if (!m_timer.isRunning()) m_timer.start([this](std::stop_token stop) { return run(stop); });
}

void IdleAutoEndCoordinator::stop()
{
    m_timer.cancel();
    endWarning();
}

Task<> IdleAutoEndCoordinator::run(std::stop_token stop)
{
    for (;;) {
        const auto idle = idleTime();
        const bool isActive = m_rules.isSessionActive();
        if (idle < warningStart) {
            co_await m_clock.sleep(warningStart - idle, stop);
        } else if (idle < idleLimit) {
            if (m_isCountdownOver || !isActive || m_rules.isBusy()) {
                m_isCountdownOver = true;
                endWarning();
                co_await m_clock.sleep(idleLimit - idle, stop);
            } else {
                // Sleepers wake a little late: the second that has begun counts whole.
                const auto left = std::chrono::ceil<std::chrono::seconds>(idleLimit - idle);
                m_isWarning = true;
                m_rules.onWarningRemainingSecondsChanged(int(left.count()));
                co_await m_clock.sleep(idleLimit - idle - (left - 1s), stop);
            }
        } else {
            endWarning();
            if (!isActive) co_return;
            if (!m_rules.isBusy()) break;
            schedule();
        }
    }
    m_rules.onIdleTimeout(); // stops this job
}

std::chrono::milliseconds IdleAutoEndCoordinator::idleTime() const
{
    return std::chrono::milliseconds(m_lastActivity.msecsTo(m_clock.now()));
}

void IdleAutoEndCoordinator::endWarning()
{
    if (std::exchange(m_isWarning, false)) m_rules.onWarningRemainingSecondsChanged(std::nullopt);
}
