#pragma once

#include "bar/control/AdaptiveBarAnswers.h"
#include "bar/control/AdaptiveBarCards.h"
#include "bar/control/AdaptiveBarQuickActions.h"
#include "bar/control/AdaptiveBarSession.h"
#include "bar/control/AdaptiveBarSurfaces.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

// Sample states of the bar, to be changed by a test.

using Mode = AdaptiveBarMode;
using Tab = AdaptiveBarSurfaceTab;
using Source = AdaptiveBarRichCardSource;
using Status = GeminiLiveSessionStatus;
using Phase = GeminiLiveInteractionPhase;
using TaskStatus = GeminiLiveTodoTaskStatus;
using ActionID = GeminiLiveAdaptiveBarQuickActionID;

inline std::vector<GeminiLiveTodoTask> tasks(std::initializer_list<TaskStatus> statuses)
{
    std::vector<GeminiLiveTodoTask> all;
    for (const TaskStatus status : statuses) {
        const QString id = QString::number(all.size() + 1);
        all.push_back({.id = id, .labelText = "Task " + id, .status = status});
    }
    return all;
}

inline GeminiLiveTodoPlanDirective planOf(std::vector<GeminiLiveTodoTask> tasks)
{
    return {.plan = GeminiLiveTodoPlan{.titleText = "Plan", .tasks = std::move(tasks)}};
}

inline GeminiQuillfernDirective guideCard(const QString& title, const QString& body = "Body")
{
    return {.titleText = title, .bodyText = body, .shouldShowPanel = true};
}

inline AdaptiveBarState connectedBar()
{
    AdaptiveBarState state;
    state.position.isVisible = true;
    state.liveControl.canStartLiveSession = true;
    applyLiveStatus(state, Status::Connecting, {});
    applyLiveStatus(state, Status::Connected, {});
    return state;
}

// Without a session, ready to start one or to ask about the screen.
inline AdaptiveBarState idleBar()
{
    AdaptiveBarState state;
    state.position.isVisible = true;
    state.liveControl.canStartLiveSession = true;
    refreshTextPromptAvailability(state, {.canAsk = true});
    return state;
}

inline AdaptiveBarState barWithPlan()
{
    AdaptiveBarState state = connectedBar();
    applyTodoPlanDirective(
        state, planOf(tasks({TaskStatus::Done, TaskStatus::Active, TaskStatus::Pending})));
    return state;
}

inline AdaptiveBarState barWithScreenAnswer()
{
    AdaptiveBarState state = barWithPlan();
    state.content.card = {.bodyText = "Answer", .source = Source::ScreenAnalysis};
    state.content.isRichCardPinned = true;
    return state;
}

inline QStringList labels(const std::vector<GeminiLiveAdaptiveBarQuickAction>& actions)
{
    QStringList all;
    for (const auto& action : actions) all << action.labelText;
    return all;
}
