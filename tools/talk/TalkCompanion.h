#pragma once

#include "account/BetaAccessManager.h"
#include "backend/GeminiScreenAnalysisClient.h"
#include "backend/ProjectPlanClient.h"
#include "bar/control/AdaptiveBarManager.h"
#include "live/inputs/screen/ScreenSnapshotProvider.h"
#include "projects/PlanSteps.h"

// Stands in for the companion: starts and stops the session, reads the screen for the model and for
// the user, thinks and plans for the model, and prints what came of a session. It knows no
// projects.
class TalkCompanion : public LiveSessionCompanion, public AdaptiveBarCompanion {
public:
    TalkCompanion(BetaAccessManager& account, const Backend& backend,
        const ScreenSnapshotProvider& snapshots, LiveSessionDisplay& display)
        : m_account(account)
        , m_screenAnalysis(backend)
        , m_planner(backend)
        , m_snapshots(snapshots)
        , m_display(display)
    {
        for (Published<bool>* permission : {&m_isPermitted, &m_hasMicrophone, &m_hasPicture})
            permission->set(true);
    }
    void setSession(LiveSessionManager& session) { m_session = &session; }
    void setBar(AdaptiveBarManager& bar);

    // For the live session
    std::optional<QString> userProfileText() const override { return std::nullopt; }
    std::optional<QString> workingContextText() const override { return std::nullopt; }
    SessionInstructions instructions() const override { return {}; }
    bool begin(const GeminiLiveDeepScreenAnalysisRequest& request) override;
    bool begin(const GeminiLiveDeepThinkingRequest& request) override;
    void onUsageEvent(const QString&, const Json&) override { }
    void onLatencyMetric(const QuillfernLiveLatencyMetric&) override { }
    void onSessionHistoryEntry(const GeminiLiveSessionHistoryEntry& entry) override;
    void onWorkflowMemoryEntriesChanged(const std::vector<GeminiLiveWorkflowMemoryEntry>&) override
    {
    }
    void onUserProfileFacts(const std::vector<UserProfileFact>&, UserProfileProvenance) override { }

    // For the bar
    bool isStarted() const override { return true; }
    const CompanionState& state() const override { return m_state; }
    bool canAskScreenQuestion() const override;
    void askScreenQuestion(const QString& question) override;
    void startScreenQuestionThread() override;
    void startLiveMode() override { startQuickLiveMode(); }
    void startQuickLiveMode() override;
    void stopSession() override { m_session->stop(); }
    void setListeningActive(bool isActive, const QString&) override
    {
        m_session->setLivePaused(!isActive);
    }
    void keepDisposableProject() override { }
    bool canDiscardSessionWithoutSummary() const override { return true; }
    void discardSessionWithoutSummary() override { m_session->discardSession(); }
    void openProjectsWebPage() override { }

private:
    Task<GeminiScreenAnalysisResult> read(ScreenQuestion question, std::stop_token stop);
    Task<> answer(GeminiLiveDeepScreenAnalysisRequest request, std::stop_token stop);
    Task<> answer(GeminiLiveDeepThinkingRequest request, std::stop_token stop);
    QString apply(const ProjectPlanResult& result);
    Task<> answer(QString question, std::stop_token stop);

    BetaAccessManager& m_account;
    const GeminiScreenAnalysisClient m_screenAnalysis;
    const ProjectPlanClient m_planner;
    const ScreenSnapshotProvider& m_snapshots;
    LiveSessionDisplay& m_display;
    PlanItems m_plan; // that was drawn up
    LiveSessionManager* m_session = nullptr;
    AdaptiveBarManager* m_bar = nullptr; // where the bar shows the session

    CompanionState m_state;
    Published<bool>& m_isPermitted = m_state.hasScreenRecordingPermission;
    Published<bool>& m_hasMicrophone = m_state.hasMicrophonePermission;
    Published<bool>& m_hasPicture = m_state.hasScreenContentPermission;
    Published<GeminiScreenAnalysisState>& m_screenAnalysisState = m_state.screenAnalysisState;
    Published<std::optional<QUuid>>& m_thread = m_state.activeScreenQuestionThreadID;
    Published<std::vector<ScreenQuestionHistoryEntry>>& m_questions =
        m_state.screenQuestionHistoryEntries;
    std::vector<Observation> m_observations;
    TaskSlot m_readingForModel;
    TaskSlot m_readingForUser;
    TaskSlot m_thinkingForModel;
};
