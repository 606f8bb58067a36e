#include "LiveHandoff.h"

#include "FirstProjectStart.h"
#include "base/Localized.h"

using Status = GeminiLiveSessionStatus;
using Session = LiveHandoffFailure::Session;

Task<> LiveHandoff::run(OnboardingCompletionHandoff handoff, std::stop_token stop)
{
    const LiveSessionState& session = m_companion.session().state();
    const QString notStarted = localized("Live could not start. Check permissions and try again.");
    if (handoff == OnboardingCompletionHandoff::FirstProject && isBusy(session.status()))
        throw LiveHandoffFailure(endCurrentSessionText(), Session::Leave);
    if (!m_companion.liveMode().startLiveMode())
        throw LiveHandoffFailure(notStarted, Session::Leave);

    const Promise<bool> connection;
    const auto fail = [connection, notStarted](const QString& message) {
        connection.fail(
            LiveHandoffFailure(message.isEmpty() ? notStarted : message, Session::Stop));
    };
    // What ended before that belongs to an earlier session.
    bool hasBegun = session.isActive();
    const Observation observation = session.status.observeLater([&](const Status& status) {
        hasBegun |= status == Status::Connecting;
        if (status == Status::Connected) connection.resolve(true);
        if (!hasBegun) return;
        if (status == Status::Disconnected) fail(notStarted);
        if (status.kind == Status::Failed) fail(status.message.trimmed());
    });
    const Deadline deadline(m_clock, std::chrono::seconds(18), stop);
    try {
        co_await connection.result(deadline.token());
    } catch (const Cancelled&) {
        if (!deadline.hasPassed()) throw;
        throw LiveHandoffFailure(
            localized("Live took too long to start. Check your connection and try again."),
            Session::Stop);
    }
}
