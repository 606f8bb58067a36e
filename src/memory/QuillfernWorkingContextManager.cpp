#include "QuillfernWorkingContextManager.h"

#include "base/Ids.h"
#include "base/Text.h"
#include "memory/LooseComparison.h"
#include "memory/VisiblePlan.h"
#include "memory/WorkingContextNormalization.h"

namespace {

using EventKind = QuillfernWorkingContextEventKind;
using Challenges = std::vector<ChallengeProgressSnapshot>;

void appendEvent(QuillfernWorkingContextSnapshot& snapshot, EventKind kind, const QString& text)
{
    if (const auto line = normalizedSingleLineText(text, 700))
        snapshot.recentEvents.push_back({newUuidText(), kind, *line, snapshot.updatedAt});
}

QString planPromptText(const QuillfernWorkingPlan& plan)
{
    QString text = "Active plan v" + QString::number(plan.version) + ": " + plan.titleText;
    int number = 0;
    for (const auto& step : plan.steps) {
        text += '\n' + QString::number(++number) + ". [" + nameOf(step.status);
        text += (step.id == plan.activeStepID ? " current] " : "] ") + step.labelText;
        if (step.detailText) text += " - " + *step.detailText;
    }
    return text;
}

}

QuillfernWorkingContextManager::QuillfernWorkingContextManager(const Clock& clock)
    : m_clock(clock)
    , m_currentSnapshot{.updatedAt = clock.now()}
{
}

QString QuillfernWorkingContextManager::promptText() const
{
    const QString summary = m_currentSnapshot.summaryText.trimmed();
    const auto& plan = m_currentSnapshot.activePlan;
    const auto& events = m_currentSnapshot.recentEvents;

    QString text =
        "Working summary: " + (summary.isEmpty() ? "No durable workflow summary yet." : summary)
        + "\n\n" + (plan ? planPromptText(*plan) : "Active plan: None.") + "\n\nRecent events:";
    if (events.empty()) text += " None.";
    for (auto event = events.end() - std::min<std::ptrdiff_t>(6, events.size());
        event != events.end(); ++event)
        text += "\n- [" + nameOf(event->kind) + "] " + event->text;
    return firstCharacters(text, 4000);
}

std::optional<GeminiLiveTodoPlanDirective> QuillfernWorkingContextManager::todoPlanDirective() const
{
    const auto& plan = m_currentSnapshot.activePlan;
    if (!plan) return std::nullopt;
    GeminiLiveTodoPlan visible{plan->titleText, plan->activeStepID, {}};
    for (const auto& step : plan->steps)
        visible.tasks.push_back({step.id, step.labelText, step.detailText, step.status});
    return GeminiLiveTodoPlanDirective{.plan = visible};
}

void QuillfernWorkingContextManager::replaceSnapshot(
    std::optional<QuillfernWorkingContextSnapshot> snapshot)
{
    m_currentSnapshot = snapshot ? normalizedSnapshot(std::move(*snapshot))
                                 : QuillfernWorkingContextSnapshot{.updatedAt = m_clock.now()};
}

void QuillfernWorkingContextManager::applyTurn(const QString& question, const QString& answer,
    const std::optional<QuillfernWorkingContextPatch>& contextPatch,
    const std::optional<QuillfernWorkingPlanPatch>& planPatch, ChallengeSource challengeSource)
{
    auto snapshot = changedSnapshot();
    appendEvent(snapshot, EventKind::UserQuestion, question);
    appendEvent(snapshot, EventKind::AssistantAnswer, answer);
    if (contextPatch) {
        snapshot.summaryText = normalizedSingleLineText(contextPatch->summaryText, 2000)
                                   .value_or(snapshot.summaryText);
        for (const QString& text : contextPatch->recentEvents)
            appendEvent(snapshot, EventKind::ContextUpdate, text);
    }
    snapshot.activePlan =
        patchedPlan(planPatch, snapshot.activePlan, snapshot.updatedAt, challengeSource);
    commit(std::move(snapshot));
}

std::optional<GeminiLiveTodoPlanDirective> QuillfernWorkingContextManager::syncVisibleTodoPlan(
    const GeminiLiveTodoPlanDirective& directive, const std::optional<QString>& sourceChallengeID)
{
    if (directive.shouldHidePlan) {
        changePlan(std::nullopt, "The visible task plan was cleared.");
        return GeminiLiveTodoPlanDirective{.shouldHidePlan = true};
    }
    if (!directive.plan) return std::nullopt;
    const auto plan = workingPlanFromVisiblePlan(
        *directive.plan, m_currentSnapshot.activePlan, sourceChallengeID, m_clock.now());
    changePlan(plan, "The current task plan is now: " + plan.titleText + ".");
    return todoPlanDirective();
}

bool QuillfernWorkingContextManager::replaceActivePlan(std::optional<QuillfernWorkingPlan> plan)
{
    if (normalizedPlan(plan) == m_currentSnapshot.activePlan) return false;
    auto snapshot = changedSnapshot();
    snapshot.activePlan = std::move(plan);
    commit(std::move(snapshot));
    return true;
}

bool QuillfernWorkingContextManager::clearPlanForFreshLiveSession()
{
    if (!m_currentSnapshot.activePlan) return false;
    changePlan(std::nullopt, "The current task plan was cleared for a fresh Live session.");
    return true;
}

bool QuillfernWorkingContextManager::clearChallengePlanKeeping(
    const std::optional<QString>& challengeID)
{
    const auto& plan = m_currentSnapshot.activePlan;
    const auto source = plan ? stableIdentifier(plan->sourceChallengeID) : std::nullopt;
    return source && source != stableIdentifier(challengeID) && leaveChallenge();
}

bool QuillfernWorkingContextManager::clearChallengePlanMatching(const Challenges& challenges)
{
    const auto& plan = m_currentSnapshot.activePlan;
    const auto belongs = [&plan](const auto& challenge) {
        return planBelongsToChallenge(*plan, challenge);
    };
    return plan && std::ranges::any_of(challenges, belongs) && leaveChallenge();
}

bool QuillfernWorkingContextManager::clearPlansOfInactiveChallenges(
    Challenges challenges, const std::optional<QString>& activeChallengeID)
{
    std::erase_if(
        challenges, [activeID = stableIdentifier(activeChallengeID)](const auto& challenge) {
            return stableIdentifier(challenge.challengeID) == activeID;
        });
    return clearChallengePlanMatching(challenges);
}

QuillfernWorkingContextSnapshot QuillfernWorkingContextManager::changedSnapshot() const
{
    auto snapshot = m_currentSnapshot;
    snapshot.updatedAt = m_clock.now();
    return snapshot;
}

void QuillfernWorkingContextManager::commit(QuillfernWorkingContextSnapshot candidate)
{
    const auto snapshot = normalizedSnapshot(std::move(candidate));
    if (snapshot == m_currentSnapshot) return;
    m_currentSnapshot = snapshot;
    if (onSnapshotChanged) onSnapshotChanged(snapshot);
}

void QuillfernWorkingContextManager::changePlan(
    std::optional<QuillfernWorkingPlan> plan, const QString& eventText)
{
    auto snapshot = changedSnapshot();
    appendEvent(snapshot, EventKind::PlanUpdate, eventText);
    snapshot.activePlan = std::move(plan);
    commit(std::move(snapshot));
}

bool QuillfernWorkingContextManager::leaveChallenge()
{
    changePlan(std::nullopt, "The challenge task plan was cleared after leaving the challenge.");
    return true;
}
