#pragma once

#include "memory/GeminiLiveWorkflowMemoryEntry.h"
#include "memory/QuillfernWorkingContext.h"

// What else is done with data that came from the server. To be set before anything is loaded.
struct StorageCallbacks {
    // LiveWorkflowMemory::merge
    std::function<void(const std::vector<GeminiLiveWorkflowMemoryEntry>&)> onWorkflowMemoryLoaded =
        [](const auto&) { };
    std::function<void()> onProjectsLoaded = [] { };
    // No project has a plan, but the stored working context does.
    std::function<void(const QuillfernWorkingContextSnapshot&)> onPlanWithoutProject =
        [](const auto&) { };
};
