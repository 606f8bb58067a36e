#pragma once

#include "DisplayWatch.h"
#include "base/Published.h"

#include <QRect>

#include <cstdint>

// Other programs' windows that the bar makes room for: the active one, where that is to be above
// all others or is very low (a launcher, or a question for a password or whether to log out), and
// each low strip in the task bar that stays above all others, as the one on which browsers have the
// button that ends the sharing of the screen.
class WindowInFront {
public:
    WindowInFront();

    // With their frames, and each by itself: the bar opens again when there are fewer.
    PublishedBy<WindowInFront, std::vector<QRect>> areas;

private:
    void look(xcb_connection_t* connection);

    std::uint32_t m_active = 0;
    const DisplayWatch m_watch;
};
