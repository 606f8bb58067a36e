#include "DelegatedRequest.h"

#include "base/Text.h"

using namespace std::chrono_literals;

namespace {
constexpr std::chrono::milliseconds cooldown = 2500ms;
}

const DelegatedRequest::Wording DelegatedRequest::screenAnalysis{
    "Detailed screen analysis", "analysis", "checking", "careful read", "analysis"};
const DelegatedRequest::Wording DelegatedRequest::deepThinking{
    "Detailed thinking", "thinking", "working", "deep-thinking request", "planning"};

std::optional<DelegatedRequest::Refusal> DelegatedRequest::begin(
    const QUuid& requestID, const Conditions& conditions, const std::function<bool()>& start)
{
    const auto cannotStart = [this](const char* status, const QString& reason) {
        return Refusal{
            status, QString::fromUtf8(m_wording.work) + " could not start because " + reason};
    };
    if (conditions.isOutputIgnored)
        return cannotStart(
            "model_output_ignored", "Live output is currently paused or suppressed.");
    if (!conditions.isConnected) return cannotStart("not_connected", "Live is not connected.");
    if (!conditions.hasScreenFrame)
        return cannotStart("no_frame",
            "no current screen frame is available. Tell the user you cannot read the screen yet "
            "and ask them to share or wait for the screen to update.");
    if (m_requestID)
        return Refusal{QString::fromUtf8(m_wording.shortName) + "_in_flight",
            fillFormat("%@ is already running. Tell the user you are still %@ and wait for that "
                       "result.",
                {m_wording.work, m_wording.waiting})};
    if (m_lastStartedAt && m_lastStartedAt->msecsTo(m_clock.now()) < cooldown.count())
        return Refusal{"cooldown",
            fillFormat("%@ was started too recently. Tell the user to wait a moment before trying "
                       "another %@.",
                {m_wording.work, m_wording.nextTry})};
    const auto lastStartedAt = std::exchange(m_lastStartedAt, m_clock.now());
    m_requestID = requestID;
    if (start()) return std::nullopt;
    finish(requestID);
    m_lastStartedAt = lastStartedAt;
    return cannotStart("coordinator_unavailable",
        fillFormat("the %@ coordinator is unavailable. Tell the user to try again.",
            {m_wording.coordinator}));
}
