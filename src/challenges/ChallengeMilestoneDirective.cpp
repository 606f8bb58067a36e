#include "ChallengeMilestoneDirective.h"

#include "ChallengeLimits.h"
#include "base/Ids.h"
#include "base/Text.h"
#include "live/values/LenientValues.h"

#include <algorithm>
#include <ranges>

namespace {

constexpr qsizetype challengeIDLength = 64;
constexpr qsizetype itemIDLength = 80;

std::optional<qint64> integer(const Json& arguments, const char* key)
{
    return lenientInteger(arguments, key, OuterSpace::Refused);
}

QString idOrNew(const Json& arguments, qsizetype maximumLength)
{
    return singleLineText(arguments, "id", maximumLength).value_or(newUuidText());
}

// Entries after the first ones are not looked at, even when some of those are unusable.
auto firstEntries(const Json& arguments, const char* key, qsizetype count)
{
    return objectList(arguments, key) | std::views::take(count);
}

std::vector<ChallengeStep> parseChallengeSteps(const Json& checkpoint)
{
    std::vector<ChallengeStep> steps;
    for (const Json& entry : firstEntries(checkpoint, "steps", ChallengeLimits::steps))
        if (const auto text = singleLineText(entry, "text", ChallengeLimits::stepText))
            steps.push_back({idOrNew(entry, itemIDLength), *text,
                singleLineText(entry, "artifactURL", ChallengeLimits::artifactURL)});
    return steps;
}

std::vector<ChallengeCheckpoint> parseChallengeCheckpoints(const Json& milestone)
{
    std::vector<ChallengeCheckpoint> checkpoints;
    for (const Json& entry : firstEntries(milestone, "checkpoints", ChallengeLimits::checkpoints))
        if (const auto title = singleLineText(entry, "title", ChallengeLimits::title))
            checkpoints.push_back({.id = idOrNew(entry, itemIDLength),
                .title = *title,
                .outcomeSummary =
                    singleLineText(entry, {"outcomeSummary", "outcome"}, ChallengeLimits::summary)
                        .value_or(QString()),
                .estimatedMinutes = integer(entry, "estimatedMinutes").value_or(150),
                .steps = parseChallengeSteps(entry)});
    return checkpoints;
}

std::optional<ChallengeMilestone> parseChallengeMilestone(const Json& entry)
{
    const auto number = integer(entry, "milestoneNumber");
    const auto title = singleLineText(entry, "title", ChallengeLimits::title);
    const auto dayStart = integer(entry, "dayStart");
    const auto dayEnd = integer(entry, "dayEnd");
    if (!number || *number < 1 || !title || !dayStart || !dayEnd) return std::nullopt;
    return ChallengeMilestone{.milestoneNumber = *number,
        .title = *title,
        .summary = singleLineText(entry, "summary", ChallengeLimits::summary).value_or(QString()),
        .dayStart = *dayStart,
        .dayEnd = *dayEnd,
        .checkpoints = parseChallengeCheckpoints(entry),
        .completionReflection =
            singleLineText(entry, "completionReflection", ChallengeLimits::summary)};
}

std::vector<ChallengeMilestone> parseChallengeMilestones(const Json& arguments)
{
    std::vector<ChallengeMilestone> milestones;
    std::set<qint64> numbers;
    for (const Json& entry : objectList(arguments, "milestones")) {
        auto milestone = parseChallengeMilestone(entry);
        if (milestone && numbers.insert(milestone->milestoneNumber).second)
            milestones.push_back(std::move(*milestone));
    }
    return milestones;
}

// Inner spaces stay, because ids are compared to the letter.
QStringList parseChallengeIDList(const Json& arguments, const char* key)
{
    QStringList ids;
    const Json* entries = firstPresent(arguments, {key});
    if (!entries || !entries->is_array()) return ids;
    for (const Json& entry : *entries)
        if (entry.is_string())
            ids << firstCharacters(fromJson<QString>(entry).trimmed(), itemIDLength);
    ids.removeAll(QString());
    ids.removeDuplicates();
    return ids;
}

std::vector<CompletedMilestoneReflection> parseCompletedMilestoneReflections(const Json& arguments)
{
    std::vector<CompletedMilestoneReflection> reflections;
    std::set<qint64> numbers;
    for (const Json& entry :
        firstEntries(arguments, "completedMilestoneReflections", ChallengeLimits::milestones)) {
        const auto number = integer(entry, "milestoneNumber");
        const auto reflection = singleLineText(entry, "reflection", ChallengeLimits::summary);
        if (number && reflection && numbers.insert(*number).second)
            reflections.push_back({*number, *reflection});
    }
    return reflections;
}

}

std::optional<ChallengeRecord> fromInitChallengeArguments(
    const Json& arguments, const QDateTime& now)
{
    const auto title = singleLineText(arguments, "title", ChallengeLimits::challengeTitle);
    const qint64 totalDays = std::clamp<qint64>(
        integer(arguments, "totalDays").value_or(30), 1, ChallengeLimits::totalDays);
    auto milestones = parseChallengeMilestones(arguments);
    if (!title || milestones.empty() || milestones.size() > ChallengeLimits::milestones)
        return std::nullopt;
    return ChallengeRecord::starting(idOrNew(arguments, challengeIDLength), *title, totalDays,
        sanitizedMilestones(std::move(milestones), totalDays), now);
}

std::optional<ChallengeProgressUpdate> fromUpdateProgressArguments(const Json& arguments)
{
    const auto challengeID = singleLineText(arguments, "challengeID", challengeIDLength);
    if (!challengeID) return std::nullopt;
    ChallengeProgressUpdate update{.challengeID = *challengeID,
        .currentDay = integer(arguments, "currentDay"),
        .activeMilestoneNumber = integer(arguments, "activeMilestoneNumber"),
        .activeCheckpointID = singleLineText(arguments, "activeCheckpointID", itemIDLength),
        .phaseInsight = singleLineText(arguments, "phaseInsight", ChallengeLimits::summary),
        .completedCheckpointIDs = parseChallengeIDList(arguments, "completedCheckpointIDs"),
        .completedStepIDs = parseChallengeIDList(arguments, "completedStepIDs"),
        .completedMilestoneReflections = parseCompletedMilestoneReflections(arguments)};
    if (update == ChallengeProgressUpdate{.challengeID = *challengeID}) return std::nullopt;
    if (update.currentDay)
        update.currentDay = std::clamp<qint64>(*update.currentDay, 1, ChallengeLimits::totalDays);
    return update;
}
