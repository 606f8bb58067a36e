#include "PlanText.h"

#include "Topics.h"
#include "Wording.h"
#include "live/values/TodoPlan.h"
#include "memory/LooseComparison.h"
#include "service/JsonMembers.h"

#include <QRegularExpression>

#include <ranges>

namespace {

constexpr std::ptrdiff_t mostSteps = GeminiLiveTodoPlan::mostTasks; // that are seen at once

const QStringList halves{"Prepare this: ", "Finish this: "};

}

PlanText PlanText::in(const QString& text)
{
    static const QRegularExpression taskLine(
        "^(\\d+)\\. (?:id=(.+?) )?\\[(\\w+)( current)?\\] (.+?)(?: - (.*))?$");
    static const QRegularExpression beforeTitle("^Active plan v\\d+: ");
    PlanText plan;
    std::size_t current = 0;
    QString previousLine;
    for (const QString& line : text.split('\n')) {
        if (const auto match = taskLine.match(line); match.hasMatch()) {
            if (match.captured(1) == "1") plan = {.title = previousLine.remove(beforeTitle)};
            if (match.hasCaptured(4)) current = plan.tasks.size();
            const QString label = match.captured(5);
            const QString id = match.captured(2);
            plan.tasks.push_back(
                {id.isEmpty() ? stepID(label) : id, label, match.captured(6), match.captured(3)});
        }
        previousLine = line;
    }
    if (current < plan.tasks.size() && plan.tasks[current].status == "active")
        plan.begin(&plan.tasks[current]);
    return plan;
}

PlanText PlanText::of(const Json& workingPlan)
{
    PlanText plan;
    if (!workingPlan.is_object()) return plan;
    plan.title = textOf(workingPlan, "title_text");
    for (const Json& step : workingPlan.value("steps", Json::array()))
        plan.tasks.push_back({textOf(step, "id"), textOf(step, "label_text"),
            textOf(step, "detail_text"), textOf(step, "status")});
    const Task* const active = plan.task(textOf(workingPlan, "active_step_id"));
    if (active && active->isOpen()) plan.begin(active);
    return plan;
}

Json PlanText::Task::stored() const
{
    Json step{{"id", toJson(id)}, {"label_text", toJson(label)}, {"status", toJson(status)}};
    if (!detail.isEmpty()) step["detail_text"] = toJson(detail);
    return step;
}

QStringList PlanText::labelsWith(const QString& status) const
{
    QStringList labels;
    for (const Task& task : tasks)
        if (task.status == status) labels += task.label;
    return labels;
}

const PlanText::Task* PlanText::task(const QString& id) const
{
    const auto found = std::ranges::find(tasks, id, &Task::id);
    return found == tasks.end() ? nullptr : &*found;
}

const PlanText::Task* PlanText::taskAt(const QString& place) const
{
    static const QStringList ordinals{"first", "second", "third"}, numbers{"one", "two", "three"};
    if (place == "last" && !tasks.empty()) return &tasks.back();
    const auto index = std::max(ordinals.indexOf(place), numbers.indexOf(place));
    return index >= 0 && index < std::ssize(tasks) ? &tasks[std::size_t(index)] : nullptr;
}

const PlanText::Task* PlanText::current() const
{
    for (const char* status : {"active", "blocked", "pending"})
        if (const auto task = std::ranges::find(tasks, status, &Task::status); task != tasks.end())
            return &*task;
    return nullptr;
}

std::optional<QString> PlanText::grant(const Wish& wish)
{
    using enum Wish::Kind;
    static const std::set kinds{StepDone, SkipStep, ReopenStep, UndoChange, StartOver, SplitPlan,
        ShortenPlan, AddStep, RemoveStep, NextStep, Progress};
    if (!kinds.contains(wish.kind)) return std::nullopt;
    if (tasks.empty()) return "No step is open. " + Wish::askingForGoal;
    if (wish.kind == ReopenStep) return reopen(wish.subject);
    if (wish.kind == UndoChange)
        return openCount() == std::ssize(tasks)
            ? "That stays as it is."
            : "That stays as it is. Say \"Go back a step\" to open the last one again.";
    if (wish.kind == AddStep) return add(wish.subject);
    if (wish.kind == StartOver) return startOver();
    if (!current()) return "All steps are done. " + Wish::askingForGoal;
    if (wish.kind == RemoveStep) return remove(wish.subject);
    if (wish.kind == ShortenPlan)
        return "Name a step that it can do without: \"Remove the last step\".";
    if (wish.kind == StepDone || wish.kind == SkipStep) {
        // "I finished the last step" is about the one at work.
        const bool isAtWork =
            wish.subject.isEmpty() || (wish.kind == StepDone && wish.subject == "last");
        if (!isAtWork && taskAt(wish.subject) != current())
            return "One step after the other. " + nextText();
        return wish.kind == StepDone ? close("done", "Well done") : close("skipped", "Skipped");
    }
    if (wish.kind == SplitPlan) return split(wish.subject);
    if (wish.kind == NextStep) return nextText();
    // Of a longer plan others are out of sight.
    return QString("%1 of %2 steps%3 are behind you. %4")
        .arg(std::ssize(tasks) - openCount())
        .arg(tasks.size())
        .arg(std::ssize(tasks) < mostSteps ? "" : " that I see", nextText());
}

