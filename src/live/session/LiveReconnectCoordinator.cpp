#include "LiveReconnectCoordinator.h"

#include "base/Failure.h"
#include "base/Localized.h"

#include <cmath>

using namespace std::chrono_literals;

namespace {

constexpr std::chrono::milliseconds interruptionDelay = 3s;
constexpr double headroomSeconds = 15; // a connection is replaced this long before its end
constexpr std::chrono::milliseconds longestWaitForAnswer = 10s; // of that
constexpr int unstableRecoveryCount = 3;
constexpr auto stabilityTime = 45s;

std::exception_ptr unstableError()
{
    return std::make_exception_ptr(
        QuillfernLiveClientError(localized("Live reconnect did not stabilize.")));
}

QString textOf(std::exception_ptr failure)
{
    try {
        std::rethrow_exception(failure);
    } catch (const std::exception& error) {
        return loggedFailureText(error);
    }
}

}

bool shouldFallBackToFreshConnection(std::exception_ptr afterResumeError)
{
    try {
        std::rethrow_exception(afterResumeError);
    } catch (const Cancelled&) {
        return false;
    } catch (const LiveSessionTokenProviderError&) {
        return false;
    } catch (const std::exception&) {
        return true;
    }
}

LiveReconnectCoordinator::LiveReconnectCoordinator(
    LiveSessionState& state, const LiveUsageTracker& usage, Clock& clock, Actions actions)
    : m_state(state)
    , m_usage(usage)
    , m_clock(clock)
    , m_actions(std::move(actions))
    , m_waiting(clock,
          [this] { m_reconnect.start([this](std::stop_token stop) { return reconnect(stop); }); })
    , m_stabilityReset(clock, [this] {
        if (!isUnderWay()) m_consecutiveRecoveries = 0;
    })
{
}

void LiveReconnectCoordinator::connectionLost(const QuillfernLiveClientError& error)
{
    if (!m_state.isConnected()) return;
    const QString message = QString::fromUtf8(error.what());
    if (m_isResumed
        && (message.contains("code: 1007", Qt::CaseInsensitive)
            || message.contains("invalid argument", Qt::CaseInsensitive))) {
        qInfo("⚠️ %s resumed connection closed with invalid argument; clearing resumption handle "
              "and retrying fresh. error=%s",
            qPrintable(providerTitle()), qPrintable(message));
        m_resumptionHandle = std::nullopt;
    }
    showNotice(localized("Live connection interrupted. Reconnecting automatically."));
    // A loss doesn't wait for the end that was announced.
    if (m_waiting.isPending()) return m_waiting.scheduleNoLaterThan(interruptionDelay);
    schedule(interruptionDelay, std::make_exception_ptr(error));
}

void LiveReconnectCoordinator::connectionEnding(std::optional<double> secondsLeft)
{
    if (!m_state.isActive()) return;
    if (secondsLeft && !std::isfinite(*secondsLeft)) secondsLeft = std::nullopt;
    std::chrono::milliseconds delay = interruptionDelay;
    QString when;
    if (secondsLeft) {
        const double seconds = std::clamp(*secondsLeft, 0.0, 86400.0);
        delay = std::chrono::milliseconds(qint64(std::max(1.0, seconds - headroomSeconds) * 1000));
        when = localizedFormat(" in about %d seconds", {QString::number(int(seconds))});
        qInfo("ℹ️ %s goAway received time_left_seconds=%s; scheduling reconnect with headroom.",
            qPrintable(providerTitle()), Json(seconds).dump().c_str());
    } else {
        qInfo("ℹ️ %s goAway received without time_left; scheduling reconnect with interruption "
              "delay.",
            qPrintable(providerTitle()));
    }
    const char* const format =
        localizable("The Live provider is rotating this connection%@. Reconnecting automatically.");
    showNotice(localizedFormat(format, {when}));
    schedule(delay, unstableError());
}

void LiveReconnectCoordinator::schedule(std::chrono::milliseconds delay, std::exception_ptr error)
{
    if (isUnderWay()) return;
    m_stabilityReset.cancel();
    if (++m_consecutiveRecoveries < unstableRecoveryCount) return m_waiting.schedule(delay);
    qInfo("⚠️ %s reconnect attempt type: gave_up, error: %s", qPrintable(providerTitle()),
        qPrintable(textOf(error)));
    m_actions.giveUp(error);
}

