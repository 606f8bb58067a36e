#include "DelegatedWork.h"

#include "base/Text.h"

using namespace std::chrono_literals;
using Phase = GeminiLiveInteractionPhase;
using Progress = AdaptiveBarDeepThinkingProgressPhase;

namespace {
constexpr std::chrono::milliseconds cooldown = 2500ms;
constexpr auto planProtectionTime = 20s;
}

const DelegatedWork::Kind DelegatedWork::screenAnalysis{"Detailed screen analysis", "analysis",
    "checking", "careful read", "analysis", "[quillfern delegated screen analysis status]", false};
const DelegatedWork::Kind DelegatedWork::deepThinking{"Detailed thinking", "thinking", "working",
    "deep-thinking request", "planning", "[quillfern delegated deep thinking status]", true};

DelegatedWork::DelegatedWork(
    const LiveSessionState& state, Clock& clock, LiveConversation& conversation, const Kind& kind)
    : m_state(state)
    , m_clock(clock)
    , m_conversation(conversation)
    , m_kind(kind)
    , m_planProtection(clock, [] { })
{
}

std::optional<DelegatedWork::Refusal> DelegatedWork::request(
    const QUuid& requestID, bool hasScreenFrame, const std::function<bool()>& begin)
{
    const auto cannotStart = [this](const char* status, const QString& reason) {
        return Refusal{
            status, QString::fromUtf8(m_kind.work) + " could not start because " + reason};
    };
    if (!m_conversation.acceptOutput())
        return cannotStart(
            "model_output_ignored", "Live output is currently paused or suppressed.");
    if (!m_state.isConnected()) return cannotStart("not_connected", "Live is not connected.");
    if (!hasScreenFrame)
        return cannotStart("no_frame",
            "no current screen frame is available. Tell the user you cannot read the screen yet "
            "and ask them to share or wait for the screen to update.");
    if (m_requestID)
        return Refusal{QString::fromUtf8(m_kind.shortName) + "_in_flight",
            fillFormat("%@ is already running. Tell the user you are still %@ and wait for that "
                       "result. When it has come, call this again if their question is still "
                       "open.",
                {m_kind.work, m_kind.waiting})};
    if (m_lastStartedAt && m_lastStartedAt->msecsTo(m_clock.now()) < cooldown.count())
        return Refusal{"cooldown",
            fillFormat("%@ was started too recently. Tell the user to wait a moment before trying "
                       "another %@.",
                {m_kind.work, m_kind.nextTry})};

    const auto lastStartedAt = std::exchange(m_lastStartedAt, m_clock.now());
    m_requestID = requestID;
    if (begin()) {
        if (isCurrent(requestID)) m_conversation.showProgress(Phase::Thinking);
        return std::nullopt;
    }
    finish(requestID);
    m_lastStartedAt = lastStartedAt;
    return cannotStart("coordinator_unavailable",
        fillFormat("the %@ coordinator is unavailable. Tell the user to try again.",
            {m_kind.coordinator}));
}

bool DelegatedWork::finish(const QUuid& requestID)
{
    const bool wasCurrent = isCurrent(requestID);
    if (m_requestID == requestID) m_requestID = std::nullopt;
    return wasCurrent;
}

void DelegatedWork::showProgress(Progress phase, const QUuid& requestID)
{
    if (!m_state.isConnected() || !isCurrent(requestID)) return;
    if (phase == Progress::Done || phase == Progress::Failed)
        m_conversation.waitOn();
    else
        m_conversation.showProgress(
            phase == Progress::Searching || phase == Progress::ReadingSources ? Phase::Searching
                                                                              : Phase::Thinking);
}

bool DelegatedWork::sendStatus(const QString& text)
{
    const QString status = text.trimmed();
    return !status.isEmpty() && send([this, status] {
        m_conversation.client()->sendText(QString::fromUtf8(m_kind.statusTag) + "\n" + status);
    });
}

bool DelegatedWork::sendResult(const QString& text)
{
    return !text.isEmpty() && send([this, text] {
        m_conversation.userActed();
        m_conversation.beginRequest(LiveConversation::RunningAnswer::CutOff);
        m_conversation.client()->sendText(text);
        if (m_kind.writesPlan) m_planProtection.schedule(planProtectionTime);
    });
}

bool DelegatedWork::send(std::function<void()> tell)
{
    if (!m_state.isActive()) return false;
    m_kept.push_back(std::move(tell));
    if (m_conversation.hasConnection()) sendKept();
    return true;
}

void DelegatedWork::sendKept()
{
    for (const auto& tell : std::exchange(m_kept, {})) tell();
}
