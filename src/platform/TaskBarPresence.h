#pragma once

#include <QObject>

class QWindow;

// Whether the program's windows appear in the task bar and the pager, those shown later too. Those
// that belong with another window never do.
class TaskBarPresence : public QObject {
public:
    // Needs the application object, and ends before it.
    explicit TaskBarPresence(bool isVisible);
    void setVisible(bool isVisible);

    // To be called before the window is shown.
    static void leaveOut(QWindow& window);

private:
    bool eventFilter(QObject* object, QEvent* event) override;

    bool m_isVisible;
};
