#pragma once

#include <QPoint>

#include <functional>

// Moving the bar with the pointer, whichever of its windows is held. Positions are pixels
// of the whole desktop.
//
// A press alone is no drag, and after a cancel the rest of it does nothing.
class AdaptiveBarDrag {
public:
    struct Steps {
        std::function<void()> begin;
        std::function<void(QPoint offset)> move; // from where the pointer went down
        std::function<void()> end;
    };
    explicit AdaptiveBarDrag(Steps steps) : m_steps(std::move(steps)) { }

    bool isMoving() const { return m_state == State::Moving; }

    // The drag begins once the pointer is `threshold` away.
    void press(QPoint position, int threshold);
    void move(QPoint position);
    // Whether it was a click.
    bool release();
    void cancel();

private:
    enum class State { Idle, Pressed, Moving };

    const Steps m_steps;
    State m_state = State::Idle;
    QPoint m_pressedAt;
    int m_threshold = 1;
};
