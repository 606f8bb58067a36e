#pragma once

#include <QSocketNotifier>

#include <functional>

// Calls `end` on the main loop when the process is asked to end: Ctrl-C, a closed terminal, the
// end of the desktop session. A second request ends the process at once.
class EndSignals {
public:
    explicit EndSignals(std::function<void()> end);
    ~EndSignals();

private:
    QSocketNotifier m_notifier;
};
