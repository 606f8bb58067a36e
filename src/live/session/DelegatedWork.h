#pragma once

#include "LiveConversation.h"
#include "live/values/DeepThinking.h"

#include <QUuid>

// Work that the live model has done outside the conversation, one piece at a time. The model learns
// at once whether it has begun, and later what came of it, if need be on another connection.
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

    // For whoever does the work. True when the talk still waits for it.
    bool finish(const QUuid& requestID);
    bool isUnderWay() const { return m_requestID.has_value(); }
    bool isCurrent(const QUuid& requestID) const
    {
        return m_state.isActive() && m_requestID == requestID;
    }
    void showProgress(AdaptiveBarDeepThinkingProgressPhase phase, const QUuid& requestID);
    // These tell whether the text was sent, or is kept for the next connection. The model answers
    // both, but only a result cuts off what it is saying.
    bool sendStatus(const QString& text);
    bool sendResult(const QString& text);
    void sendKept();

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
    // What still runs was asked for in a talk that is over.
    void forget() { m_requestID = std::nullopt, m_lastStartedAt = std::nullopt, m_kept.clear(); }

private:
    bool send(std::function<void()> tell); // or keeps it

    const LiveSessionState& m_state;
    Clock& m_clock;
    LiveConversation& m_conversation;
    const Kind& m_kind;
    std::optional<QUuid> m_requestID;
    std::optional<QDateTime> m_lastStartedAt;
    std::vector<std::function<void()>> m_kept;
    DelayedAction m_planProtection;
};
