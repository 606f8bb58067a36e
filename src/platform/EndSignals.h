#pragma once

#include <QSocketNotifier>

#include <functional>

// Calls `end` on the main loop when the process is asked to end: Ctrl-C, a closed terminal, the
// end of the desktop session. A second signal ends the process at once. `end` itself leaves the
// main loop by exit(), for quit() asks here again.
class EndSignals : public QObject {
public:
    explicit EndSignals(std::function<void()> end);
    ~EndSignals() override;

private:
    bool eventFilter(QObject* object, QEvent* event) override;

    const std::function<void()> m_end;
    QSocketNotifier m_notifier;
};
