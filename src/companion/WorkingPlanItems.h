#pragma once

#include "memory/QuillfernWorkingContext.h"
#include "projects/QuillfernProject.h"

// What a turn did to the working plan.
struct WorkingPlanChange {
    std::optional<QuillfernWorkingPlan> previous;
    QuillfernWorkingPlan plan;
    QuillfernWorkingPlanPatch patch;
};

// Takes a change of the working plan over into its project's items. There may be more of them than
// the plan shows: the others stay. A plan that has nothing in common with them replaces them all;
// but a challenge's project keeps its items then, and nothing is returned.
std::optional<std::vector<QuillfernProjectPlanItem>> changedPlanItems(
    const QuillfernProject& project, std::vector<QuillfernProjectPlanItem> items,
    const WorkingPlanChange& change, const QDateTime& now);

// The items as far as the working plan has come with those that it shows. Nothing when that is
// known already.
std::optional<std::vector<QuillfernProjectPlanItem>> planItemsWithProgress(
    std::vector<QuillfernProjectPlanItem> items, const QuillfernWorkingPlan& plan);
