#pragma once

#include "memory/GeminiLiveWorkflowMemoryEntry.h"

// What else is done with data that came from the server. To be set before anything is loaded.
struct StorageCallbacks {
    // LiveWorkflowMemory::merge
    std::function<void(const std::vector<GeminiLiveWorkflowMemoryEntry>&)> onWorkflowMemoryLoaded =
        [](const auto&) { };
    // There are challenges and a working context, and one of them is new: a plan of a challenge
    // that is not the active one has to go.
    std::function<void()> onChallengePlanLoaded = [] { };
    // The working context was replaced: the session and the bar must learn of it.
    enum class Bar { Leave, Reveal };
    std::function<void(Bar)> onWorkingContextLoaded = [](Bar) { };
};
