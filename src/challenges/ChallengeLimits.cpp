#include "ChallengeLimits.h"

#include "base/Text.h"

#include <algorithm>

namespace {

template <typename Item>
void keepFirst(std::vector<Item>& items, qsizetype count)
{
    if (qsizetype(items.size()) > count) items.erase(items.begin() + count, items.end());
}

template <typename Item, typename Key>
void dropRepeated(std::vector<Item>& items, Key Item::* key)
{
    std::set<Key> taken;
    std::erase_if(items, [&](const Item& item) { return !taken.insert(item.*key).second; });
}

void cut(QString& text, qsizetype length) { text = firstCharacters(text, length); }
void cut(std::optional<QString>& text, qsizetype length)
{
    if (text) cut(*text, length);
}

void makeUnique(QString& id, std::set<QString>& taken)
{
    const QString given = id;
    for (int number = 2; !taken.insert(id).second; ++number)
        id = given + '-' + QString::number(number);
}

void sanitizeSteps(std::vector<ChallengeStep>& steps)
{
    keepFirst(steps, ChallengeLimits::steps);
    dropRepeated(steps, &ChallengeStep::id);
    for (auto& step : steps) {
        cut(step.text, ChallengeLimits::stepText);
        cut(step.artifactURL, ChallengeLimits::artifactURL);
    }
}

void sanitizeCheckpoints(std::vector<ChallengeCheckpoint>& checkpoints)
{
    keepFirst(checkpoints, ChallengeLimits::checkpoints);
    dropRepeated(checkpoints, &ChallengeCheckpoint::id);
    for (auto& checkpoint : checkpoints) {
        cut(checkpoint.title, ChallengeLimits::title);
        cut(checkpoint.outcomeSummary, ChallengeLimits::summary);
        checkpoint.estimatedMinutes = std::clamp<qint64>(checkpoint.estimatedMinutes, 15, 480);
        sanitizeSteps(checkpoint.steps);
    }
}

}

std::vector<ChallengeMilestone> sanitizedMilestones(
    std::vector<ChallengeMilestone> milestones, qint64 totalDays)
{
    keepFirst(milestones, ChallengeLimits::milestones);
    sortMilestonesByNumber(milestones);
    dropRepeated(milestones, &ChallengeMilestone::milestoneNumber);
    for (auto& milestone : milestones) {
        milestone.dayStart = std::max<qint64>(1, std::min(milestone.dayStart, totalDays));
        milestone.dayEnd = std::max(milestone.dayStart, std::min(milestone.dayEnd, totalDays));
        cut(milestone.title, ChallengeLimits::title);
        cut(milestone.summary, ChallengeLimits::summary);
        cut(milestone.completionReflection, ChallengeLimits::summary);
        sanitizeCheckpoints(milestone.checkpoints);
    }
    // Models number the steps of each checkpoint alike, and a tick would count in all of them.
    std::set<QString> checkpointIDs, stepIDs;
    for (auto& milestone : milestones)
        for (auto& checkpoint : milestone.checkpoints) {
            makeUnique(checkpoint.id, checkpointIDs);
            for (auto& step : checkpoint.steps) makeUnique(step.id, stepIDs);
        }
    return milestones;
}
