#pragma once

#include "base/Task.h"

// What the companion asks of the bar's window.
class AdaptiveBarWindowManager {
public:
    virtual ~AdaptiveBarWindowManager() = default;

    virtual void show() = 0; // makes the window at the first call
    virtual void hide() = 0;
    // Shows it, and lets somebody use it by keys.
    virtual void takeKeyboard() = 0;
    // From 0 to 1, at once. Without a window nothing happens, as with the fade.
    virtual void setOpacity(double opacity) = 0;
    virtual Task<> fade(
        double toOpacity, std::chrono::milliseconds duration, std::stop_token stop) = 0;
};
