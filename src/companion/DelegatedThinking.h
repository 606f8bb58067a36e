#pragma once

#include "ProjectPlanning.h"

// Has the planner work out what the live model can't answer at once, and hands it the result.
class DelegatedThinking {
public:
    DelegatedThinking(const CompanionServices& services, SessionRecorder& recorder,
        CompanionProjects& projects, ProjectPlanning& planning)
        : m_services(services)
        , m_recorder(recorder)
        , m_projects(projects)
        , m_planning(planning)
    {
    }

    // One at a time. An earlier one that still runs was for a talk that is over.
    void handleDeepThinkingRequest(const GeminiLiveDeepThinkingRequest& request);
    void cancelLiveDelegatedDeepThinkingTask();
    bool isPlanning() const
    {
        return m_request && m_request->intent == GeminiLiveDeepThinkingIntent::Plan;
    }

private:
    using Phase = AdaptiveBarDeepThinkingProgressPhase;

    struct Request : GeminiLiveDeepThinkingRequest {
        WorkPlace place;
        QString contextText; // of that place
    };
    enum class PlanOutcome { None, Shown, KeptElsewhere, Overtaken, NoRoom };
    // What the model says, and what it knows beyond that
    struct Summary {
        QString answerText;
        QString detailText;
        QString model;
        int sourceCount = 0;
        PlanOutcome plan = PlanOutcome::None;
        // Of an answer, for the card
        QString wholeText;
        std::optional<QString> readableDetailText;
        QString placeOfRest; // where the model gets only the beginning; else empty
    };

    Task<> run(Request request, std::stop_token stop);
    void finish(const Request& request, const ProjectPlanResult& result);
    void fail(const Request& request, const std::exception& error);
    void showProgress(const Request& request, Phase phase);
    QString deepThinkingBackgroundText(const GeminiLiveDeepThinkingRequest& request) const;

    // These keep what is useful of a result. Only a new plan makes a project.
    Summary apply(const ProjectPlanAnswer& result, const Request& request);
    Summary apply(const ProjectPlanWorkingPlan& result, const Request& request);
    Summary apply(const ProjectPlanGuidedProject& result, const Request& request);
    Summary apply(const ProjectPlanChallenge& result, const Request& request);
    Summary apply(const ProjectPlanClarification& result, const Request& request);

    static QString planNote(PlanOutcome outcome);
    static QString resultText(const QString& question, const Summary& summary);

    const CompanionServices& m_services;
    SessionRecorder& m_recorder;
    CompanionProjects& m_projects;
    ProjectPlanning& m_planning;
    std::optional<GeminiLiveDeepThinkingRequest> m_request; // while it runs
    TaskSlot m_job;
};
