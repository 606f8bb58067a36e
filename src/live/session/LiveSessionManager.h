#pragma once

#include "IdleAutoEndCoordinator.h"
#include "LiveClientEvents.h"
#include "LiveConnection.h"
#include "LiveReconnectCoordinator.h"
#include "LiveRequests.h"
#include "LiveSessionOpening.h"
#include "LiveSessionReporter.h"
#include "LiveSessionSummarizer.h"
#include "backend/GeminiScreenAnalysis.h"

// The live voice session, one at a time: starts and stops it, keeps it alive over lost connections,
// and ends it with a summary. Its duties have classes of their own; here they meet.
class LiveSessionManager {
public:
    using MakeClient = std::function<std::unique_ptr<QuillfernLiveClient>(
        QuillfernLiveProvider, QuillfernLiveClientSetup)>;
    struct Services {
        MakeClient makeClient;
        LiveSessionSummarizer::Service summarize; // may be unset
        ChallengeMilestoneManager& challenges;
        const QuillfernClientContext& clientContext;
        Settings& settings;
        Clock& clock;
    };

    LiveSessionManager(Services services, LiveSessionInputs inputs, LiveSessionDisplay& display,
        LiveSessionCompanion& companion);
    ~LiveSessionManager();

    const LiveSessionState& state() const { return m_state; }

    // Begins what the model of the next connection is told.
    std::optional<QString> oneTimeOpeningPrefixForNextSessionContextText;

    void start();
    void restartSession();
    void stop();
    void endSessionWithSummary();
    void discardSession(); // leaves no trace in the history
    void clearSessionSummary();

    void applySessionContext(const QString& text,
        std::optional<GeminiLiveSessionWorkflowID> workflow = {},
        const LiveSessionSettings::SourceTemplate& source = {});
    void setCanSelectOpenAIRealtimeProvider(bool canSelect);
    void selectLiveProvider(QuillfernLiveProvider provider);
    void setResponseLanguagePreference(GeminiResponseLanguagePreference preference);
    GeminiResolvedResponseLanguage resolvedResponseLanguage() const
    {
        return m_settings.resolvedResponseLanguage(m_inputs.preferredLanguages());
    }

    void setLivePaused(bool isPaused);
    void setMicrophoneMuted(bool isMuted) { m_conversation.setMicrophoneMuted(isMuted); }
    void recordUserActivity();

    // Typed prompts, chips, next step and next card
    LiveRequests& requests() { return m_requests; }

    // The model's requests for careful work, while the coordinator does it
    bool isDelegatedScreenAnalysisCurrent(const QUuid& requestID) const;
    bool isDelegatedDeepThinkingCurrent(const QUuid& requestID) const;
    void finishDelegatedScreenAnalysis(const QUuid& requestID)
    {
        m_events.screenAnalysis.finish(requestID);
    }
    void finishDelegatedDeepThinking(const QUuid& requestID)
    {
        m_events.deepThinking.finish(requestID);
    }
    bool sendDelegatedScreenAnalysisStatus(const QString& text)
    {
        return m_requests.sendDelegatedStatus("[quillfern delegated screen analysis status]", text);
    }
    bool sendDelegatedDeepThinkingStatus(const QString& text)
    {
        return m_requests.sendDelegatedStatus("[quillfern delegated deep thinking status]", text);
    }
    bool sendDelegatedScreenAnalysisResult(
        const QString& question, const GeminiScreenAnalysisResult& result, bool isModelRequested);
    void updateDelegatedDeepThinkingProgress(
        AdaptiveBarDeepThinkingProgressPhase phase, const QUuid& requestID);
    void suppressTodoPlanUpdatesForDeepThinkingHandoff()
    {
        m_events.suppressTodoPlanUpdatesForDeepThinkingHandoff();
    }
    const std::optional<QByteArray>& latestScreenAnalysisJPEGFrameData() const
    {
        return m_screen.latestScreenAnalysisJPEGFrameData();
    }

    void clearWorkflowMemoryEntries(bool notify);
    void mergeWorkflowMemoryEntries(const std::vector<GeminiLiveWorkflowMemoryEntry>& entries);

    // For developers
    void debugForceReconnect(const QString& source)
    {
        m_reconnect.forceReconnect(source, m_connection.get());
    }
    // What a new session would be set up with.
    QuillfernLiveClientSetup nextSetup() const;

private:
    enum class History { Record, Discard };

    // Start and stop
    Task<> startLiveSession(std::stop_token stop);
    void resetForStart();
    Task<> startMicrophone(std::stop_token stop);
    void goLive(bool hasSetupContext);
    void cancelStart();
    void stopLiveSession(const QString& endReason, std::optional<QString> message, History history);
    void tearDownLiveStreams();
    void failSession(const std::exception& error);
    void handleProviderChange();
    void setStatus(const GeminiLiveSessionStatus& status);
    void handOverSessionHistoryEntry(const QString& endReason);
    void recordUsageSessionEnded(const QString& endReason);

    // Connections
    QuillfernLiveClientSetup clientSetup(const std::optional<QString>& contextText,
        std::optional<GeminiLiveSessionWorkflowID> workflow) const;
    std::optional<QString> setupContextText(const std::optional<QString>& openingPrefix) const;
    QString composedSessionInstructionsText() const;
    Task<> connectReplacement(std::optional<QString> handle, std::stop_token stop);
    void completeReconnect();
    void beginLiveConnection();
    void returnOpeningPrefix();
    void endSessionAfterReconnectExhaustion(std::exception_ptr reason);
    void syncMicrophoneMuteWithListeningState();

    // Summary
    void beginSummary();
    void finishSummary(const LiveSessionSummarizer::Result& result);
    void applyWorkflowMemoryUpdate(const GeminiLiveSessionSummary& summary);

    const Services m_services;
    const LiveSessionInputs m_inputs;
    LiveSessionReporter m_companion;

    LiveSessionState m_state;
    LiveSessionSettings m_settings;
    LiveUsageTracker m_usage;
    LiveConversation m_conversation;
    LiveNativeContext m_context;
    LiveScreenSharing m_screen;
    LiveRequests m_requests;
    LiveSessionOpening m_opening;
    LiveClientEvents m_events;
    LiveReconnectCoordinator m_reconnect;
    LiveSessionSummarizer m_summarizer;
    IdleAutoEndCoordinator m_idleAutoEnd;

    std::unique_ptr<LiveConnection> m_connection; // confirmed by the provider
    std::optional<QString> m_prefixOfStart; // goes back when the start comes to nothing
    bool m_isNextConnectedSoundSuppressed = false;
    TaskSlot m_start;
};
