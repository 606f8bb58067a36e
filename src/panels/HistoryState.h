#pragma once

#include "memory/ScreenQuestionHistoryEntry.h"
#include "projects/QuillfernProjectStore.h"

// The parts of what the history page shows. `canClear` offers to delete the whole list.

// `isUnloaded` tells of which sessions not all messages are known.
Json projectsSection(const QuillfernProjectStore& store,
    const std::optional<QuillfernProjectSelection>& atWork, bool canClear,
    const std::function<bool(QUuid sessionID)>& isUnloaded);
Json screenQuestionsSection(const std::vector<ScreenQuestionHistoryEntry>& entries,
    std::optional<QUuid> activeThreadID, bool canClear);
// A project's plan, on the companion's page, too.
Json planItemsState(const std::vector<QuillfernProjectPlanItem>& items);
