#pragma once

#include <QObject>

// Tells of each key and click in this program, and of a window that gets the keyboard.
class UserSigns : public QObject {
public:
    explicit UserSigns(std::function<void()> onSign);

private:
    bool eventFilter(QObject* watched, QEvent* event) override;

    const std::function<void()> m_onSign;
};
