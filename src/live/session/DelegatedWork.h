#pragma once

#include "LiveConversation.h"
#include "live/values/DeepThinking.h"

#include <QUuid>

// Work that the live model has done outside the conversation, one piece at a time. The model learns
// at once whether it has begun, and later what came of it.
class DelegatedWork {
public:
    struct Kind {
        const char* work; // "Detailed thinking"
        const char* shortName; // as in the status "thinking_in_flight"
        const char* waiting; // what the user is told meanwhile
        const char* nextTry;
        const char* coordinator;
        const char* statusTag;
        bool writesPlan; // by itself, so that the model need not
    };
    static const Kind screenAnalysis;
    static const Kind deepThinking;

    DelegatedWork(const LiveSessionState& state, Clock& clock, LiveConversation& conversation,
        const Kind& kind);

    // For whoever does the work. True when the model still waits for it.
    bool finish(const QUuid& requestID);
    bool isCurrent(const QUuid& requestID) const
    {
        return m_state.isConnected() && m_requestID == requestID;
    }
    void showProgress(AdaptiveBarDeepThinkingProgressPhase phase, const QUuid& requestID);
    // These tell whether the text was sent. The model doesn't answer a status.
    bool sendStatus(const QString& text);
    bool sendResult(const QString& text);

    // What the model is answered; none when the work has begun. `begin` tells whether somebody
    // does it, who may have finished already.
    struct Refusal {
        QString status;
        QString error;
    };
    std::optional<Refusal> request(
        const QUuid& requestID, bool hasScreenFrame, const std::function<bool()>& begin);

    // Whether the result has just written the plan; the model may tick its steps, but would else
    // only write it again.
    bool hasJustWrittenPlan() const { return m_planProtection.isPending(); }
    void endPlanProtection() { m_planProtection.cancel(); }
    // What still runs was asked for on a connection that is gone.
    void forget() { m_requestID = std::nullopt, m_lastStartedAt = std::nullopt; }

private:
    const LiveSessionState& m_state;
    Clock& m_clock;
    LiveConversation& m_conversation;
    const Kind& m_kind;
    std::optional<QUuid> m_requestID;
    std::optional<QDateTime> m_lastStartedAt;
    DelayedAction m_planProtection;
};
