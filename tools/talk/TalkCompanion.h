#pragma once

#include "account/BetaAccessManager.h"
#include "backend/GeminiScreenAnalysisClient.h"
#include "backend/ProjectPlanClient.h"
#include "live/inputs/screen/ScreenSnapshotProvider.h"
#include "live/session/LiveSessionManager.h"
#include "projects/PlanSteps.h"

// Stands in for the companion: reads the screen, thinks and plans for the model, and prints what
// came of a session. It knows no projects.
class TalkCompanion : public LiveSessionCompanion {
public:
    TalkCompanion(BetaAccessManager& account, const Backend& backend,
        const ScreenSnapshotProvider& snapshots, LiveSessionDisplay& display)
        : m_account(account)
        , m_screenAnalysis(backend)
        , m_planner(backend)
        , m_snapshots(snapshots)
        , m_display(display)
    {
    }
    void setSession(LiveSessionManager& session) { m_session = &session; }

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

private:
    Task<GeminiScreenAnalysisResult> read(ScreenQuestion question, std::stop_token stop);
    Task<> answer(GeminiLiveDeepScreenAnalysisRequest request, std::stop_token stop);
    Task<> answer(GeminiLiveDeepThinkingRequest request, std::stop_token stop);
    QString apply(const ProjectPlanResult& result);

    BetaAccessManager& m_account;
    const GeminiScreenAnalysisClient m_screenAnalysis;
    const ProjectPlanClient m_planner;
    const ScreenSnapshotProvider& m_snapshots;
    LiveSessionDisplay& m_display;
    PlanItems m_plan; // that was drawn up
    LiveSessionManager* m_session = nullptr;
    TaskSlot m_readingForModel;
    TaskSlot m_thinkingForModel;
};
