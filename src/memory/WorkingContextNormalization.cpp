#include "WorkingContextNormalization.h"

#include "base/Ids.h"
#include "base/Localized.h"
#include "base/Slugs.h"
#include "base/Text.h"

using Step = GeminiLiveTodoTask;
using Steps = std::vector<Step>;

QuillfernWorkingContextSnapshot normalizedSnapshot(QuillfernWorkingContextSnapshot snapshot)
{
    constexpr std::size_t maximumEventCount = 14;
    auto& events = snapshot.recentEvents;
    if (events.size() > maximumEventCount)
        events.erase(events.begin(), events.end() - maximumEventCount);
    for (auto& event : events) {
        event.text = normalizedSingleLineText(event.text, 700).value_or(QString());
        event.id = normalizedIdentifier(event.id).value_or(newUuidText());
    }
    std::erase_if(events, [](const auto& event) { return event.text.isEmpty(); });

    snapshot.schemaVersion = 1;
    snapshot.summaryText = normalizedSingleLineText(snapshot.summaryText, 2000).value_or(QString());
    snapshot.activePlan = normalizedPlan(std::move(snapshot.activePlan));
    return snapshot;
}

std::optional<QuillfernWorkingPlan> normalizedPlan(std::optional<QuillfernWorkingPlan> plan)
{
    if (!plan || plan->status != QuillfernWorkingPlanStatus::Active) return std::nullopt;
    plan->steps = normalizedSteps(plan->steps);
    if (plan->steps.empty()) return std::nullopt;
    plan->titleText = normalizedPlanTitle(plan->titleText);
    plan->sourceChallengeID = normalizedIdentifier(plan->sourceChallengeID);
    plan->activeStepID = resolvedActiveStepID(plan->activeStepID, plan->steps);
    plan->version = std::max(plan->version, qint64(0));
    return plan;
}

Steps normalizedSteps(const Steps& steps)
{
    std::set<QString> usedIDs;
    Steps result;
    for (const Step& step : steps) {
        if (result.size() == 40) break;
        const auto label = normalizedSingleLineText(step.labelText, 120);
        if (!label) continue;
        const QString base =
            stableIdentifier(step.id).value_or("step-" + QString::number(result.size() + 1));
        QString id = base;
        for (int number = 2; !usedIDs.insert(id).second; ++number)
            id = base + '-' + QString::number(number);
        result.push_back({id, *label, normalizedSingleLineText(step.detailText, 700), step.status});
    }
    return result;
}

QString normalizedPlanTitle(const QString& title)
{
    return normalizedSingleLineText(title, 120).value_or(localized("Current plan"));
}

std::optional<QString> normalizedIdentifier(const std::optional<QString>& text)
{
    return readableIdentifier(text.value_or(QString()), 64);
}

std::optional<QString> stableIdentifier(const std::optional<QString>& id)
{
    return normalizedIdentifier(normalizedIdentifier(id));
}

std::optional<QString> resolvedActiveStepID(
    const std::optional<QString>& requested, const Steps& steps)
{
    const auto requestedID = stableIdentifier(requested);
    if (requestedID && std::ranges::find(steps, *requestedID, &Step::id) != steps.end())
        return requestedID;
    using enum GeminiLiveTodoTaskStatus;
    for (const auto status : {Active, Blocked, Pending})
        if (const auto step = std::ranges::find(steps, status, &Step::status); step != steps.end())
            return step->id;
    if (steps.empty()) return std::nullopt;
    return steps.back().id;
}
