#include "ProjectPlanIntakeBridgeResult.h"

static Json dictionary(const std::vector<ProjectPlanClarifyingQuestion>& questions)
{
    return {{"kind", "clarify"}, {"questions", toJson(questions)}};
}

static Json dictionary(const ProjectPlanAppliedSummary& summary)
{
    Json verification;
    if (const auto& checked = summary.verification)
        verification = {{"verifiedAt", toJson(checked->verifiedAt)},
            {"sourceCount", checked->sources.size()}, {"sources", toJson(checked->sources)}};
    return {{"kind", "applied"}, {"appliedKind", toJson(summary.kind)},
        {"title", toJson(summary.title.value_or(QString()))}, {"stepCount", summary.stepCount},
        {"verification", verification}};
}

static Json dictionary(const QString& message)
{
    return {{"kind", "error"}, {"message", toJson(message)}};
}

Json bridgeDictionary(const ProjectPlanIntakeBridgeResult& result)
{
    return std::visit([](const auto& answer) { return dictionary(answer); }, result);
}
