#include "ChallengePlanItems.h"

#include "challenges/ChallengeRecord.h"
#include "projects/ProjectPlan.h"

using Item = QuillfernProjectPlanItem;
using Status = QuillfernProjectPlanItemStatus;

std::vector<Item> challengePlanItems(const ChallengeRecord& challenge, const QDateTime& now)
{
    using enum QuillfernProjectPlanItemKind;
    std::vector<Item> items;
    const auto add = [&](Item item) {
        item.id = QUuid::createUuid();
        item.createdAt = item.updatedAt = now;
        items.push_back(std::move(item));
        return items.back().id;
    };

    qint64 milestoneOrder = 0;
    for (const auto& milestone : challenge.milestones) {
        const QUuid milestoneID = add({.kind = Milestone,
            .title = milestone.title,
            .detail = milestone.summary,
            .status = planItemStatus(milestone.status(challenge.currentDay)),
            .sortOrder = milestoneOrder,
            .metadata = {{"challenge_id", challenge.id},
                {"milestone_number", QString::number(milestone.milestoneNumber)}}});
        qint64 checkpointOrder = milestoneOrder;
        for (const auto& checkpoint : milestone.checkpoints) {
            const bool isDone = challenge.completedCheckpointIDs.contains(checkpoint.id);
            const bool isActive = challenge.activeCheckpointID == checkpoint.id;
            const QUuid checkpointID = add({.parentID = milestoneID,
                .kind = Checkpoint,
                .title = checkpoint.title,
                .detail = checkpoint.outcomeSummary,
                .status = isDone ? Status::Done
                    : isActive   ? Status::Active
                                 : Status::Pending,
                .sortOrder = checkpointOrder,
                .metadata = {{"challenge_checkpoint_id", checkpoint.id},
                    {"estimated_minutes", QString::number(checkpoint.estimatedMinutes)}}});
            qint64 stepOrder = checkpointOrder;
            for (const auto& step : checkpoint.steps)
                add({.parentID = checkpointID,
                    .kind = Step,
                    .title = step.text,
                    .detail = step.artifactURL,
                    .status = challenge.completedStepIDs.contains(step.id) ? Status::Done
                                                                           : Status::Pending,
                    .sortOrder = ++stepOrder,
                    .metadata = {{"challenge_step_id", step.id}}});
            checkpointOrder += 10;
        }
        milestoneOrder += 100;
    }
    return items;
}
