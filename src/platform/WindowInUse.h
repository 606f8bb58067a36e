#pragma once

#include "base/Published.h"

#include <QSocketNotifier>

#include <cstdint>

struct xcb_connection_t;

// Which window people are working in, of whatever program.
class WindowInUse {
public:
    WindowInUse();
    ~WindowInUse();

    // 0 when there is none
    PublishedBy<WindowInUse, std::uint32_t> active;
    // The same if it is another program's and fills the screen, else 0. Turning to a window of this
    // program doesn't change it.
    PublishedBy<WindowInUse, std::uint32_t> fullScreen;
    // The last one that wasn't this program's
    std::uint32_t lastOther() const { return m_other; }

private:
    void readEvents();
    void follow(std::uint32_t window);

    const std::shared_ptr<xcb_connection_t> m_connection;
    std::unique_ptr<QSocketNotifier> m_notifier;
    std::uint32_t m_other = 0;
};
