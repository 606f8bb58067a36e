#pragma once

#include "DelegatedThinking.h"
#include "GuidedProjects.h"
#include "LiveListening.h"
#include "ScreenQuestions.h"
#include "backend/WorkingSessionSummaryClient.h"

// Builds and owns what the program does for its user, and joins it: the live session, the bar and
// the stored data. Each duty has a class of its own, handed out below. They come in the order in
// which they are built, and none knows a later one.
class CompanionManager : public AdaptiveBarCompanion,
                         public LiveSessionDisplay,
                         public LiveSessionCompanion {
public:
    explicit CompanionManager(CompanionSurroundings surroundings);

    // Does nothing while nobody is signed in. To be called after each sign-in.
    void start();
    void stop();
    void signOut();
    // For developers. The user stays signed in.
    void clearAllUserData();
    // For the end of the program: sends what is not stored yet, for three seconds at most.
    Task<> finish(std::stop_token stop);

    const CompanionState& state() const override { return m_state; }
    CompanionMemory& memory() { return m_memory; }
    CompanionStorage& storage() { return m_storage; }
    LiveSessionManager& session() { return m_session; }
    GeminiLiveShortcutMonitor& shortcuts() { return m_shortcuts; }
    EventTracker& events() { return m_events; }
    AdaptiveBarManager& bar() { return m_bar; }
    AdaptiveBarWindowManager& barWindows() { return *m_barWindows; }
    CompanionPermissions& permissions() { return m_permissions; }
    SessionRecorder& recorder() { return m_recorder; }
    CompanionProjects& projects() { return m_projects; }
    LiveMode& liveMode() { return m_liveMode; }
    LiveListening& listening() { return m_listening; }
    ScreenQuestions& screenQuestions() { return m_screenQuestions; }
    ProjectPlanning& planning() { return m_planning; }
    GuidedProjects& guidedProjects() { return m_guidedProjects; }

    // For the bar
    bool isStarted() const override { return m_isStarted; }
    bool canAskScreenQuestion() const override { return m_screenQuestions.canAskScreenQuestion(); }
    void askScreenQuestion(const QString& question) override
    {
        m_screenQuestions.askScreenQuestion(question);
    }
    void startScreenQuestionThread() override { m_screenQuestions.startScreenQuestionThread(); }
    void startLiveMode() override
    {
        startRefreshed([this] { m_liveMode.startLiveMode(); });
    }
    // The same, and takes up a challenge that rests. Where the news of other computers are still to
    // come it is left, or what was done there would be undone.
    void continueProject()
    {
        startRefreshed([this] {
            const bool hasNews = !m_storage.bootstrap().isRefreshing();
            m_liveMode.startLiveMode(LiveMode::WhenRunning::Refuse,
                hasNews ? m_memory.atWork.selection() : std::nullopt);
        });
    }
    void startQuickLiveMode() override
    {
        startRefreshed([this] { m_liveMode.startQuickLiveMode(); });
    }
    void stopSession() override { m_liveMode.stopSession(); }
    void setListeningActive(bool isActive, const QString& source) override
    {
        m_listening.setListeningActive(isActive, source);
    }
    void summarizeAndEndSession() override { m_liveMode.summarizeAndEndSession(); }
    bool canDiscardSessionWithoutSummary() const override
    {
        return m_liveMode.canDiscardSessionWithoutSummary();
    }
    void discardSessionWithoutSummary() override { m_liveMode.discardSessionWithoutSummary(); }
    void openProjectsWebPage() override;

private:
    // For the live session
    void show(const LiveDirective& directive) override;
    std::optional<QString> applyProgress(const GeminiLiveTodoPlan& plan) override;
    void showChallenge(const ChallengeRecord& challenge) override;
    void goBackToChallenge(const ChallengeRecord& challenge) override;
    std::optional<QString> cardText() const override;
    std::optional<QString> planText() const override;
    Task<> lookForNews(std::stop_token stop) override;
    std::optional<QString> userProfileText() const override;
    std::optional<QString> workingContextText() const override;
    SessionInstructions instructions() const override;
    QString projectNotes() const override;
    std::optional<QString> objectionTo(const GeminiLiveDeepThinkingRequest& request) const override;
    bool begin(const GeminiLiveDeepScreenAnalysisRequest& request) override;
    bool begin(const GeminiLiveDeepThinkingRequest& request) override;
    void onUsageEvent(const QString& name, const Json& properties) override;
    void onLatencyMetric(const QuillfernLiveLatencyMetric& metric) override;
    void onSessionHistoryEntry(const GeminiLiveSessionHistoryEntry& entry) override;
    void onWorkflowMemoryEntriesChanged(
        const std::vector<GeminiLiveWorkflowMemoryEntry>& entries) override;
    void onUserProfileFacts(
        const std::vector<UserProfileFact>& facts, UserProfileProvenance provenance) override;

    LiveSessionManager::Services sessionServices();
    Task<GeminiLiveSessionSummary> summarize(
        WorkingSessionSummaryRequest request, std::stop_token stop);
    void keepTextOf(const GeminiQuillfernDirective& card);
    void startRefreshed(std::function<void()> start);
    void tellOfLostSignIn();
    void tellOfFullDisk();
    void cancelWork();
    void forgetUser();

    const CompanionServices m_services;
    bool m_isStarted = false;
    CompanionState m_state;
    CompanionMemory m_memory;
    SerialQueue m_worker;
    CompanionStorage m_storage;
    const WorkingSessionSummaryClient m_summaries;
    LiveSessionManager m_session;
    GeminiLiveShortcutMonitor m_shortcuts;
    EventTracker m_events;
    AdaptiveBarManager m_bar;
    const std::unique_ptr<AdaptiveBarWindowManager> m_barWindows;
    CompanionPermissions m_permissions;
    SessionRecorder m_recorder;
    CompanionProjects m_projects;
    ChallengeProjects m_challengeProjects;
    LiveMode m_liveMode;
    LiveListening m_listening;
    ScreenQuestions m_screenQuestions;
    ProjectPlanning m_planning;
    DelegatedThinking m_thinking;
    GuidedProjects m_guidedProjects;
    std::vector<Observation> m_observations;
    TaskSlot m_starting;
};