std::optional<QString> PlanText::answerTo(const QString& text, const QString& answerBefore) const
{
    static const auto asking = anyCase("^(?:choose|name|pick|say)\\b");
    static const auto newPlan = anyCase("\\b(?:plan|project|steps?|help me|instead)\\b");
    // "Let's work on a trip" is about another one.
    static const auto newThing = anyCase("\\b(?:with|to|on) an? ");
    if (!current() || answerBefore.contains(Wish::askingForGoal)) return std::nullopt;
    const auto work = workNamedIn(text);
    if (work && !text.contains(newThing)
        && (isSameTitle(*work, title) || hasWords(title + " plan", *work)
            || hasWords(title + " project", *work)))
        return nextText();
    if (!current()->label.contains(asking) || text.contains(newPlan)) return std::nullopt;
    const Wish goal = Wish::in(text, {Wish::askingForGoal});
    if (goal.kind != Wish::Kind::Plan || goal.subject.isEmpty()) return std::nullopt;
    return "If that is your answer, say \"Done\" for the next step. For a new plan, say \"Make a "
           "plan for a blog\", for example.";
}

Json PlanText::toolArguments() const
{
    Json list = Json::array();
    for (const Task& task : tasks) {
        list.push_back({{"id", toJson(task.id)}, {"labelText", toJson(task.label)},
            {"status", toJson(task.status)}});
        if (!task.detail.isEmpty()) list.back()["detailText"] = toJson(task.detail);
    }
    Json arguments{{"titleText", toJson(title)}, {"tasks", list}};
    if (const Task* task = current()) arguments["activeTaskID"] = toJson(task->id);
    return arguments;
}

// One step is under way at a time.
void PlanText::begin(const Task* next)
{
    for (Task& task : tasks)
        if (&task == next)
            task.status = "active";
        else if (task.status == "active")
            task.status = "pending";
}

QString PlanText::close(const QString& status, const QString& praise)
{
    tasks[std::size_t(current() - tasks.data())].status = status;
    begin(current());
    return current() ? praise + ". " + nextText() : praise + ", that was the last step.";
}

// What was closed last is the one before the current one.
QString PlanText::reopen(const QString& place)
{
    const auto end = current() ? tasks.begin() + (current() - tasks.data()) : tasks.end();
    auto closed = std::ranges::subrange(tasks.begin(), end) | std::views::reverse;
    const auto last = std::ranges::find_if_not(closed, &Task::isOpen);
    if (last == closed.end()) return "I see no step that is done.";
    if (!place.isEmpty() && place != "last" && taskAt(place) != &*last)
        return "One step after the other. The last one done is " + quotedAtEnd(last->label);
    begin(&*last);
    return "I took that back. " + nextText();
}

// Only a finished plan begins anew: of another one the program takes back a single step at most.
QString PlanText::startOver()
{
    if (openCount() == std::ssize(tasks)) return nextText();
    if (current())
        return "This plan isn't finished. Say \"Go back a step\" to open the last one again.";
    for (Task& task : tasks) task.status = "pending";
    begin(current());
    return "Let us begin anew. " + nextText();
}

