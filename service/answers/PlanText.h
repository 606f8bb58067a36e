#pragma once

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
        QString status;
    };
    QString title;
    std::vector<Task> tasks;

    // The last plan anywhere in a text; without tasks when there is none.
    static PlanText in(const QString& text);

    QStringList labelsWith(const QString& status) const;
    // The one under way; null when all are done.
    Task* current();
    void finishCurrent();
    // What the tool "update_live_todo_plan" takes.
    Json toolArguments();
};
