#include "ChallengePlanItems.h"

#include "live/values/LenientValues.h"

using Item = QuillfernProjectPlanItem;
using Status = QuillfernProjectPlanItemStatus;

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

ChallengeProgressUpdate challengeProgress(
    const QString& challengeID, const std::vector<Item>& before, const std::vector<Item>& after)
{
    ChallengeProgressUpdate update{.challengeID = challengeID};
    for (const Item& item : after) {
        const auto old = std::ranges::find(before, item.id, &Item::id);
        const bool isDone = isComplete(item.status);
        if (old == before.end() || isComplete(old->status) == isDone) continue;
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
    switch (milestone->status(challenge.currentDay, challenge.completedCheckpointIDs)) {
    case ChallengeMilestoneStatus::Done:
        return Status::Done;
    case ChallengeMilestoneStatus::Active:
        return Status::Active;
    case ChallengeMilestoneStatus::Upcoming:
        break;
    }
    return challenge.activeMilestone() == &*milestone ? Status::Active : Status::Pending;
}
