#pragma once

#include "DelegatedRequest.h"
#include "LiveNativeContext.h"
#include "LiveScreenSharing.h"
#include "LiveSessionCompanion.h"
#include "analytics/QuillfernClientContext.h"
#include "challenges/ChallengeMilestoneManager.h"

// Hears the current connection, and takes what the model asks for to where it is shown or done.
class LiveClientEvents : public QuillfernLiveClientListener {
public:
    struct Actions {
        std::function<void(const QuillfernLiveClientError&)> connectionLost;
        std::function<void(std::optional<double> secondsLeft)> connectionEnding;
        std::function<void(const QString&)> resumptionHandleReceived;
        // What only the model has seen; nothing when it ended its turn without telling.
        std::function<void(const std::optional<GeminiLiveSessionContextSupplement>&)>
            supplementReceived;
    };

    LiveClientEvents(const LiveSessionState& state, LiveSessionCompanion& companion, Clock& clock,
        LiveConversation& conversation, const LiveScreenSharing& screen,
        LiveSessionDisplay& display, ChallengeMilestoneManager& challenges, LiveUsageTracker& usage,
        const QuillfernClientContext& clientContext, Actions actions);

    DelegatedRequest screenAnalysis;
    DelegatedRequest deepThinking;
    // The work of an earlier connection is no longer waited for.
    void forgetDelegatedWork();

    // Deep thinking has just written the plan; the model would only write it again.
    void suppressTodoPlanUpdatesForDeepThinkingHandoff();
    void endPlanHandoff() { m_planHandoff.cancel(); }

private:
    void onAudioData(const QByteArray& pcm16) override { m_conversation.handleModelAudio(pcm16); }
    void onInputTranscript(const QString& piece) override
    {
        m_conversation.handleInputTranscript(piece);
    }
    void onOutputTranscript(const QString& piece) override
    {
        m_conversation.handleOutputTranscript(piece);
    }
    void onModelProgress(GeminiLiveModelProgressKind kind) override
    {
        m_conversation.handleModelProgress(kind);
    }
    void onInterrupted() override;
    void onModelTurnComplete() override;
    void onError(const QuillfernLiveClientError& error) override
    {
        m_actions.connectionLost(error);
    }
    void onGoAway(std::optional<double> secondsLeft) override
    {
        m_actions.connectionEnding(secondsLeft);
    }
    void onSessionResumptionHandle(const QString& handle) override
    {
        m_actions.resumptionHandleReceived(handle);
    }

    void onGuideDirective(const GeminiQuillfernDirective& directive) override;
    void onTodoPlanDirective(const GeminiLiveTodoPlanDirective& directive) override;
    void onChallengeMilestoneDirective(const ChallengeMilestoneDirective& directive) override;
    void onAdaptiveBarQuickActionsDirective(
        const GeminiLiveAdaptiveBarQuickActionsDirective& directive) override;
    void onSessionContextSupplement(const GeminiLiveSessionContextSupplement& supplement) override
    {
        m_actions.supplementReceived(supplement);
    }
    Json onDeepScreenAnalysisRequest(const GeminiLiveDeepScreenAnalysisRequest& request) override;
    Json onDeepThinkingRequest(const GeminiLiveDeepThinkingRequest& request) override;
    void onUsageSnapshot(const GeminiLiveUsageSnapshot& snapshot) override;
    void onLatencyMetric(const QuillfernLiveLatencyMetric& metric) override;

    DelegatedRequest::Conditions conditions();
    Json recordToolCallReceived(const QString& toolName,
        std::optional<GeminiLiveDeepThinkingIntent> intent, Json response) const;

    const LiveSessionState& m_state;
    LiveSessionCompanion& m_companion;
    LiveConversation& m_conversation;
    const LiveScreenSharing& m_screen;
    LiveSessionDisplay& m_display;
    ChallengeMilestoneManager& m_challenges;
    LiveUsageTracker& m_usage;
    const QuillfernClientContext& m_clientContext;
    const Actions m_actions;
    DelayedAction m_planHandoff; // pending while the model's plans are dropped
};
