#pragma once

#include "base/Task.h"

// What the companion asks of the bar's windows. They show themselves while the bar's state has it
// visible.
class AdaptiveBarWindowManager {
public:
    virtual ~AdaptiveBarWindowManager() = default;

    // Shows the bar, and lets somebody use it by keys.
    virtual void takeKeyboard() = 0;
    // From 0 to 1, at once. Before the bar was first shown nothing happens, as with the fade.
    virtual void setOpacity(double opacity) = 0;
    virtual Task<> fade(
        double toOpacity, std::chrono::milliseconds duration, std::stop_token stop) = 0;
};
