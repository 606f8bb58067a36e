#pragma once

#include "memory/QuillfernWorkingContext.h"

// Owns the current working context: what the user is doing right now. Summary and plan belong to
// the project at work and are asked for there.
class QuillfernWorkingContextManager {
public:
    struct Work {
        QString projectID;
        QString summaryText;
        std::optional<QuillfernWorkingPlan> plan;
    };
    using AskForWork = std::function<std::optional<Work>()>;

    explicit QuillfernWorkingContextManager(
        const Clock& clock, AskForWork work = [] { return std::nullopt; });

    // As the backend gets it, with the events of the project at work and of none.
    QuillfernWorkingContextSnapshot currentSnapshot() const;
    // As it is stored, with the events of all projects.
    QuillfernWorkingContextSnapshot completeSnapshot() const;
    // The context for the live model.
    QString promptText() const;
    // The plan with its steps, but without their details.
    QString planOutlineText() const;

    // Puts a stored context in place, or an empty one, without a call of onSnapshotChanged.
    void replaceSnapshot(std::optional<QuillfernWorkingContextSnapshot> snapshot);

    // Records a question with its answer, and what the backend learned from them. Without
    // the project that it was asked in, it is told of in all.
    void applyTurn(const QString& question, const QString& answer, const QStringList& news = {},
        const std::optional<QString>& projectID = {});
    // The live model shows the plan of that title, or hides the plan.
    void notePlan(const std::optional<QString>& title);

    // Called after every change, so that the context can be stored.
    std::function<void()> onSnapshotChanged;

private:
    void appendEvent(QuillfernWorkingContextEventKind kind, const QString& text,
        const std::optional<QString>& projectID);
    void commit();

    const Clock& m_clock;
    const AskForWork m_work;
    QuillfernWorkingContextSnapshot m_snapshot; // only its events are read
};