// Two for each open step, as long as there is room, or for the one that is named.
QString PlanText::split(const QString& place)
{
    const Task* const named = taskAt(place);
    const bool isOneMeant = named && named->isOpen();
    auto count = openCount();
    if (count >= mostSteps) return "That would be too many steps at once. Finish one first.";
    PlanText smaller{.title = title};
    for (const Task& task : tasks) {
        const auto isHalf = [&](const QString& half) { return task.label.startsWith(half); };
        if (!task.isOpen() || (isOneMeant && &task != named) || std::ranges::any_of(halves, isHalf)
            || count == mostSteps) {
            smaller.tasks.push_back(task);
            continue;
        }
        ++count;
        for (const QString& half : halves) smaller.append(half + task.label, task.detail);
        (smaller.tasks.rbegin() + 1)->id = task.id; // so that the two come in its place
    }
    if (smaller.tasks.size() == tasks.size()) return "I can't make these steps any smaller.";
    *this = std::move(smaller);
    begin(current());
    return "The steps are smaller now. " + nextText();
}

QString PlanText::add(const QString& step)
{
    if (step.isEmpty()) return "Name the step, too: \"Add a step to call a friend\".";
    if (openCount() >= mostSteps) return "Nine steps are open already. Finish one first.";
    append(capitalized(step), {});
    const QString answer = "I added \"" + tasks.back().label + "\" to " + quotedAtEnd(title);
    // The end of a long plan isn't seen: there the new step comes next.
    if (std::ssize(tasks) > mostSteps && current() != &tasks.back())
        std::rotate(tasks.begin() + (current() - tasks.data()) + 1, tasks.end() - 1, tasks.end());
    begin(current());
    return answer;
}

void PlanText::append(const QString& label, const QString& detail)
{
    QString id = stepID(label);
    while (task(id)) id += "-too";
    tasks.push_back({id, label, detail, "pending"});
}

// An open step is named by words that stand in it. Without a name the current one is meant.
QString PlanText::remove(const QString& name)
{
    const bool isLast = name == "last";
    const Task* const placed = isLast ? nullptr : taskAt(name);
    const QStringList words = isLast ? QStringList() : name.split(' ', Qt::SkipEmptyParts);
    std::vector<const Task*> meant;
    for (const Task& task : tasks) {
        const auto isInLabel = [&task](const QString& word) {
            return task.label.contains(word, Qt::CaseInsensitive);
        };
        if (task.isOpen() && (placed ? &task == placed : std::ranges::all_of(words, isInLabel)))
            meant.push_back(&task);
    }
    if (meant.empty()) return "I find no open step about " + quotedAtEnd(name);
    if (openCount() == 1) return "It is the only open step. Say \"Skip this step\" instead.";
    const Task* const task = isLast ? meant.back() : name.isEmpty() ? current() : meant.front();
    const QString label = task->label;
    tasks.erase(tasks.begin() + (task - tasks.data()));
    begin(current());
    return "I removed " + quotedAtEnd(label);
}

QString PlanText::outline() const
{
    QStringList lines{title};
    for (const Task& task : tasks)
        lines += QString("%1. [%2] %3").arg(QString::number(lines.size()), task.status, task.label);
    return lines.join('\n');
}

PlanText PlanText::shown() const
{
    const auto last = std::max<std::ptrdiff_t>(0, std::ssize(tasks) - mostSteps);
    const auto first = current()
        ? std::clamp<std::ptrdiff_t>(current() - tasks.data() - mostSteps / 2, 0, last)
        : last;
    PlanText plan{.title = title};
    for (const Task& task : tasks | std::views::drop(first) | std::views::take(mostSteps))
        plan.tasks.push_back(task);
    return plan;
}

std::ptrdiff_t PlanText::openCount() const { return std::ranges::count_if(tasks, &Task::isOpen); }

QString PlanText::nextText() const { return "Next: " + asSentence(current()->label); }

std::optional<QString> workNamedIn(const QString& text)
{
    static const Wording goingOn(
        "({let us}|) (go on|go back|continue|carry on|keep going|return|get back|resume|work|back) "
        "(with|to|on|working on|) (my|our|this|that|) (plan (for|of|to) (my|our|)|) {what} "
        "(again|) (today|)");
    // "I'm back, let's work on the trip" and "Let's work on the trip, what's next?"
    static const QRegularExpression clauseEnd("[,.;:!?]\\s");
    const Wish wish = Wish::in(text);
    const bool isDeed = wish.kind == Wish::Kind::Plan && !text.contains(anyCase("\\bplan\\b"));
    return goingOn.subjectIn(PlainWords(isDeed ? wish.subject.section(clauseEnd, 0, 0) : text));
}

bool hasWords(const QString& title, const QString& words)
{
    return (' ' + title + ' ').contains(' ' + words + ' ', Qt::CaseInsensitive);
}
