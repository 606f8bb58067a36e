#pragma once

#include "Clock.h"

// Does something after a while. Moving the time costs next to nothing, so that every chunk of sound
// may do it.
class DelayedAction {
public:
    DelayedAction(Clock& clock, std::function<void()> action)
        : m_clock(clock)
        , m_action(std::move(action))
    {
    }

    void schedule(std::chrono::milliseconds delay);
    void scheduleNoLaterThan(std::chrono::milliseconds delay);
    void cancel();
    bool isPending() const { return m_due.has_value(); }

private:
    Task<> run(std::stop_token stop);

    Clock& m_clock;
    std::function<void()> m_action;
    std::optional<QDateTime> m_due;
    QDateTime m_wakesAt;
    TaskSlot m_sleeper;
};
