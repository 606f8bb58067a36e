#include "StartProjectRequests.h"

#include "live/values/LenientValues.h"
#include "webpanel/PageRequests.h"

static const Json& listIn(const Json& payload, const char* key)
{
    static const Json none = Json::array();
    const Json* list = firstPresent(payload, {key});
    return list && list->is_array() ? *list : none;
}

std::vector<ProjectIntakeTurn> intakeTurnsIn(const Json& payload)
{
    using Role = ProjectIntakeTurn::Role;
    std::vector<ProjectIntakeTurn> turns;
    for (const Json& turn : listIn(payload, "turns"))
        if (const auto text = textIn(turn, "text"))
            turns.push_back(
                {textIn(turn, "role") == "assistant" ? Role::Assistant : Role::User, *text});
    return turns;
}

ProjectIntakeSlots intakeSlotsIn(const Json& payload)
{
    ProjectIntakeSlots known;
    const Json* object = objectValue(payload, {"slots"});
    if (!object) return known;
    for (const auto& [key, value] : object->items())
        if (value.is_string() || value.is_null())
            known[QString::fromStdString(key)] = fromJson<std::optional<QString>>(value);
    return known;
}

Json intakeReply(const ProjectIntakeTurnResult& result)
{
    return {{"kind", "collect"}, {"updatedSlots", toJson(result.updatedSlots)},
        {"assistantMessage", toJson(result.assistantMessage)},
        {"suggestedChips", toJson(result.suggestedChips)}, {"ready", result.ready},
        {"resolvedProject", toJson(result.resolvedProject)}};
}

ProjectPlanGoal planGoalIn(const Json& payload)
{
    const auto text = [&payload](
                          const char* key) { return textIn(payload, key).value_or(QString()); };
    ProjectPlanGoal goal{.goal = text("goal"),
        .background = text("background"),
        .constraints = text("constraints"),
        .forcePlan = flagIn(payload, "forcePlan").value_or(false),
        .requestKind = valueNamed<ProjectPlanRequestKind>(text("resultKind"))
            .value_or(ProjectPlanRequestKind::GuidedProject),
        .stretchOptIn = flagIn(payload, "stretchOptIn").value_or(false)};
    for (const Json& item : listIn(payload, "clarificationAnswers")) {
        const auto question = textIn(item, "question");
        const auto answer = textIn(item, "answer");
        if (question && answer) goal.clarificationAnswers.push_back({*question, *answer});
    }
    return goal;
}
