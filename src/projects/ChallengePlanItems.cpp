#include "ChallengePlanItems.h"

#include "live/values/LenientValues.h"

using Item = QuillfernProjectPlanItem;
using Status = QuillfernProjectPlanItemStatus;

// New steps get an id that no other step of the challenge has.
static void changeSteps(const ChallengeRecord& challenge, const std::vector<Item>& plan,
    const std::optional<QUuid>& partID, std::vector<Item>& changedPart,
    ChallengeProgressUpdate& update)
{
    std::map<QString, ChallengeStep> known;
    const ChallengeCheckpoint* before = nullptr;
    const auto part = std::ranges::find(plan, partID, &Item::id);
    for (const auto& milestone : challenge.milestones)
        for (const auto& checkpoint : milestone.checkpoints) {
            for (const auto& step : checkpoint.steps) known[step.id] = step;
            if (part != plan.end()
                && part->metadataText(PlanItemKey::challengeCheckpoint) == checkpoint.id)
                before = &checkpoint;
        }
    if (!before) return;

    const auto newID = [&] {
        for (int number = 1;; ++number)
            if (const QString id = "added-" + QString::number(number);
                !known.contains(id) && !challenge.completedStepIDs.contains(id))
                return id;
    };
    ChallengeCheckpoint changed = *before;
    changed.steps.clear();
    for (Item& item : changedPart) {
        auto id = item.metadataText(PlanItemKey::challengeStep);
        if (id && !known.contains(*id)) continue; // the challenge has it no more
        if (!id) {
            id = newID();
            known[*id].id = *id;
            item.metadata[PlanItemKey::challengeStep] = *id;
        }
        ChallengeStep& step = known[*id];
        if (step.text.isEmpty() || std::ranges::find(plan, item.id, &Item::id)->title != item.title)
            step.text = item.title;
        changed.steps.push_back(step);
    }
    // What the project doesn't have yet was left out by nobody.
    for (const ChallengeStep& step : before->steps)
        if (std::ranges::none_of(plan, [&](const Item& item) {
                return item.metadataText(PlanItemKey::challengeStep) == step.id;
            }))
            changed.steps.push_back(step);
    if (changed == *before) return;
    update.changedCheckpoint = changed;
    if (!std::ranges::all_of(changedPart, isComplete, &Item::status))
        update.reopenedCheckpointIDs += changed.id;
}

std::vector<Item> challengePlanItems(const ChallengeRecord& challenge, const QDateTime& now)
{
    using enum QuillfernProjectPlanItemKind;
    std::vector<Item> items;
    const auto add = [&](Item item) {
        item.id = QUuid::createUuid();
        item.status = challengePlanItemStatus(item, challenge);
        item.sortOrder = qint64(items.size());
        item.createdAt = item.updatedAt = now;
        items.push_back(std::move(item));
        return items.back().id;
    };

    for (const auto& milestone : challenge.milestones) {
        const QUuid milestoneID = add({.kind = Milestone,
            .title = milestone.title,
            .detail = milestone.summary,
            .metadata = {{"challenge_id", challenge.id},
                {PlanItemKey::challengeMilestone, QString::number(milestone.milestoneNumber)}}});
        for (const auto& checkpoint : milestone.checkpoints) {
            const QUuid checkpointID = add({.parentID = milestoneID,
                .kind = Checkpoint,
                .title = checkpoint.title,
                .detail = checkpoint.outcomeSummary,
                .metadata = {{PlanItemKey::challengeCheckpoint, checkpoint.id},
                    {"estimated_minutes", QString::number(checkpoint.estimatedMinutes)}}});
            for (const auto& step : checkpoint.steps)
                add({.parentID = checkpointID,
                    .kind = Step,
                    .title = step.text,
                    .detail = step.artifactURL,
                    .metadata = {{PlanItemKey::challengeStep, step.id}}});
        }
    }
    return items;
}

ChallengeProgressUpdate challengeProgress(const ChallengeRecord& challenge,
    const std::vector<Item>& plan, const std::optional<QUuid>& partID,
    std::vector<Item> changedPart)
{
    ChallengeProgressUpdate update{.challengeID = challenge.id};
    changeSteps(challenge, plan, partID, changedPart, update);
    for (const Item& item : changedPart) {
        const auto old = std::ranges::find(plan, item.id, &Item::id);
        const bool isDone = isComplete(item.status);
        if (isDone == (old != plan.end() && isComplete(old->status))) continue;
        if (const auto step = item.metadataText(PlanItemKey::challengeStep))
            (isDone ? update.completedStepIDs : update.reopenedStepIDs) += *step;
        if (const auto checkpoint = item.metadataText(PlanItemKey::challengeCheckpoint))
            (isDone ? update.completedCheckpointIDs : update.reopenedCheckpointIDs) += *checkpoint;
        if (const auto milestone = item.metadataText(PlanItemKey::challengeMilestone)) {
            if (isDone)
                update.completedMilestoneReflections.push_back({milestone->toLongLong(), {}});
            else
                update.reopenedMilestoneNumbers.push_back(milestone->toLongLong());
        }
    }
    return update;
}

Status challengePlanItemStatus(const Item& item, const ChallengeRecord& challenge)
{
    if (const auto step = item.metadataText(PlanItemKey::challengeStep))
        return challenge.completedStepIDs.contains(*step) ? Status::Done : Status::Pending;
    if (const auto checkpoint = item.metadataText(PlanItemKey::challengeCheckpoint)) {
        if (challenge.completedCheckpointIDs.contains(*checkpoint)) return Status::Done;
        return challenge.activeCheckpointID == checkpoint ? Status::Active : Status::Pending;
    }
    const auto text = item.metadataText(PlanItemKey::challengeMilestone);
    const auto number = text ? lenientInteger(toJson(*text), OuterSpace::Refused) : std::nullopt;
    const auto milestone = std::ranges::find_if(challenge.milestones,
        [&](const ChallengeMilestone& one) { return one.milestoneNumber == number; });
    if (milestone == challenge.milestones.end()) return item.status;
    // Who is behind may have gone back to a week whose days are over.
    if (challenge.activeMilestone() == &*milestone)
        return milestone->isFinished(challenge.completedCheckpointIDs) ? Status::Done
                                                                       : Status::Active;
    return milestone->status(challenge.currentDay, challenge.completedCheckpointIDs)
            == ChallengeMilestoneStatus::Done
        ? Status::Done
        : Status::Pending;
}
