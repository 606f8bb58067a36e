#include "ChallengeProgress.h"

#include "ChallengeLimits.h"
#include "base/Text.h"

#include <algorithm>

namespace {

std::set<QString> allCheckpointIDs(const ChallengeRecord& record)
{
    std::set<QString> ids;
    for (const auto& milestone : record.milestones)
        for (const auto& checkpoint : milestone.checkpoints) ids.insert(checkpoint.id);
    return ids;
}

std::set<QString> allStepIDs(const ChallengeRecord& record)
{
    std::set<QString> ids;
    for (const auto& milestone : record.milestones)
        for (const auto& checkpoint : milestone.checkpoints)
            for (const auto& step : checkpoint.steps) ids.insert(step.id);
    return ids;
}

struct Count {
    int added = 0;
    int skipped = 0;
};

Count addKnown(const QStringList& ids, const std::set<QString>& known, std::set<QString>& completed)
{
    Count count;
    for (const QString& id : ids) {
        if (!known.contains(id))
            ++count.skipped;
        else if (completed.insert(id).second)
            ++count.added;
    }
    return count;
}

void changeSteps(const ChallengeCheckpoint& changed, ChallengeRecord& record)
{
    for (auto& milestone : record.milestones)
        for (auto& checkpoint : milestone.checkpoints)
            if (checkpoint.id == changed.id) checkpoint = changed;
}

void completeStepsOfCheckpoint(const QString& checkpointID, ChallengeRecord& record)
{
    for (const auto& milestone : record.milestones) {
        const auto checkpoint =
            std::ranges::find(milestone.checkpoints, checkpointID, &ChallengeCheckpoint::id);
        if (checkpoint == milestone.checkpoints.end()) continue;
        for (const auto& step : checkpoint->steps) record.completedStepIDs.insert(step.id);
    }
}

void completeCheckpointsWithFinishedSteps(ChallengeRecord& record)
{
    const auto isCompleted = [&](const ChallengeStep& step) {
        return record.completedStepIDs.contains(step.id);
    };
    for (const auto& milestone : record.milestones)
        for (const auto& checkpoint : milestone.checkpoints)
            if (!checkpoint.steps.empty() && std::ranges::all_of(checkpoint.steps, isCompleted))
                record.completedCheckpointIDs.insert(checkpoint.id);
}

ChallengeMilestone* milestoneWithNumber(qint64 number, ChallengeRecord& record)
{
    const auto found =
        std::ranges::find(record.milestones, number, &ChallengeMilestone::milestoneNumber);
    return found == record.milestones.end() ? nullptr : &*found;
}

// The week that a move leads to: null where there is no such part, or where it is done.
const ChallengeMilestone* destination(
    const ChallengeProgressUpdate& update, const ChallengeRecord& record)
{
    const auto& id = update.activeCheckpointID;
    const auto& number = update.activeMilestoneNumber;
    if (!id && !number) return nullptr;
    const auto found = std::ranges::find_if(record.milestones, [&](const auto& milestone) {
        return (!number || milestone.milestoneNumber == number)
            && (!id || std::ranges::count(milestone.checkpoints, *id, &ChallengeCheckpoint::id));
    });
    const auto& done = record.completedCheckpointIDs;
    return found == record.milestones.end() || (id ? done.contains(*id) : found->isFinished(done))
        ? nullptr
        : &*found;
}

void moveTo(const ChallengeProgressUpdate& update, ChallengeRecord& record)
{
    const qint64 formerDay = record.currentDay;
    if (update.currentDay)
        record.currentDay = std::max<qint64>(1, std::min(*update.currentDay, record.totalDays));
    if (const auto* const milestone = destination(update, record)) {
        if (update.activeCheckpointID) record.activeCheckpointID = update.activeCheckpointID;
        record.goTo(*milestone);
    } else if (!update.activeMilestoneNumber && record.currentDay > formerDay) {
        record.alignActiveMilestoneWithCurrentDay();
    }
}

void complete(const ChallengeProgressUpdate& update, ChallengeRecord& record)
{
    const Count steps =
        addKnown(update.completedStepIDs, allStepIDs(record), record.completedStepIDs);
    const Count checkpoints = addKnown(
        update.completedCheckpointIDs, allCheckpointIDs(record), record.completedCheckpointIDs);
    for (const QString& id : update.completedCheckpointIDs) completeStepsOfCheckpoint(id, record);

    if (steps.skipped)
        qWarning("⚠️ ChallengeMilestoneManager.updateProgress: skipped %d unknown step ID(s).",
            steps.skipped);
    if (checkpoints.skipped)
        qWarning("⚠️ ChallengeMilestoneManager.updateProgress: skipped %d unknown checkpoint ID(s).",
            checkpoints.skipped);
    if (steps.added || checkpoints.added)
        qInfo("ℹ️ ChallengeMilestoneManager.updateProgress applied: +%d step(s), +%d checkpoint(s) "
              "for challenge \"%s\".",
            steps.added, checkpoints.added, qUtf8Printable(record.id));
}

// The work goes on there.
void reopen(const ChallengeProgressUpdate& update, ChallengeRecord& record)
{
    for (auto& milestone : record.milestones) {
        bool isOpen =
            std::ranges::count(update.reopenedMilestoneNumbers, milestone.milestoneNumber);
        for (const auto& checkpoint : milestone.checkpoints) {
            const auto steps = std::ranges::count_if(checkpoint.steps, [&](const auto& step) {
                return update.reopenedStepIDs.contains(step.id)
                    && record.completedStepIDs.erase(step.id);
            });
            if (!steps && !update.reopenedCheckpointIDs.contains(checkpoint.id)) continue;
            record.completedCheckpointIDs.erase(checkpoint.id);
            record.activeCheckpointID = checkpoint.id;
            isOpen = true;
        }
        if (!isOpen) continue;
        milestone.completionReflection.reset();
        record.activeMilestoneNumber = milestone.milestoneNumber;
    }
}

}

bool canMove(const ChallengeProgressUpdate& update, const ChallengeRecord& record)
{
    const auto& number = update.activeMilestoneNumber;
    return (!update.activeCheckpointID && (!number || number == record.activeMilestoneNumber))
        || destination(update, record);
}

void applyProgress(const ChallengeProgressUpdate& update, ChallengeRecord& record)
{
    if (update.challengeID != record.id)
        qWarning("⚠️ ChallengeMilestoneManager.updateProgress: incoming challengeID \"%s\" did not "
                 "match active \"%s\". Applying to the active record.",
            qUtf8Printable(update.challengeID), qUtf8Printable(record.id));

    if (update.changedCheckpoint) changeSteps(*update.changedCheckpoint, record);
    moveTo(update, record);
    complete(update, record);
    for (const auto& [number, reflection] : update.completedMilestoneReflections)
        if (auto* milestone = milestoneWithNumber(number, record))
            milestone->completionReflection = firstCharacters(reflection, ChallengeLimits::summary);
    reopen(update, record);
    completeCheckpointsWithFinishedSteps(record);
    record.advanceAfterCompletedCheckpoint();

    if (record.activeMilestoneNumber) return;
    const auto ofTheDay = std::ranges::find_if(record.milestones,
        [&](const auto& milestone) { return milestone.includesDay(record.currentDay); });
    if (ofTheDay != record.milestones.end())
        record.activeMilestoneNumber = ofTheDay->milestoneNumber;
}
