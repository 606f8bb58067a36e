#pragma once

#include "Backend.h"
#include "ProjectPlanResult.h"

class ProjectPlanClientError : public BackendError {
    using BackendError::BackendError;
};

// How far the planner is. Done and Error end it.
enum class ProjectPlanPhase {
    Extracting,
    Searching,
    ReadingSources,
    Drafting,
    Verifying,
    Routing,
    Done,
    Error
};

template <>
inline constexpr auto namesOf<ProjectPlanPhase> = std::to_array<Name<ProjectPlanPhase>>(
    {{ProjectPlanPhase::Extracting, "extracting"}, {ProjectPlanPhase::Searching, "searching"},
        {ProjectPlanPhase::ReadingSources, "reading_sources"},
        {ProjectPlanPhase::Drafting, "drafting"}, {ProjectPlanPhase::Verifying, "verifying"},
        {ProjectPlanPhase::Routing, "routing"}, {ProjectPlanPhase::Done, "done"},
        {ProjectPlanPhase::Error, "error"}});

// What a plan is asked with.
struct ProjectPlanGoal {
    static constexpr qsizetype readLength = 1200; // in characters; the planner reads no more

    QString goal;
    QString background; // the user's starting point
    QString constraints;
    std::vector<ProjectPlanClarificationAnswer> clarificationAnswers;
    bool forcePlan = false;
    ProjectPlanRequestKind requestKind = ProjectPlanRequestKind::Plan;
    bool stretchOptIn = false;
    GeminiResolvedResponseLanguage responseLanguage = GeminiResolvedResponseLanguage::English;
};

struct ProjectPlanRequest {
    QString goal;
    QString background;
    bool forcePlan = false;
    ProjectPlanRequestKind resultKind = ProjectPlanRequestKind::Plan;
    bool stretchOptIn = false;
    QString responseLanguage;
    Json metadata;
    std::optional<QString> constraints;
    std::optional<std::vector<ProjectPlanClarificationAnswer>> clarificationAnswers;

    static void fields(auto& self, auto&& field)
    {
        field("goal", self.goal);
        field("background", self.background);
        field("force_plan", self.forcePlan);
        field("result_kind", self.resultKind);
        field("stretch_opt_in", self.stretchOptIn);
        field("response_language", self.responseLanguage);
        field("metadata", self.metadata);
        field("constraints", self.constraints);
        field("clarification_answers", self.clarificationAnswers);
    }
    bool operator==(const ProjectPlanRequest&) const = default;
};

// The data of one event while the planner works.
struct ProjectPlanServerSentEvent {
    QString phase; // newer servers may have more phases than we know
    std::optional<ProjectPlanResult> result;
    std::optional<QString> error;
    std::optional<QString> errorCode;
    std::optional<QString> code;
    std::optional<qint64> status;
    std::optional<qint64> upstreamStatus;
    std::optional<QString> upstreamCode;
    std::optional<QString> upstreamMessage;

    static void fields(auto& self, auto&& field)
    {
        field("phase", self.phase);
        field("result", self.result);
        field("error", self.error);
        field("errorCode", self.errorCode);
        field("code", self.code);
        field("status", self.status);
        field("upstream_status", self.upstreamStatus);
        field("upstream_code", self.upstreamCode);
        field("upstream_message", self.upstreamMessage);
    }
    bool operator==(const ProjectPlanServerSentEvent&) const = default;
};

// Has the backend plan for a goal, which may take minutes.
class ProjectPlanClient {
public:
    explicit ProjectPlanClient(Backend backend) : m_backend(std::move(backend)) { }

    // Throws a ProjectPlanClientError without a token (an empty one will do), a goal or a
    // background.
    HttpRequest makeRequest(
        const ProjectPlanGoal& goal, const std::optional<QString>& accessToken) const;

    // Called as the planner goes on, where the backend tells. May stop the job.
    using OnPhase = std::function<void(ProjectPlanPhase)>;
    Task<ProjectPlanResult> requestPlan(
        HttpRequest request, OnPhase onPhase, std::stop_token stop) const;

private:
    Backend m_backend;
};
