#include "VisiblePlan.h"

#include "base/Numbers.h"
#include "memory/LooseComparison.h"
#include "memory/WorkingContextNormalization.h"

namespace {

using Step = QuillfernWorkingPlanStep;
using Steps = std::vector<Step>;
using Matches = std::vector<const Step*>; // a visible step or null for each existing step
using enum GeminiLiveTodoTaskStatus;

Steps stepsOf(const GeminiLiveTodoPlan& plan)
{
    Steps steps;
    for (const auto& task : plan.tasks)
        steps.push_back({task.id, task.labelText, task.detailText, task.status});
    return normalizedSteps(steps);
}

// A model that repeats only the finished part of a plan in words of its own.
bool allowsPositionalMatch(const Steps& visible, const Steps& existing)
{
    if (visible.size() == existing.size()) return true;
    return visible.size() >= 2 && visible.size() < existing.size()
        && std::ranges::find(visible, Pending, &Step::status) == visible.end()
        && std::ranges::any_of(visible, [](const Step& step) { return step.status != Active; });
}

Matches matchVisibleSteps(const Steps& visible, const Steps& existing)
{
    Matches matches(existing.size());
    const auto isFree = [&matches](const Step& step) {
        return std::ranges::find(matches, &step) == matches.end();
    };
    for (std::size_t at = 0; at < existing.size(); ++at)
        if (const auto same = std::ranges::find(visible, existing[at].id, &Step::id);
            same != visible.end())
            matches[at] = &*same;

    for (std::size_t at = 0; at < existing.size(); ++at) {
        if (matches[at]) continue;
        Matches similar;
        for (const Step& step : visible)
            if (isFree(step) && stepsLookSimilar(existing[at], step)) similar.push_back(&step);
        if (similar.size() == 1) matches[at] = similar.front();
    }

    if (allowsPositionalMatch(visible, existing))
        for (std::size_t at = 0; at < std::min(visible.size(), existing.size()); ++at)
            if (!matches[at] && isFree(visible[at])) matches[at] = &visible[at];
    return matches;
}

std::optional<QString> activeStepID(const std::optional<QString>& requested, const Matches& matches,
    const Steps& steps, const std::optional<QString>& previous)
{
    const auto find = [&steps](const std::optional<QString>& id) {
        return id ? std::ranges::find(steps, *id, &Step::id) : steps.end();
    };
    const auto stepMatching = [&](auto&& test) -> std::optional<QString> {
        const auto match = std::ranges::find_if(
            matches, [&test](const Step* visible) { return visible && test(*visible); });
        if (match == matches.end()) return std::nullopt;
        return steps[match - matches.begin()].id;
    };
    const auto requestedID = stableIdentifier(requested);
    if (find(requestedID) != steps.end()) return requestedID;
    if (const auto id =
            stepMatching([&](const Step& visible) { return visible.id == requestedID; }))
        return id;
    if (const auto id = stepMatching([](const Step& visible) { return visible.status == Active; }))
        return id;
    if (const auto step = find(stableIdentifier(previous));
        step != steps.end() && step->status != Done && step->status != Skipped)
        return step->id;
    return resolvedActiveStepID(std::nullopt, steps);
}

}

QuillfernWorkingPlan workingPlanFromVisiblePlan(const GeminiLiveTodoPlan& visible,
    const std::optional<QuillfernWorkingPlan>& existing,
    const std::optional<QString>& sourceChallengeID, const QDateTime& now)
{
    const Steps visibleSteps = stepsOf(visible);
    if (!existing || existing->steps.empty())
        return {.titleText = normalizedPlanTitle(visible.titleText),
            .sourceChallengeID = sourceChallengeID,
            .activeStepID = visible.activeTaskID,
            .steps = visibleSteps,
            .updatedAt = now};

    QuillfernWorkingPlan plan = *existing;
    const Matches matches = matchVisibleSteps(visibleSteps, plan.steps);
    for (std::size_t at = 0; at < matches.size(); ++at)
        if (matches[at]) plan.steps[at].status = matches[at]->status;
    plan.activeStepID = activeStepID(visible.activeTaskID, matches, plan.steps, plan.activeStepID);
    if (!plan.sourceChallengeID) plan.sourceChallengeID = sourceChallengeID;
    plan.version = numberAfter(plan.version);
    plan.updatedAt = now;
    return plan;
}
