#include "ChallengeProgressSnapshot.h"

#include "base/Text.h"

#include <algorithm>

namespace {

qsizetype stepCount(const ChallengeMilestone& milestone)
{
    qsizetype count = 0;
    for (const auto& checkpoint : milestone.checkpoints)
        count += qsizetype(checkpoint.steps.size());
    return count;
}

// Steps or checkpoints.
qsizetype doneCount(const auto& items, const std::set<QString>& doneIDs)
{
    return std::ranges::count_if(
        items, [&](const auto& item) { return doneIDs.contains(item.id); });
}

qsizetype doneStepCount(const ChallengeMilestone& milestone, const std::set<QString>& doneIDs)
{
    qsizetype count = 0;
    for (const auto& checkpoint : milestone.checkpoints)
        count += doneCount(checkpoint.steps, doneIDs);
    return count;
}

// The lines of a text. In a format "%@" stands for a text and "%d" for a number.
class Lines {
public:
    void add(const char* format, const QStringList& values = {})
    {
        m_lines << fillFormat(QString::fromUtf8(format), values);
    }
    QString text() const { return m_lines.join('\n'); }

private:
    QStringList m_lines;
};

QString digits(qint64 number) { return QString::number(number); }

void describeActiveMilestone(
    const ChallengeProgressSnapshot& challenge, const ChallengeMilestone& milestone, Lines& lines)
{
    const QString week = digits(milestone.milestoneNumber);
    lines.add("- Active week: Week %d — %@ (Days %d–%d)",
        {week, milestone.title, digits(milestone.dayStart), digits(milestone.dayEnd)});
    if (const auto steps = challenge.activeMilestoneStepCount())
        lines.add("- Week %d progress: %d of %d steps complete",
            {week, digits(challenge.activeMilestoneCompletedStepCount()), digits(steps)});

    if (const auto* checkpoint = challenge.activeCheckpoint()) {
        lines.add("- Active checkpoint: id=%@ — \"%@\" (~%d min)",
            {checkpoint->id, checkpoint->title, digits(checkpoint->estimatedMinutes)});
        if (!checkpoint->steps.empty())
            lines.add("  Steps in this checkpoint (mark each done via completedStepIDs as the user "
                      "finishes it):");
        for (const auto& step : checkpoint->steps) {
            const bool isDone = challenge.completedStepIDs.contains(step.id);
            lines.add("    %@ id=%@ — %@", {isDone ? "[done]" : "[pending]", step.id, step.text});
        }
    }

    bool isFirst = true;
    for (const auto& checkpoint : milestone.checkpoints) {
        if (checkpoint.id == challenge.activeCheckpointID) continue;
        if (std::exchange(isFirst, false))
            lines.add("- Other checkpoints in Week %d (id — title — N/M steps):", {week});
        const bool isDone = challenge.completedCheckpointIDs.contains(checkpoint.id);
        lines.add("    %@ — \"%@\" — %d/%d%@",
            {checkpoint.id, checkpoint.title,
                digits(doneCount(checkpoint.steps, challenge.completedStepIDs)),
                digits(qint64(checkpoint.steps.size())), isDone ? " (done)" : ""});
    }
}

void describeDoneMilestones(const ChallengeProgressSnapshot& challenge, Lines& lines)
{
    auto done = challenge.milestones;
    const auto* const active = challenge.activeMilestone();
    std::erase_if(done, [&](const ChallengeMilestone& milestone) {
        return milestone.status(challenge.currentDay, challenge.completedCheckpointIDs)
            != ChallengeMilestoneStatus::Done
            || (active && active->milestoneNumber == milestone.milestoneNumber
                && !milestone.isFinished(challenge.completedCheckpointIDs));
    });
    if (done.empty()) return;
    sortMilestonesByNumber(done);

    QStringList weeks;
    for (const auto& milestone : done)
        weeks << fillFormat("Week %d (%@)", {digits(milestone.milestoneNumber), milestone.title});
    lines.add("- Already complete: %@", {weeks.join(", ")});
    for (const auto& milestone : done)
        if (const QString reflection = milestone.completionReflection.value_or(QString());
            !reflection.isEmpty())
            lines.add("  Week %d reflection: %@", {digits(milestone.milestoneNumber), reflection});
}

QString exampleStepID(const ChallengeProgressSnapshot& challenge)
{
    if (const auto* checkpoint = challenge.activeCheckpoint())
        for (const auto& step : checkpoint->steps)
            if (!challenge.completedStepIDs.contains(step.id)) return step.id;
    return "step-id-from-list-above";
}

}

