#include "WorkingPlanPatch.h"

#include "base/Numbers.h"
#include "base/Text.h"
#include "memory/WorkingContextNormalization.h"

namespace {

using Step = QuillfernWorkingPlanStep;
using Steps = std::vector<Step>;
using Patch = QuillfernWorkingPlanPatch;
using Action = QuillfernWorkingPlanPatchAction;

std::optional<Step> normalizedStep(const Step& step)
{
    const Steps steps = normalizedSteps({step});
    return steps.empty() ? std::nullopt : std::optional(steps.front());
}

void updateSteps(Steps& steps, const Steps& updates)
{
    for (const Step& update : updates) {
        const auto step = normalizedStep(update);
        if (!step || !stableIdentifier(update.id)) continue; // an invented id means no step
        if (const auto old = std::ranges::find(steps, step->id, &Step::id); old != steps.end())
            *old = *step;
    }
}

void insertSteps(Steps& steps, const Patch& patch)
{
    // An invented id must mean none of the steps that the patch names.
    std::set<QString> namedIDs;
    for (const Step& step : steps) namedIDs.insert(step.id);
    for (const auto& insertion : patch.insertedSteps)
        if (const auto id = stableIdentifier(insertion.step.id)) namedIDs.insert(*id);
    for (const QString& removed : patch.removedStepIDs)
        if (const auto id = stableIdentifier(removed)) namedIDs.insert(*id);

    const auto position = [&steps](const std::optional<QString>& id) {
        return id ? std::ranges::find(steps, *id, &Step::id) : steps.end();
    };
    for (const auto& insertion : patch.insertedSteps) {
        auto step = normalizedStep(insertion.step);
        if (!step) continue;
        if (!stableIdentifier(insertion.step.id))
            for (auto number = steps.size() + 1; !namedIDs.insert(step->id).second; ++number)
                step->id = "step-" + QString::number(number);
        else if (position(step->id) != steps.end())
            continue;
        const auto previous = position(stableIdentifier(insertion.afterStepID));
        steps.insert(previous == steps.end() ? previous : previous + 1, *step);
    }
}

void removeSteps(Steps& steps, const QStringList& removedStepIDs)
{
    for (const QString& removed : removedStepIDs)
        if (const auto id = stableIdentifier(removed))
            std::erase_if(steps, [&id](const Step& step) { return step.id == *id; });
}

}

std::optional<QuillfernWorkingPlan> patchedPlan(const std::optional<Patch>& patch,
    const std::optional<QuillfernWorkingPlan>& current, const QDateTime& now,
    ChallengeSource challengeSource)
{
    if (!patch) return current;
    const bool endsPlan = patch->action == Action::Clear || patch->action == Action::Complete
        || patch->action == Action::Abandon
        || patch->status.value_or(QuillfernWorkingPlanStatus::Active)
            != QuillfernWorkingPlanStatus::Active;
    if (endsPlan) return std::nullopt;

    const Steps newSteps = normalizedSteps(patch->steps);
    const bool replaces = patch->action == Action::Replace || !current;
    if (replaces && newSteps.empty()) return current;

    QuillfernWorkingPlan plan = current.value_or(QuillfernWorkingPlan{.version = 0});
    if (!newSteps.empty()) plan.steps = newSteps;
    if (replaces) {
        plan.titleText = patch->titleText.value_or(plan.titleText);
        plan.activeStepID = patch->activeStepID;
        if (challengeSource == ChallengeSource::Dropped) plan.sourceChallengeID.reset();
    } else {
        plan.titleText = normalizedSingleLineText(patch->titleText, 120).value_or(plan.titleText);
        if (patch->activeStepID) plan.activeStepID = patch->activeStepID;
        updateSteps(plan.steps, patch->updatedSteps);
        insertSteps(plan.steps, *patch);
        removeSteps(plan.steps, patch->removedStepIDs);
    }
    plan.status = QuillfernWorkingPlanStatus::Active;
    plan.version = numberAfter(plan.version);
    plan.updatedAt = now;
    return normalizedPlan(std::move(plan)); // cuts a list that has grown too long
}
