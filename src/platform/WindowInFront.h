#pragma once

#include "DisplayWatch.h"
#include "base/Published.h"

#include <QRect>

#include <cstdint>

// The active window of another program, where that is to be above all others or is very low: a
// launcher, or a question for a password or whether to log out.
class WindowInFront {
public:
    WindowInFront();

    // With its frame. Empty while there is none.
    PublishedBy<WindowInFront, QRect> area;

private:
    void look(xcb_connection_t* connection);

    std::uint32_t m_active = 0;
    const DisplayWatch m_watch;
};
