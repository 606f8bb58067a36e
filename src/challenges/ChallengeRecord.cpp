#include "ChallengeRecord.h"

#include "base/Clock.h"

#include <algorithm>

namespace {

struct ChallengePhaseDefinition {
    qint64 phaseNumber = 0;
    QString title;
    qint64 dayStart = 0;
    qint64 dayEnd = 0;
    QString description;
    std::optional<QString> completionReflection;

    static void fields(auto& self, auto&& field)
    {
        field("phase_number", self.phaseNumber);
        field("title", self.title);
        field("day_start", self.dayStart);
        field("day_end", self.dayEnd);
        field("description", self.description);
        field("completion_reflection", self.completionReflection);
    }
};

template <typename T>
std::optional<T> optionalField(const Json& json, const char* key)
{
    const auto found = json.find(key);
    if (found == json.end()) return std::nullopt;
    try {
        return fromJson<std::optional<T>>(*found);
    } catch (const JsonError& error) {
        throw error.within(key);
    }
}

// The first by number.
const ChallengeMilestone* milestoneOfDay(
    const std::vector<ChallengeMilestone>& milestones, qint64 day)
{
    const ChallengeMilestone* first = nullptr;
    for (const auto& milestone : milestones)
        if (milestone.includesDay(day)
            && (!first || milestone.milestoneNumber < first->milestoneNumber))
            first = &milestone;
    return first;
}

}

bool ChallengeMilestone::isFinished(const std::set<QString>& completedCheckpointIDs) const
{
    const bool hasDoneAll = !checkpoints.empty()
        && std::ranges::all_of(checkpoints, [&](const ChallengeCheckpoint& checkpoint) {
               return completedCheckpointIDs.contains(checkpoint.id);
           });
    return completionReflection || hasDoneAll;
}

ChallengeMilestoneStatus ChallengeMilestone::status(
    qint64 currentDay, const std::set<QString>& completedCheckpointIDs) const
{
    if (isFinished(completedCheckpointIDs) || dayEnd < currentDay)
        return ChallengeMilestoneStatus::Done;
    return currentDay < dayStart ? ChallengeMilestoneStatus::Upcoming
                                 : ChallengeMilestoneStatus::Active;
}

void sortMilestonesByNumber(std::vector<ChallengeMilestone>& milestones)
{
    std::ranges::stable_sort(milestones, {}, &ChallengeMilestone::milestoneNumber);
}

ChallengeRecord ChallengeRecord::starting(QString id, QString title, qint64 totalDays,
    std::vector<ChallengeMilestone> milestones, const QDateTime& now)
{
    ChallengeRecord record{.id = std::move(id),
        .title = std::move(title),
        .totalDays = totalDays,
        .milestones = std::move(milestones),
        .createdAt = now,
        .updatedAt = now};
    if (record.milestones.empty()) return record;
    const auto* first = milestoneOfDay(record.milestones, 1);
    if (!first) first = &record.milestones.front();
    record.activeMilestoneNumber = first->milestoneNumber;
    if (!first->checkpoints.empty()) record.activeCheckpointID = first->checkpoints.front().id;
    return record;
}

qint64 ChallengeRecord::computedCurrentDay(const QDateTime& now) const
{
    // Bounded, because a stored duration may be any number.
    const auto paused = qint64(std::min(totalPausedDuration, 1e11) * 1000);
    const QDate start = createdAt.addMSecs(paused).toLocalTime().date();
    const QDateTime end = status == ChallengeStatus::Paused ? pausedAt.value_or(now) : now;
    const qint64 day = start.daysTo(end.toLocalTime().date()) + 1;
    return std::clamp<qint64>(day, 1, std::max<qint64>(1, totalDays));
}

const ChallengeMilestone* ChallengeRecord::activeMilestone() const
{
    if (activeMilestoneNumber) {
        const auto named = std::ranges::find(
            milestones, *activeMilestoneNumber, &ChallengeMilestone::milestoneNumber);
        if (named != milestones.end()) return &*named;
    }
    return milestoneOfDay(milestones, currentDay);
}

void ChallengeRecord::alignActiveMilestoneWithCurrentDay()
{
    const auto* milestone = activeMilestone();
    if (!milestone || milestone->dayStart <= currentDay)
        milestone = milestoneOfDay(milestones, currentDay);
    if (milestone) goTo(*milestone);
}

