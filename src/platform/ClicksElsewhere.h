#pragma once

#include "DisplayWatch.h"

#include <cstdint>

// Tells when the left or right mouse button or a finger goes down over another program's window or
// the desktop, for as long as it lives. Panels close by that.
class ClicksElsewhere {
public:
    explicit ClicksElsewhere(std::function<void()> onClick);

    // By the display's clock
    std::uint32_t lastClickTime() const { return m_lastClickTime; }

private:
    void readEvents(xcb_connection_t* connection);

    const std::function<void()> m_onClick;
    std::uint32_t m_lastClickTime = 0;
    const DisplayWatch m_watch;
};
