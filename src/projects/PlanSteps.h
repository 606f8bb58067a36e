#pragma once

#include "QuillfernProject.h"
#include "memory/QuillfernWorkingContext.h"

// A project's items are its plan. The live model, the server and the bar see them as steps, and
// here stands what their steps change of the items. Items come and go in plan order.
//
// - A step goes only when somebody who changes the plan has seen it and left it out. What no longer
//   fits into a list of nine isn't left out, and finished steps stay. A step that they haven't seen
//   is meant only by its own words: else a new one would take its place.
// - A finished plan that is shown with nothing done begins anew. Elsewhere a list without a tick
//   takes back one at most, for models forget the others.

using PlanItems = std::vector<QuillfernProjectPlanItem>;
using PlanSteps = std::vector<GeminiLiveTodoTask>;

// What somebody works on: the steps beside the next one. What has parts is no step itself, so of a
// challenge these are the steps of one checkpoint, and of most plans all items.
PlanItems stepsAtWork(const PlanItems& items);
// Those that a list of the live model means: it may still be at another part of a challenge.
PlanItems stepsMeantBy(const PlanSteps& list, const PlanItems& items);

// What is seen of a plan: at most nine steps at work, around the one that is next. None without
// items.
std::optional<GeminiLiveTodoPlan> visiblePlan(
    const QuillfernProject& project, const PlanItems& items);

// The steps of a plan that a list may name: those that are seen, or all by a list that is longer.
PlanSteps stepsToCompare(
    const PlanSteps& list, const QuillfernProject& project, const PlanItems& items);

PlanItems itemsOf(const PlanSteps& steps, const QString& planTitle, const QDateTime& now);

// How many steps are the plan's own, perhaps in slightly other words. Ids such as "2" prove
// nothing: every plan of a model has them.
std::ptrdiff_t knownSteps(const PlanItems& items, const PlanSteps& steps);
// Whether at least half of them are.
bool areStepsOf(const PlanItems& items, const PlanSteps& steps);
PlanSteps openSteps(PlanSteps steps);
// Whether somebody has worked on it. A new plan has no ticks.
bool isUnderWay(const PlanSteps& list);
// The step that a list says is next, or null.
const GeminiLiveTodoTask* currentStep(const GeminiLiveTodoPlan& list);
// Whether a list repeats the steps word for word and is behind the first one. Then it is no new
// plan, though a model may have forgotten the ticks.
bool goesOnWith(const PlanSteps& steps, const GeminiLiveTodoPlan& list);
// Whether some would go if the list were the plan from now on.
bool leavesOutOpenSteps(const PlanItems& items, const PlanSteps& list);

// These change steps at work.
// How far the user is, as the live model shows it. Items keep their texts.
PlanItems withProgress(PlanItems items, GeminiLiveTodoPlan shown);
// What the live model shows beside all the steps that it has seen is new.
PlanItems withAddedSteps(PlanItems items, const GeminiLiveTodoPlan& shown, const QDateTime& now);

// The patch's author has `seen` the plan in another state, or nothing of it.
PlanItems patchedItems(PlanItems items, const QuillfernWorkingPlanPatch& patch,
    const PlanItems& seen, const QDateTime& now);

// What a patch that was written for the plan as it was `seen` makes of the plan as it is now. What
// was finished or added meanwhile stays so. None when it is no longer that plan.
std::optional<PlanItems> patchedSince(const PlanItems& seen, const PlanItems& items,
    QuillfernWorkingPlanPatch patch, const QDateTime& now);
bool finishesPlan(const QuillfernWorkingPlanPatch& patch);

PlanItems withPlanTitle(PlanItems items, const QString& title);
// Whether a title tells which plan is meant.
bool isTelling(const std::optional<QString>& title);
// The title that a plan has of its own.
std::optional<QString> planTitle(const QuillfernProjectPlanItem& item);
std::optional<QString> planTitle(const PlanItems& items);
// By which the live model may name a plan: that title, or else its project's.
QString planName(const std::optional<QString>& ownTitle, const QuillfernProject& project);
