#pragma once

#include <QObject>

// Whether the program's windows appear in the task bar and the pager, those shown later too.
class TaskBarPresence : public QObject {
public:
    // Needs the application object, and ends before it.
    explicit TaskBarPresence(bool isVisible);
    void setVisible(bool isVisible);

private:
    bool eventFilter(QObject* object, QEvent* event) override;

    bool m_isVisible;
};
