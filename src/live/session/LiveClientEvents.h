#pragma once

#include "LiveReconnectCoordinator.h"
#include "LiveSessionOpening.h"
#include "LiveSessionSummarizer.h"
#include "LiveTools.h"

// Hears the current connection, and tells each event to whom it concerns.
class LiveClientEvents : public QuillfernLiveClientListener {
public:
    LiveClientEvents(LiveSessionCompanion& companion, LiveUsageTracker& usage,
        LiveConversation& conversation, LiveTools& tools, DelegatedWork& deepThinking,
        LiveSessionOpening& opening, LiveReconnectCoordinator& reconnect,
        LiveSessionSummarizer& summarizer)
        : m_companion(companion)
        , m_usage(usage)
        , m_conversation(conversation)
        , m_tools(tools)
        , m_deepThinking(deepThinking)
        , m_opening(opening)
        , m_reconnect(reconnect)
        , m_summarizer(summarizer)
    {
    }

private:
    void onAudioData(const QByteArray& pcm16) override { m_conversation.handleModelAudio(pcm16); }
    void onInputTranscript(const QString& piece) override
    {
        m_conversation.handleInputTranscript(piece);
    }
    void onUtteranceStarted() override { m_conversation.handleUtteranceStart(); }
    void onUtteranceEnded(const QString& id) override { m_conversation.handleUtteranceEnd(id); }
    void onUtteranceTranscript(const QString& id, const QString& text) override
    {
        m_conversation.handleUtteranceTranscript(id, text);
    }
    void onOutputTranscript(const QString& piece) override
    {
        m_conversation.handleOutputTranscript(piece);
    }
    void onModelProgress(GeminiLiveModelProgressKind kind) override
    {
        m_conversation.handleModelProgress(kind);
    }
    void onInterrupted() override
    {
        if (m_conversation.handleInterruption()) m_deepThinking.endPlanProtection();
    }
    void onModelTurnComplete() override
    {
        if (!m_conversation.handleModelTurnComplete()) return;
        m_deepThinking.endPlanProtection();
        m_summarizer.supplementReceived(std::nullopt);
    }
    void onModelTurnEmpty() override { m_conversation.handleEmptyTurn(); }
    void onModelWorkGoesOn() override { m_conversation.handleWorkGoingOn(); }
    void onVideoFrameSent() override { m_conversation.handleSentPicture(); }

    void onError(const QuillfernLiveClientError& error) override
    {
        if (error.next == QuillfernLiveClientError::Next::OtherSetup) m_opening.noteRefusal();
        using Loss = LiveConversation::Loss;
        m_conversation.loseConnection(m_reconnect.isUnderWay() ? Loss::Announced : Loss::Sudden);
        m_reconnect.connectionLost(error);
    }
    void onAnswerFailed(const QString& reason) override
    {
        m_conversation.handleAnswerFailure(reason);
    }
    void onGoAway(std::optional<double> secondsLeft) override
    {
        m_opening.cancelStarterNudge();
        m_reconnect.connectionEnding(secondsLeft);
    }
    void onSessionResumptionHandle(const QString& handle) override
    {
        m_reconnect.setResumptionHandle(handle);
    }

    Json onToolCall(const LiveToolRequest& request) override { return m_tools.answer(request); }
    bool isOutputIgnored() const override { return m_conversation.isOutputIgnored(); }

    void onUsageSnapshot(const GeminiLiveUsageSnapshot& snapshot) override
    {
        m_usage.recordSnapshot(snapshot);
    }
    void onLatencyMetric(const QuillfernLiveLatencyMetric& metric) override
    {
        m_companion.onLatencyMetric(metric);
    }

    LiveSessionCompanion& m_companion;
    LiveUsageTracker& m_usage;
    LiveConversation& m_conversation;
    LiveTools& m_tools;
    DelegatedWork& m_deepThinking;
    LiveSessionOpening& m_opening;
    LiveReconnectCoordinator& m_reconnect;
    LiveSessionSummarizer& m_summarizer;
};
