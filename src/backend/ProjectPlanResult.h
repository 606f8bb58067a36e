#pragma once

// What the planner is asked for, and what it can answer.

#include "challenges/ChallengeRecord.h"
#include "memory/QuillfernUserProfileSnapshot.h"
#include "memory/QuillfernWorkingContext.h"
#include "projects/SessionInstructionTemplate.h"

#include <variant>

enum class ProjectPlanRequestKind { Answer, Plan, GuidedProject, Challenge };

template <>
inline constexpr auto namesOf<ProjectPlanRequestKind> = std::to_array<Name<ProjectPlanRequestKind>>(
    {{ProjectPlanRequestKind::Answer, "answer"}, {ProjectPlanRequestKind::Plan, "plan"},
        {ProjectPlanRequestKind::GuidedProject, "guided_project"},
        {ProjectPlanRequestKind::Challenge, "challenge"}});

struct ProjectPlanClarifyingQuestion {
    QString id;
    QString question;

    static void fields(auto& self, auto&& field)
    {
        field("id", self.id);
        field("question", self.question);
    }
    bool operator==(const ProjectPlanClarifyingQuestion&) const = default;
};

struct ProjectPlanClarificationAnswer {
    QString question;
    QString answer;

    static void fields(auto& self, auto&& field)
    {
        field("question", self.question);
        field("answer", self.answer);
    }
    bool operator==(const ProjectPlanClarificationAnswer&) const = default;
};

struct ProjectPlanVerificationSource {
    QString title;
    QString url;

    static void fields(auto& self, auto&& field)
    {
        field("title", self.title);
        field("url", self.url);
    }
    bool operator==(const ProjectPlanVerificationSource&) const = default;
};

// How the planner checked its answer against current sources.
struct ProjectPlanVerification {
    QString verifiedAt; // as the server writes it
    QStringList searchedTopics;
    std::vector<ProjectPlanVerificationSource> sources;

    static void fields(auto& self, auto&& field)
    {
        field("verified_at", self.verifiedAt);
        field("searched_topics", self.searchedTopics);
        field("sources", self.sources);
    }
    bool operator==(const ProjectPlanVerification&) const = default;
};

struct ProjectPlanAnswer {
    static constexpr char mode[] = "answer";

    QString model = "unknown";
    QString answerText;
    QString detailText;
    std::optional<QuillfernWorkingContextPatch> contextPatch;
    std::optional<ProjectPlanVerification> verification;

    static void fields(auto& self, auto&& field)
    {
        field("model", self.model, IfAbsent::KeepInitial);
        field("answer_text", self.answerText, IfAbsent::KeepInitial);
        field("detail_text", self.detailText, IfAbsent::KeepInitial);
        field("context_patch", self.contextPatch);
        field("verification", self.verification);
    }
    bool operator==(const ProjectPlanAnswer&) const = default;
};

struct ProjectPlanWorkingPlan {
    static constexpr char mode[] = "plan";

    QString model = "unknown";
    QuillfernWorkingPlanPatch planPatch;
    std::optional<QuillfernWorkingContextPatch> contextPatch;
    std::optional<ProjectPlanVerification> verification;

    static void fields(auto& self, auto&& field)
    {
        field("model", self.model, IfAbsent::KeepInitial);
        field("plan_patch", self.planPatch);
        field("context_patch", self.contextPatch);
        field("verification", self.verification);
    }
    bool operator==(const ProjectPlanWorkingPlan&) const = default;
};

struct ProjectPlanGuidedProject {
    static constexpr char mode[] = "guided_project";

    QString model = "unknown";
    SessionInstructionTemplate sessionTemplate;
    QuillfernWorkingPlanPatch planPatch;
    std::optional<QuillfernWorkingContextPatch> contextPatch;
    std::optional<ProjectPlanVerification> verification;
    std::vector<UserProfileFact> profileFactsDelta;

    static void fields(auto& self, auto&& field)
    {
        field("model", self.model, IfAbsent::KeepInitial);
        field("session_template", self.sessionTemplate);
        field("plan_patch", self.planPatch);
        field("context_patch", self.contextPatch);
        field("verification", self.verification);
        field("profile_facts_delta", self.profileFactsDelta, IfAbsent::KeepInitial);
    }
    bool operator==(const ProjectPlanGuidedProject&) const = default;
};

struct ProjectPlanChallenge {
    static constexpr char mode[] = "challenge";

    QString model = "unknown";
    ChallengeRecord challenge;
    std::optional<ProjectPlanVerification> verification;
    std::vector<UserProfileFact> profileFactsDelta;

    static void fields(auto& self, auto&& field)
    {
        field("model", self.model, IfAbsent::KeepInitial);
        field("challenge", self.challenge);
        field("verification", self.verification);
        field("profile_facts_delta", self.profileFactsDelta, IfAbsent::KeepInitial);
    }
    bool operator==(const ProjectPlanChallenge&) const = default;
};

// What the planner must know before it can plan.
struct ProjectPlanClarification {
    static constexpr char mode[] = "clarify";

    QString model = "unknown";
    std::vector<ProjectPlanClarifyingQuestion> questions;

    static void fields(auto& self, auto&& field)
    {
        field("model", self.model, IfAbsent::KeepInitial);
        field("clarifying_questions", self.questions, IfAbsent::KeepInitial);
    }
    bool operator==(const ProjectPlanClarification&) const = default;
};

using ProjectPlanResult = std::variant<ProjectPlanAnswer, ProjectPlanWorkingPlan,
    ProjectPlanGuidedProject, ProjectPlanChallenge, ProjectPlanClarification>;

// "mode" tells which one it is. A mode that is missing or unknown means a working plan.
template <>
struct JsonValue<ProjectPlanResult> {
    static ProjectPlanResult read(const Json& json);
    static Json write(const ProjectPlanResult& result);
};

// What of a result has been taken over into the user's work.
struct ProjectPlanAppliedSummary {
    enum class Kind { Plan, GuidedProject, Challenge };

    Kind kind = Kind::Plan;
    std::optional<QString> title;
    int stepCount = 0;
    std::optional<ProjectPlanVerification> verification;

    bool operator==(const ProjectPlanAppliedSummary&) const = default;
};

template <>
inline constexpr auto namesOf<ProjectPlanAppliedSummary::Kind> =
    std::to_array<Name<ProjectPlanAppliedSummary::Kind>>(
        {{ProjectPlanAppliedSummary::Kind::Plan, "plan"},
            {ProjectPlanAppliedSummary::Kind::GuidedProject, "guided_project"},
            {ProjectPlanAppliedSummary::Kind::Challenge, "challenge"}});
