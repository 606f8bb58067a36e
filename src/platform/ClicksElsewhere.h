#pragma once

#include <QSocketNotifier>

#include <functional>

struct xcb_connection_t;

// Tells when the left or right mouse button goes down over another program's window or the desktop,
// for as long as it lives. Panels close by that.
class ClicksElsewhere {
public:
    explicit ClicksElsewhere(std::function<void()> onClick);
    ~ClicksElsewhere();

private:
    void readEvents();
    bool isPointerOverOwnWindow() const;

    const std::function<void()> m_onClick;
    const std::shared_ptr<xcb_connection_t> m_connection;
    std::unique_ptr<QSocketNotifier> m_notifier;
};
