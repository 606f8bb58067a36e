#pragma once

#include <QWidget>

#include <cstdint>

// The keyboard of a window that leaves it to others, except while somebody types into this window.
class BorrowedKeyboard {
public:
    // Before the window is shown for the first time.
    explicit BorrowedKeyboard(QWidget& window);

    void take();
    // To the window that had it before.
    void giveBack();
    // The user has turned to another window.
    void lose();

private:
    void setAcceptsKeyboard(bool isAccepted);

    QWidget& m_window;
    std::uint32_t m_lender = 0;
    bool m_isTaken = false;
};
