#pragma once

#include "base/Clock.h"
#include "base/JsonRecord.h"

#include <QUuid>

// Work that the live model has done outside the conversation, one piece at a time. The model learns
// at once whether it has begun.
class DelegatedRequest {
public:
    struct Wording {
        const char* work; // "Detailed thinking"
        const char* shortName; // as in the status "thinking_in_flight"
        const char* waiting; // what the user is told meanwhile
        const char* nextTry;
        const char* coordinator;
    };
    static const Wording screenAnalysis;
    static const Wording deepThinking;

    // What keeps it from starting, the first that holds.
    struct Conditions {
        bool isOutputIgnored = false;
        bool isConnected = true;
        bool hasScreenFrame = true;
    };
    // What the model is answered; none when the work may begin.
    struct Refusal {
        QString status;
        QString error;
    };

    DelegatedRequest(Clock& clock, const Wording& wording) : m_clock(clock), m_wording(wording) { }

    // `start` tells whether somebody does the work, who may have finished it at once.
    std::optional<Refusal> begin(
        const QUuid& requestID, const Conditions& conditions, const std::function<bool()>& start);
    bool isCurrent(const QUuid& requestID) const { return m_requestID == requestID; }
    void finish(const QUuid& requestID)
    {
        if (isCurrent(requestID)) m_requestID = std::nullopt;
    }
    // What still runs was asked for on a connection that is gone.
    void reset() { m_requestID = std::nullopt, m_lastStartedAt = std::nullopt; }

private:
    Clock& m_clock;
    const Wording& m_wording;
    std::optional<QUuid> m_requestID;
    std::optional<QDateTime> m_lastStartedAt;
};
