#pragma once

#include <QDeadlineTimer>
#include <QWidget>

class QMouseEvent;

// What has just come to lie below a pointer that stands still takes no click for the time of a
// double click: that click was meant for what lay there before. This class sees to it for a window
// and its widgets. Which control of a page lies there only the page knows in time, so clicks.js
// does the same within it.
class StillPointer : public QObject {
public:
    // How far the pointer may slip and still stand still.
    static constexpr int reach = 10;
    static std::chrono::milliseconds doubleClickTime();

    explicit StillPointer(QWidget& window);

private:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void followWindow(const QRect& area);
    bool refuses(const QMouseEvent& press);

    QWidget& m_window;
    QRect m_area; // on the screen, while the window is shown
    QPoint m_place; // of the pointer, when the window came below it
    QDeadlineTimer m_isNewUntil;
    bool m_hasRefusedPress = false;
};
