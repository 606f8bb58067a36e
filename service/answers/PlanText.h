#pragma once

#include "Wish.h"

#include "base/JsonRecord.h"

#include <QStringList>

// The todo plan as the program tells it to the model and the service:
//
//     Blog plan
//     1. id=theme [done] Choose a theme
//     2. id=post [active current] Write the first post - 300 words
//
// Where it tells of the work so far, the title comes after "Active plan v1: ", and there are no
// ids.
struct PlanText {
    struct Task {
        QString id;
        QString label;
        QString detail;
        QString status;

        bool isOpen() const { return status != "done" && status != "skipped"; }
        Json stored() const; // as the program stores it
        bool operator==(const Task&) const = default;
    };
    QString title;
    std::vector<Task> tasks;

    // The last plan anywhere in a text; without tasks when there is none.
    static PlanText in(const QString& text);
    // The plan as the program stores it.
    static PlanText of(const Json& workingPlan);

    QStringList labelsWith(const QString& status) const;
    // Null where there is none.
    const Task* task(const QString& id) const;
    // At a place such as "second" or "last"; null where there is none.
    const Task* taskAt(const QString& place) const;
    // The one under way; null when all are done.
    const Task* current() const;

    // Does what somebody wishes of the plan, and gives what to say. None where they wish something
    // else.
    std::optional<QString> grant(const Wish& wish);
    // What to say to who names this plan to go on with it, or something where the current step asks
    // for it: "A chat" may be the answer, or a new goal. None where a new plan is wished for.
    std::optional<QString> answerTo(const QString& text, const QString& answerBefore) const;

    // As in() reads it, without ids and details.
    QString outline() const;
    // What the program shows of it: a few steps around the one under way.
    PlanText shown() const;
    // What the tool "update_live_todo_plan" takes.
    Json toolArguments() const;

    bool operator==(const PlanText&) const = default;

private:
    void begin(const Task* next);
    QString close(const QString& status, const QString& praise);
    QString reopen(const QString& place);
    QString startOver();
    QString split(const QString& place);
    QString add(const QString& step);
    void append(const QString& label, const QString& detail);
    QString remove(const QString& name);
    std::ptrdiff_t openCount() const;
    QString nextText() const;
};

// What somebody wants to go on with: "trip" in "Back to my trip now"
std::optional<QString> workNamedIn(const QString& text);
// "The report" means "Write a report", too.
bool hasWords(const QString& title, const QString& words);
