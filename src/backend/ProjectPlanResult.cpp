#include "ProjectPlanResult.h"

namespace {
struct ResultMode {
    QString mode;
    static void fields(auto& self, auto&& field)
    {
        field("mode", self.mode, IfAbsent::KeepInitial);
    }
};
}

ProjectPlanResult JsonValue<ProjectPlanResult>::read(const Json& json)
{
    const QString mode = fromJson<ResultMode>(json).mode;
    if (mode == ProjectPlanAnswer::mode) return fromJson<ProjectPlanAnswer>(json);
    if (mode == ProjectPlanGuidedProject::mode) return fromJson<ProjectPlanGuidedProject>(json);
    if (mode == ProjectPlanChallenge::mode) return fromJson<ProjectPlanChallenge>(json);
    if (mode == ProjectPlanClarification::mode) return fromJson<ProjectPlanClarification>(json);
    return fromJson<ProjectPlanWorkingPlan>(json);
}

Json JsonValue<ProjectPlanResult>::write(const ProjectPlanResult& result)
{
    return std::visit(
        [](const auto& known) {
            Json json = toJson(known);
            json["mode"] = known.mode;
            return json;
        },
        result);
}
