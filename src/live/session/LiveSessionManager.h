#pragma once

#include "IdleAutoEndCoordinator.h"
#include "LiveClientEvents.h"
#include "LiveRequests.h"
#include "LiveSessionReporter.h"
#include "LiveSetupText.h"
#include "LiveWorkflowMemory.h"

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
        QuillfernLiveProvider standardProvider = QuillfernLiveProvider::Gemini;
    };

    LiveSessionManager(Services services, LiveSessionInputs inputs, LiveSessionDisplay& display,
        LiveSessionCompanion& companion);
    ~LiveSessionManager();

    const LiveSessionState& state() const { return m_state; }

    // From the call that starts it, which the state tells a turn later.
    bool isRunning() const { return m_state.isActive() || m_start.isRunning(); }

    void start();
    void restartSession();
    void stop();
    void endSessionWithSummary();
    // Waits no longer for a summary. Afterwards the companion has heard all of the last session.
    void finishEndingSession();
    void discardSession(); // leaves no trace in the history
    void clearSessionSummary(); // and what was said in a session that has ended

    void setLivePaused(bool isPaused);
    void setMicrophoneMuted(bool isMuted) { m_conversation.setMicrophoneMuted(isMuted); }
    void setScreenLocked(bool isLocked);
    // The model sees the screen on which the user works.
    void shareScreen(quint32 number) { m_screen.moveTo(number); }
    // What the user must know, though it is not of the session.
    void showMessage(const std::optional<QString>& text) { m_state.showMessage(text, true); }
    // The user is there, though silent.
    void recordUserActivity();

    // Instructions, provider and language
    LiveSessionSettings& settings() { return m_settings; }
    const LiveSessionSettings& settings() const { return m_settings; }
    // Typed prompts, chips, next step and next card
    LiveRequests& requests() { return m_requests; }
    // What the companion does for the model
    DelegatedWork& screenAnalysis() { return m_screenAnalysis; }
    DelegatedWork& deepThinking() { return m_deepThinking; }
    const std::optional<QByteArray>& latestScreenAnalysisJPEGFrameData() const
    {
        return m_screen.latestScreenAnalysisJPEGFrameData();
    }
    LiveWorkflowMemory& workflowMemory() { return m_workflowMemory; }
    // What the next session is set up with
    LiveSetupText& setupText() { return m_setupText; }
    const LiveSetupText& setupText() const { return m_setupText; }

    // For developers
    void debugForceReconnect(const QString& source)
    {
        m_reconnect.forceReconnect(source, m_connection.get());
    }

private:
    enum class History { Record, Discard };

    // Start
    Task<> startLiveSession(std::stop_token stop);
    void resetForStart();
    Task<> startMicrophone(std::stop_token stop);
    void goLive(bool hasSetupContext);
    void cancelStart();

    // Connections
    void beginLiveConnection();
    Task<> connectReplacement(std::optional<QString> handle, std::stop_token stop);
    void completeReconnect(bool isResumed);
    void endSessionAfterReconnectExhaustion(std::exception_ptr reason);

    // End
    void askForSummary();
    void beginSummary();
    void finishSummary(const LiveSessionSummarizer::Result& result);
    void stopLiveSession(const QString& endReason, std::optional<QString> message, History history);
    void failSession(const std::exception& error);
    void tearDownLiveStreams();
    void recordEnd(const QString& endReason, History history);

    void setStatus(const GeminiLiveSessionStatus& status);

    const Services m_services;
    const LiveSessionInputs m_inputs;
    LiveSessionReporter m_companion;

    // Each uses those before it.
    LiveSessionState m_state;
    LiveSessionSettings m_settings;
    LiveUsageTracker m_usage;
    LiveVoice m_voice;
    LiveConversation m_conversation;
    LiveNativeContext m_context;
    LiveScreenSharing m_screen;
    LiveRequests m_requests;
    LiveSessionOpening m_opening;
    DelegatedWork m_screenAnalysis;
    DelegatedWork m_deepThinking;
    LiveWorkflowMemory m_workflowMemory;
    LiveSetupText m_setupText;
    LiveReconnectCoordinator m_reconnect;
    LiveSessionSummarizer m_summarizer;
    LiveTools m_tools;
    IdleAutoEndCoordinator m_idleAutoEnd;
    LiveClientEvents m_events;

    std::unique_ptr<LiveConnection> m_connection; // confirmed by the provider
    bool m_isNextConnectedSoundSuppressed = false;
    TaskSlot m_start;
    TaskSlot m_lastWords;
};
