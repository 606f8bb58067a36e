#include "WorkingPlanItems.h"

#include "memory/WorkingContextNormalization.h"
#include "projects/ProjectPlan.h"

namespace {

using Item = QuillfernProjectPlanItem;
using Items = std::vector<Item>;
using Step = QuillfernWorkingPlanStep;

constexpr char planTitleKey[] = "working_plan_title";
constexpr char stepIDKey[] = "working_plan_step_id";

Item newItem(const QuillfernWorkingPlan& plan, const Step& step, const QDateTime& now)
{
    return {.id = QUuid::createUuid(),
        .kind = QuillfernProjectPlanItemKind::Step,
        .title = step.labelText,
        .detail = step.detailText,
        .status = step.status,
        .metadata = {{planTitleKey, plan.titleText}, {stepIDKey, step.id}},
        .createdAt = now,
        .updatedAt = now};
}

const Step* stepWithID(const std::vector<Step>& steps, const QString& id)
{
    const auto found = std::ranges::find(steps, id, &Step::id);
    return found == steps.end() ? nullptr : &*found;
}

// A plan that was made from a project names its items, a project that was made from a plan the
// steps of that plan.
const Step* stepOf(const Item& item, const std::vector<Step>& steps)
{
    for (const Step& step : steps)
        if (QUuid(step.id) == item.id) return &step;
    const auto id = item.metadata.find(stepIDKey);
    return id == item.metadata.end() ? nullptr : stepWithID(steps, id->second);
}

// Otherwise a step that is missing has only made room for another one.
bool isRemoved(const Step& step, const QuillfernWorkingPlanPatch& patch)
{
    const auto isStep = [&step](const QString& id) { return stableIdentifier(id) == step.id; };
    if (std::ranges::any_of(patch.removedStepIDs, isStep)) return true;
    return !patch.steps.empty() && std::ranges::none_of(patch.steps, isStep, &Step::id);
}

// The plan's texts are shortened: an item takes over only those that are new.
void update(Item& item, const Step& previous, const Step& step)
{
    if (step.labelText != previous.labelText) item.title = step.labelText;
    if (step.detailText != previous.detailText) item.detail = step.detailText;
    item.status = step.status;
}

void setParentsOfOrphans(Items& items, const std::map<QUuid, std::optional<QUuid>>& removedParents)
{
    for (Item& item : items)
        for (auto removed = removedParents.end(); item.parentID
            && (removed = removedParents.find(*item.parentID)) != removedParents.end();)
            item.parentID = removed->second;
}

}

std::optional<Items> changedPlanItems(const QuillfernProject& project, Items items,
    const WorkingPlanChange& change, const QDateTime& now)
{
    const auto& steps = change.plan.steps;
    const auto previousSteps = change.previous ? change.previous->steps : std::vector<Step>();
    Items changed;
    std::map<QString, QUuid> itemIDs; // by step
    std::map<QUuid, std::optional<QUuid>> removedParents; // by removed item
    for (Item& item : items) {
        if (const Step* previous = stepOf(item, previousSteps)) {
            if (const Step* step = stepWithID(steps, previous->id)) {
                update(item, *previous, *step);
                itemIDs[step->id] = item.id;
            } else if (isRemoved(*previous, change.patch)) {
                removedParents[item.id] = item.parentID;
                continue;
            }
        }
        if (const auto title = item.metadata.find(planTitleKey); title != item.metadata.end())
            title->second = change.plan.titleText;
        changed.push_back(std::move(item));
    }

    const bool isNewPlan = itemIDs.empty();
    if (isNewPlan) {
        if (project.sourceType == QuillfernProjectSourceType::ChallengeTemplate)
            return std::nullopt;
        changed.clear();
    }
    setParentsOfOrphans(changed, removedParents);

    const auto position = [&](const Step& step) {
        const auto id = itemIDs.find(step.id);
        return id == itemIDs.end() ? changed.end()
                                   : std::ranges::find(changed, id->second, &Item::id);
    };
    const auto isKnown = [&](const Step& step) { return itemIDs.contains(step.id); };
    const auto firstKnown = std::ranges::find_if(steps, isKnown);
    auto next = firstKnown == steps.end() ? changed.end() : position(*firstKnown);
    for (const Step& step : steps) {
        if (isKnown(step)) {
            next = position(step) + 1;
            continue;
        }
        Item item = newItem(change.plan, step, now);
        if (next != changed.begin() && (next - 1)->kind == QuillfernProjectPlanItemKind::Step)
            item.parentID = (next - 1)->parentID;
        next = changed.insert(next, std::move(item)) + 1;
    }
    if (itemIDs.size() < steps.size())
        for (std::size_t index = 0; index < changed.size(); ++index)
            changed[index].sortOrder = qint64(index);
    return changed;
}

std::optional<Items> livePlanItems(const QuillfernProject& project, Items items,
    const QuillfernWorkingPlan& plan, const QDateTime& now)
{
    if (project.sourceType == QuillfernProjectSourceType::ChallengeTemplate) return std::nullopt;
    bool isKnown = false;
    bool isChanged = false;
    for (Item& item : items) {
        const Step* step = stepOf(item, plan.steps);
        if (!step) continue;
        isKnown = true;
        isChanged |= std::exchange(item.status, step->status) != step->status;
    }
    if (isChanged) return items;
    if (isKnown || !std::ranges::all_of(items, isComplete)) return std::nullopt;
    return changedPlanItems(project, std::move(items), {.plan = plan}, now);
}
