#pragma once

#include <QSocketNotifier>

#include <cstdint>
#include <functional>

struct xcb_connection_t;

// Tells when the left or right mouse button goes down over another program's window or the desktop,
// for as long as it lives. Panels close by that.
class ClicksElsewhere {
public:
    explicit ClicksElsewhere(std::function<void()> onClick);
    ~ClicksElsewhere();

    // By the display's clock
    std::uint32_t lastClickTime() const { return m_lastClickTime; }

private:
    void readEvents();
    bool isPointerOverOwnWindow() const;

    const std::function<void()> m_onClick;
    const std::shared_ptr<xcb_connection_t> m_connection;
    std::unique_ptr<QSocketNotifier> m_notifier;
    std::uint32_t m_lastClickTime = 0;
};