void ChallengeRecord::goTo(const ChallengeMilestone& milestone)
{
    activeMilestoneNumber = milestone.milestoneNumber;
    const auto& checkpoints = milestone.checkpoints;
    const auto isOpen = [this](const ChallengeCheckpoint& checkpoint) {
        return !completedCheckpointIDs.contains(checkpoint.id);
    };
    if (std::ranges::any_of(checkpoints, [&](const ChallengeCheckpoint& checkpoint) {
            return checkpoint.id == activeCheckpointID && isOpen(checkpoint);
        }))
        return;
    auto next = std::ranges::find_if(checkpoints, isOpen);
    if (next == checkpoints.end()) next = checkpoints.begin();
    activeCheckpointID = next == checkpoints.end() ? std::nullopt : std::optional(next->id);
}

void ChallengeRecord::alignWithDayOf(const QDateTime& now)
{
    const qint64 formerDay = std::exchange(currentDay, computedCurrentDay(now));
    const auto* const milestone = activeMilestone();
    if (currentDay == formerDay && milestone && !milestone->isFinished(completedCheckpointIDs))
        goTo(*milestone);
    else
        alignActiveMilestoneWithCurrentDay();
}

void ChallengeRecord::advanceAfterCompletedCheckpoint()
{
    // A milestone without checkpoints is worked on as a whole.
    struct Part {
        const ChallengeMilestone& milestone;
        std::optional<QString> checkpointID;
    };
    std::vector<Part> parts;
    auto ordered = milestones;
    sortMilestonesByNumber(ordered);
    for (const auto& milestone : ordered) {
        if (milestone.checkpoints.empty()) parts.push_back({milestone, {}});
        for (const auto& checkpoint : milestone.checkpoints)
            parts.push_back({milestone, checkpoint.id});
    }
    const auto isOpen = [this](const Part& part) {
        return part.checkpointID ? !completedCheckpointIDs.contains(*part.checkpointID)
                                 : !part.milestone.completionReflection;
    };
    const auto current = std::ranges::find_if(parts, [this](const Part& part) {
        return part.checkpointID == activeCheckpointID
            && (activeCheckpointID || part.milestone.milestoneNumber == activeMilestoneNumber);
    });
    const bool isKnown = current != parts.end();
    if (isKnown ? isOpen(*current)
                : !activeCheckpointID || !completedCheckpointIDs.contains(*activeCheckpointID))
        return;

    const auto next = std::find_if(isKnown ? current : parts.begin(), parts.end(), isOpen);
    if (next != parts.end()) {
        activeMilestoneNumber = next->milestone.milestoneNumber;
        activeCheckpointID = next->checkpointID;
    } else {
        activeCheckpointID.reset();
        if (!isKnown) activeMilestoneNumber.reset();
    }
}

void ChallengeRecord::resume(const QDateTime& now)
{
    if (status != ChallengeStatus::Paused) return;
    if (pausedAt) totalPausedDuration += std::max<qint64>(0, pausedAt->msecsTo(now)) / 1000.0;
    pausedAt.reset();
    status = ChallengeStatus::Active;
    updatedAt = now;
    alignWithDayOf(now);
}

ChallengeRecord JsonValue<ChallengeRecord>::read(const Json& json)
{
    auto record = readRecord<ChallengeRecord>(json);
    readChallengePhases(json, record.milestones, record.activeMilestoneNumber);
    record.schemaVersion = optionalField<qint64>(json, "schema_version").value_or(1);
    record.totalPausedDuration = std::max(0.0, record.totalPausedDuration);
    if (!record.updatedAt.isValid()) record.updatedAt = SystemClock().now();
    if (!record.createdAt.isValid()) record.createdAt = record.updatedAt;
    return record;
}

Json JsonValue<ChallengeRecord>::write(const ChallengeRecord& record)
{
    Json json = writeRecord(record);
    json["schema_version"] = 2;
    return json;
}

void readChallengePhases(const Json& json, std::vector<ChallengeMilestone>& milestones,
    std::optional<qint64>& activeMilestoneNumber)
{
    if (milestones.empty()) {
        const auto phases = optionalField<std::vector<ChallengePhaseDefinition>>(json, "phases");
        for (const auto& phase : phases.value_or(std::vector<ChallengePhaseDefinition>()))
            milestones.push_back({.milestoneNumber = phase.phaseNumber,
                .title = phase.title,
                .summary = phase.description,
                .dayStart = phase.dayStart,
                .dayEnd = phase.dayEnd,
                .completionReflection = phase.completionReflection});
    }
    if (!activeMilestoneNumber)
        activeMilestoneNumber = optionalField<qint64>(json, "active_phase_number");
}