Task<> LiveReconnectCoordinator::reconnect(std::stop_token stop)
{
    // Before the handle is looked at, for only a newer one knows of the answer.
    constexpr std::chrono::milliseconds step = 100ms;
    for (auto left = longestWaitForAnswer / step; left > 0 && m_actions.isConnectionNeeded();
        --left)
        co_await m_clock.sleep(step, stop);

    const bool canResume = traitsOf(m_state.liveProvider()).resumesHandsFree
        || m_state.listeningMode() != GeminiLiveListeningMode::HandsFree;
    if (m_resumptionHandle && !canResume) {
        qInfo("ℹ️ %s skipping session resumption because hands-free audio cannot resume safely; "
              "reconnecting fresh with saved continuity context.",
            qPrintable(providerTitle()));
        m_resumptionHandle = std::nullopt;
    }

    std::exception_ptr failure;
    bool isFresh = !m_resumptionHandle;
    if (!isFresh) {
        qInfo("ℹ️ %s reconnect attempt type: resume", qPrintable(providerTitle()));
        failure = co_await failureOfConnecting(m_resumptionHandle, stop);
        isFresh = failure && shouldFallBackToFreshConnection(failure);
        if (isFresh)
            showNotice(localized("Gemini Live resume failed. Starting a fresh Live connection."));
    }
    if (isFresh) {
        qInfo("ℹ️ %s reconnect attempt type: fresh", qPrintable(providerTitle()));
        failure = co_await failureOfConnecting(std::nullopt, stop);
    }

    cancel(); // this job, which ends now: a loss from here on is a new one
    if (failure) {
        m_actions.giveUp(failure);
    } else {
        if (m_consecutiveRecoveries > 0) m_stabilityReset.schedule(stabilityTime);
        m_isResumed = m_resumptionHandle.has_value();
        m_actions.reconnected(m_isResumed);
    }
}

Task<std::exception_ptr> LiveReconnectCoordinator::failureOfConnecting(
    std::optional<QString> handle, std::stop_token stop)
{
    try {
        co_await m_actions.connect(handle, stop);
    } catch (const Cancelled&) {
        if (stop.stop_requested()) throw;
        co_return unstableError(); // the wait for a credential was given up
    } catch (const std::exception&) {
        co_return std::current_exception();
    }
    co_return nullptr;
}

void LiveReconnectCoordinator::forceReconnect(
    const QString& source, const LiveConnection* connection)
{
    const auto ignore = [](const QString& reason) {
        qInfo("⚠️ Gemini Live debug force reconnect ignored: %s", qPrintable(reason));
    };
    if (!traitsOf(m_state.liveProvider()).resumesSessions)
        return ignore("current provider is " + nameOf(m_state.liveProvider()));
    if (!m_state.isConnected()) return ignore("status is " + m_state.status().titleText());
    if (isUnderWay()) return ignore("a reconnect is already scheduled.");
    const QString sessionID = m_usage.sessionID().value_or("nil");
    qInfo("ℹ️ Gemini Live debug force reconnect requested source=%s session_id=%s "
          "has_resumption_handle=%s connection_id=%s",
        qPrintable(source), qPrintable(sessionID), m_resumptionHandle ? "true" : "false",
        qPrintable(connection->id));
    m_reconnect.start([this, source, sessionID](std::stop_token stop) -> Task<> {
        co_await reconnect(stop);
        qInfo("ℹ️ Gemini Live debug force reconnect completed source=%s session_id=%s "
              "final_status=%s",
            qPrintable(source), qPrintable(sessionID), qPrintable(m_state.status().titleText()));
    });
}

void LiveReconnectCoordinator::cancel()
{
    m_waiting.cancel();
    m_reconnect.cancel();
    const auto notice = std::exchange(m_notice, std::nullopt);
    if (notice && notice == m_state.lastErrorMessage()) m_state.showMessage(std::nullopt);
}

void LiveReconnectCoordinator::showNotice(const QString& text)
{
    m_notice = text;
    m_state.showMessage(text);
}

void LiveReconnectCoordinator::reset()
{
    cancel();
    m_stabilityReset.cancel();
    m_isResumed = false;
    m_consecutiveRecoveries = 0;
}
