#include "QuillfernWorkingContextManager.h"

#include "base/Ids.h"
#include "base/Text.h"
#include "memory/WorkingContextNormalization.h"

namespace {

using EventKind = QuillfernWorkingContextEventKind;

// An event's id begins with that of its project. Those that belong to none have no such beginning
// and are only as long as one id.
QString beginningOf(const QString& projectID) { return projectID.toLower() + '-'; }

bool isOfOtherProject(const QuillfernWorkingContextEvent& event, const QString& projectID)
{
    constexpr qsizetype idLength = 36;
    return event.id.size() > idLength && !event.id.startsWith(beginningOf(projectID));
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

QuillfernWorkingContextManager::QuillfernWorkingContextManager(const Clock& clock, AskForWork work)
    : m_clock(clock)
    , m_work(std::move(work))
    , m_snapshot{.updatedAt = clock.now()}
{
}

QuillfernWorkingContextSnapshot QuillfernWorkingContextManager::currentSnapshot() const
{
    auto snapshot = completeSnapshot();
    const QString projectID = m_work().value_or(Work()).projectID;
    std::erase_if(snapshot.recentEvents,
        [&](const auto& event) { return isOfOtherProject(event, projectID); });
    return snapshot;
}

QuillfernWorkingContextSnapshot QuillfernWorkingContextManager::completeSnapshot() const
{
    auto snapshot = m_snapshot;
    auto work = m_work().value_or(Work());
    snapshot.summaryText = std::move(work.summaryText);
    snapshot.activePlan = std::move(work.plan);
    return normalizedSnapshot(std::move(snapshot));
}

QString QuillfernWorkingContextManager::promptText() const
{
    const auto snapshot = currentSnapshot();
    const QString summary = snapshot.summaryText.trimmed();
    const auto& plan = snapshot.activePlan;
    const auto& events = snapshot.recentEvents;

    QString text =
        "Working summary: " + (summary.isEmpty() ? "No durable workflow summary yet." : summary)
        + "\n\n" + (plan ? planPromptText(*plan) : "Active plan: None.") + "\n\nRecent events:";
    if (events.empty()) text += " None.";
    for (auto event = events.end() - std::min<std::ptrdiff_t>(6, events.size());
        event != events.end(); ++event)
        text += "\n- [" + nameOf(event->kind) + "] " + event->text;
    return firstCharacters(text, 4000);
}

QString QuillfernWorkingContextManager::planOutlineText() const
{
    auto plan = currentSnapshot().activePlan;
    if (!plan) return {};
    for (auto& step : plan->steps) step.detailText.reset();
    return planPromptText(*plan);
}

void QuillfernWorkingContextManager::replaceSnapshot(
    std::optional<QuillfernWorkingContextSnapshot> snapshot)
{
    m_snapshot = snapshot ? normalizedSnapshot(std::move(*snapshot))
                          : QuillfernWorkingContextSnapshot{.updatedAt = m_clock.now()};
}

void QuillfernWorkingContextManager::applyTurn(const QString& question, const QString& answer,
    const QStringList& news, const std::optional<QString>& projectID)
{
    m_snapshot.updatedAt = m_clock.now();
    appendEvent(EventKind::UserQuestion, question, projectID);
    appendEvent(EventKind::AssistantAnswer, answer, projectID);
    for (const QString& text : news) appendEvent(EventKind::ContextUpdate, text, projectID);
    commit();
}

void QuillfernWorkingContextManager::notePlan(const std::optional<QString>& title)
{
    const QString text = title ? "The current task plan is now: " + *title + "."
                               : QString("The visible task plan was cleared.");
    const auto events = currentSnapshot().recentEvents;
    if (!events.empty() && events.back().text == text) return; // the model shows it with each tick
    m_snapshot.updatedAt = m_clock.now();
    const auto work = m_work();
    appendEvent(EventKind::PlanUpdate, text, work ? std::optional(work->projectID) : std::nullopt);
    commit();
}

void QuillfernWorkingContextManager::commit()
{
    m_snapshot = normalizedSnapshot(std::move(m_snapshot));
    if (onSnapshotChanged) onSnapshotChanged();
}

void QuillfernWorkingContextManager::appendEvent(
    EventKind kind, const QString& text, const std::optional<QString>& projectID)
{
    const auto line = normalizedSingleLineText(text, 700);
    if (!line) return;
    const QString id = newUuidText();
    m_snapshot.recentEvents.push_back(
        {projectID ? beginningOf(*projectID) + id.left(8) : id, kind, *line, m_snapshot.updatedAt});
}