ChallengeProgressSnapshot ChallengeProgressSnapshot::of(
    const ChallengeRecord& record, std::optional<QString> phaseInsight)
{
    ChallengeProgressSnapshot snapshot{.challengeID = record.id,
        .title = record.title,
        .currentDay = record.currentDay,
        .totalDays = record.totalDays,
        .activeMilestoneNumber = record.activeMilestoneNumber,
        .activeCheckpointID = record.activeCheckpointID,
        .phaseInsight = std::move(phaseInsight),
        .milestones = record.milestones,
        .completedCheckpointIDs = record.completedCheckpointIDs,
        .completedStepIDs = record.completedStepIDs,
        .status = record.status};
    sortMilestonesByNumber(snapshot.milestones);
    return snapshot;
}

const ChallengeMilestone* ChallengeProgressSnapshot::activeMilestone() const
{
    const auto found = std::ranges::find_if(milestones, [this](const auto& milestone) {
        return activeMilestoneNumber ? milestone.milestoneNumber == *activeMilestoneNumber
                                     : milestone.status(currentDay, completedCheckpointIDs)
                == ChallengeMilestoneStatus::Active;
    });
    return found == milestones.end() ? nullptr : &*found;
}

const ChallengeCheckpoint* ChallengeProgressSnapshot::activeCheckpoint() const
{
    const auto* milestone = activeMilestone();
    if (!milestone || !activeCheckpointID) return nullptr;
    const auto found =
        std::ranges::find(milestone->checkpoints, *activeCheckpointID, &ChallengeCheckpoint::id);
    return found == milestone->checkpoints.end() ? nullptr : &*found;
}

qsizetype ChallengeProgressSnapshot::totalStepCount() const
{
    qsizetype count = 0;
    for (const auto& milestone : milestones) count += stepCount(milestone);
    return count;
}

qsizetype ChallengeProgressSnapshot::completedStepCount() const
{
    qsizetype count = 0;
    for (const auto& milestone : milestones) count += doneStepCount(milestone, completedStepIDs);
    return count;
}

qsizetype ChallengeProgressSnapshot::activeMilestoneStepCount() const
{
    const auto* milestone = activeMilestone();
    return milestone ? stepCount(*milestone) : 0;
}

qsizetype ChallengeProgressSnapshot::activeMilestoneCompletedStepCount() const
{
    const auto* milestone = activeMilestone();
    return milestone ? doneStepCount(*milestone, completedStepIDs) : 0;
}

qsizetype ChallengeProgressSnapshot::totalCheckpointCount() const
{
    qsizetype count = 0;
    for (const auto& milestone : milestones) count += qsizetype(milestone.checkpoints.size());
    return count;
}

qsizetype ChallengeProgressSnapshot::completedCheckpointCount() const
{
    qsizetype count = 0;
    for (const auto& milestone : milestones)
        count += doneCount(milestone.checkpoints, completedCheckpointIDs);
    return count;
}

QString ChallengeProgressSnapshot::progressContextText() const
{
    Lines lines;
    lines.add("Active challenge progress (use these exact IDs when calling "
              "update_challenge_progress — never invent new ones):");
    lines.add("- challengeID: %@", {challengeID});
    lines.add("- Title: \"%@\"", {title});
    lines.add("- Current position: Day %d of %d", {digits(currentDay), digits(totalDays)});
    if (status == ChallengeStatus::Paused)
        lines.add("- Challenge status: paused. Do not tell the user they are behind; help them "
                  "resume gently if they choose to work on it.");
    if (const auto* milestone = activeMilestone())
        describeActiveMilestone(*this, *milestone, lines);
    if (const auto checkpoints = totalCheckpointCount())
        lines.add("- Overall: %d of %d steps · %d of %d checkpoints complete",
            {digits(completedStepCount()), digits(totalStepCount()),
                digits(completedCheckpointCount()), digits(checkpoints)});
    describeDoneMilestones(*this, lines);
    if (const QString insight = phaseInsight.value_or(QString()); !insight.isEmpty())
        lines.add("- Last coaching note: %@", {insight});

    lines.add("Usage rules:");
    lines.add("- When the user finishes a step, call update_challenge_progress with "
              "challengeID=%@ and completedStepIDs set to the exact step id from above (e.g. "
              "[\"%@\"]). Do not invent IDs.",
        {challengeID, exampleStepID(*this)});
    lines.add("- When every step in a checkpoint is done, also pass the checkpoint id in "
              "completedCheckpointIDs. When all checkpoints in a week are done, the week closes "
              "automatically.");
    lines.add("- Do not ask the user to repeat completed checkpoints or weeks unless they "
              "explicitly want to redo a step.");
    return lines.text();
}

ChallengeProgressSnapshot JsonValue<ChallengeProgressSnapshot>::read(const Json& json)
{
    auto snapshot = readRecord<ChallengeProgressSnapshot>(json);
    readChallengePhases(json, snapshot.milestones, snapshot.activeMilestoneNumber);
    return snapshot;
}
