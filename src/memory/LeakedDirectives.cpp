#include "LeakedDirectives.h"

#include "base/JsonText.h"
#include "base/Text.h"
#include "live/values/LenientValues.h"
#include "live/values/LiveTool.h"
#include "live/values/TodoPlan.h"

#include <QStringList>

namespace {

using Keys = std::initializer_list<std::string_view>;

// The value under a key; null when there is none.
const Json& member(const Json& object, const char* key)
{
    static const Json none;
    const auto found = object.find(key);
    return found == object.end() ? none : *found;
}

bool isTrue(const Json& value) { return value.is_boolean() && value.get<bool>(); }

bool hasOnlyAllowedKeys(const Json& object, Keys keys)
{
    for (const auto& [key, value] : object.items())
        if (std::ranges::find(keys, key) == keys.end()) return false;
    return true;
}

bool isFilledList(const Json& list, auto&& test)
{
    return list.is_array() && !list.empty() && std::ranges::all_of(list, test);
}

bool isText(const Json& value) { return value.is_string(); }

bool isQuickActionPayload(const Json& action)
{
    static const QStringList actionIDs = {"next", "explain", "explain-why", "explainwhy",
        "best-practice", "bestpractice", "give-options", "giveoptions", "learn-more", "learnmore",
        "summarize", "retry"};
    if (!action.is_object()
        || !hasOnlyAllowedKeys(
            action, {"id", "actionID", "actionId", "labelText", "label", "title"}))
        return false;
    const auto id = textValue(action, {"id", "actionID", "actionId"});
    return id && actionIDs.contains(id->trimmed().toLower().replace('_', '-').replace(' ', '-'));
}

bool isQuickActionsDirectivePayload(const Json& directive)
{
    if ((isTrue(member(directive, "hideActions")) || isTrue(member(directive, "clearActions")))
        && hasOnlyAllowedKeys(directive, {"hideActions", "clearActions"}))
        return true;
    return hasOnlyAllowedKeys(directive, {"actions", "hideActions", "clearActions"})
        && isFilledList(member(directive, "actions"), isQuickActionPayload);
}

bool isTodoTaskPayload(const Json& task)
{
    return task.is_object()
        && hasOnlyAllowedKeys(task, {"id", "labelText", "label", "detailText", "detail", "status"})
        && member(task, "labelText").is_string() && member(task, "status").is_string()
        && valueNamed<GeminiLiveTodoTaskStatus>(
            fromJson<QString>(member(task, "status")).toLower());
}

bool isTodoPlanDirectivePayload(const Json& directive)
{
    if (isTrue(member(directive, "hidePlan")) && directive.size() == 1) return true;
    return hasOnlyAllowedKeys(directive, {"hidePlan", "titleText", "activeTaskID", "tasks"})
        && isFilledList(member(directive, "tasks"), isTodoTaskPayload);
}

bool isChallengeMilestonePayload(const Json& milestone)
{
    return milestone.is_object() && milestone.contains("milestoneNumber")
        && milestone.contains("dayStart") && milestone.contains("dayEnd");
}

bool isMilestoneReflection(const Json& reflection)
{
    return reflection.is_object() && reflection.contains("milestoneNumber")
        && member(reflection, "reflection").is_string();
}

bool isChallengeDirectivePayload(const Json& directive)
{
    const auto isObject = [](const Json& value) { return value.is_object(); };
    if (const Json& milestones = member(directive, "milestones");
        isFilledList(milestones, isObject))
        return hasOnlyAllowedKeys(directive, {"id", "title", "totalDays", "milestones"})
            && std::ranges::all_of(milestones, isChallengeMilestonePayload);

    return member(directive, "challengeID").is_string()
        && hasOnlyAllowedKeys(directive,
            {"challengeID", "currentDay", "activeMilestoneNumber", "activeCheckpointID",
                "phaseInsight", "completedStepIDs", "completedCheckpointIDs",
                "completedMilestoneReflections"})
        && (directive.contains("currentDay") || directive.contains("activeMilestoneNumber")
            || member(directive, "activeCheckpointID").is_string()
            || member(directive, "phaseInsight").is_string()
            || isFilledList(member(directive, "completedStepIDs"), isText)
            || isFilledList(member(directive, "completedCheckpointIDs"), isText)
            || isFilledList(
                member(directive, "completedMilestoneReflections"), isMilestoneReflection));
}

bool isDirective(const Json& value)
{
    return value.is_object()
        && (isQuickActionsDirectivePayload(value) || isQuickActionPayload(value)
            || isTodoPlanDirectivePayload(value) || isTodoTaskPayload(value)
            || isChallengeDirectivePayload(value) || isChallengeMilestonePayload(value));
}

}

bool looksLikeLeakedToolCallText(const QString& text)
{
    static const QStringList toolNames = [] {
        QStringList names;
        for (const auto& tool : namesOf<LiveTool>) names << tool.text;
        return names;
    }();
    static const QStringList quotedMarkers = {"\"toolcall\"", "\"tool_call\"", "\"functioncalls\"",
        "\"function_call\"", "\"function_call_output\"", "\"functionresponses\""};

    const QString lower = text.toLower();
    const bool namesTool = containsAny(lower, toolNames) || containsAny(lower, quotedMarkers);
    if (startsWithAny(lower,
            {"tool call", "toolcall", "tool_call", "function call", "functioncall",
                "function_call"}))
        return namesTool || containsAny(lower, {"{", "args", "arguments"});
    if (startsWithAny(lower, {"{", "[{", "[ {", "```"})) return namesTool;
    return std::ranges::any_of(toolNames, [&lower](const QString& name) {
        return lower.startsWith(name + '(') || lower.startsWith(name + ':');
    });
}

Json parseLeakedDirectiveJSON(const QString& text)
{
    QString body = text.trimmed();
    if (body.startsWith("```")) {
        const auto space = std::ranges::find_if(body, [](QChar c) { return c.isSpace(); });
        if (space == body.end() || !body.endsWith("```")) return {};
        // The first word is the fence with the name of its language.
        body = body.sliced(space - body.begin()).chopped(3).trimmed();
    }
    if (!body.startsWith('{') && !body.startsWith('[')) return {};
    try {
        return parseJson(body.toUtf8());
    } catch (const JsonError&) {
        return {};
    }
}

bool isLeakedDirectivePayload(const Json& value)
{
    return isDirective(value) || isFilledList(value, isDirective);
}
