#pragma once

#include "memory/QuillfernWorkingContext.h"
#include "memory/WorkingPlanPatch.h"

// Owns the current working context: what the user is doing right now.
class QuillfernWorkingContextManager {
public:
    explicit QuillfernWorkingContextManager(const Clock& clock);

    const QuillfernWorkingContextSnapshot& currentSnapshot() const { return m_currentSnapshot; }
    // The context for the live model and the backend.
    QString promptText() const;
    // What the todo panel shows for the plan.
    std::optional<GeminiLiveTodoPlanDirective> todoPlanDirective() const;

    // Puts a stored context in place, or an empty one, without a call of onSnapshotChanged.
    void replaceSnapshot(std::optional<QuillfernWorkingContextSnapshot> snapshot);

    // Records a question with its answer and what the backend made of them.
    void applyTurn(const QString& question, const QString& answer,
        const std::optional<QuillfernWorkingContextPatch>& contextPatch,
        const std::optional<QuillfernWorkingPlanPatch>& planPatch, ChallengeSource challengeSource);

    // Mirrors the todo plan that the live model shows. Returns what to show instead, if anything.
    std::optional<GeminiLiveTodoPlanDirective> syncVisibleTodoPlan(
        const GeminiLiveTodoPlanDirective& directive,
        const std::optional<QString>& sourceChallengeID);

    // The others return whether the plan has changed.
    bool replaceActivePlan(std::optional<QuillfernWorkingPlan> plan);
    bool clearPlanForFreshLiveSession();
    // Drops a plan that came from another challenge than the given one.
    bool clearChallengePlanKeeping(const std::optional<QString>& challengeID);
    // Drops a plan that belongs to one of the challenges.
    bool clearChallengePlanMatching(const std::vector<ChallengeProgressSnapshot>& challenges);
    bool clearPlansOfInactiveChallenges(std::vector<ChallengeProgressSnapshot> challenges,
        const std::optional<QString>& activeChallengeID);

    // Called after every change, so that the context can be stored and shown.
    std::function<void(const QuillfernWorkingContextSnapshot&)> onSnapshotChanged;

private:
    QuillfernWorkingContextSnapshot changedSnapshot() const;
    void commit(QuillfernWorkingContextSnapshot candidate);
    void changePlan(std::optional<QuillfernWorkingPlan> plan, const QString& eventText);
    bool leaveChallenge();

    const Clock& m_clock;
    QuillfernWorkingContextSnapshot m_currentSnapshot;
};
