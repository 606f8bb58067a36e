#pragma once

#include <QWidget>

#include <cstdint>

// The keyboard of a window that leaves it to others, except while somebody types into this window
// or has come into it by keys.
class BorrowedKeyboard : public QObject {
public:
    // Before the window is shown for the first time.
    explicit BorrowedKeyboard(QWidget& window);

    void take();
    // The same for somebody who comes by the Tab key, or goes back by it. From `last`, if that
    // window had borrowed it: both give it back to the same one.
    void enter(Qt::FocusReason reason, BorrowedKeyboard* last = nullptr);
    // To the window that had it before.
    void giveBack();

    // Some window managers hand it to every window that is clicked. To be told which window is
    // active, and which other program's was so last.
    void returnUnasked(std::uint32_t activeWindow, std::uint32_t lastOther);

    bool isTaken() const { return m_isTaken; }
    bool isVisible() const { return m_window.isVisible(); }

    // Puts the focus on the window's first control, or backwards on the last one.
    std::function<void(Qt::FocusReason)> onEntered = [](Qt::FocusReason) { };
    // The Tab key has left the last control, or the first one backwards.
    std::function<void(Qt::FocusReason)> onLeft = [this](Qt::FocusReason reason) { enter(reason); };

private:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void lose();
    void setAcceptsKeyboard(bool isAccepted);

    QWidget& m_window;
    std::uint32_t m_lender = 0;
    bool m_isTaken = false;
    std::optional<Qt::FocusReason> m_entry; // until the window is active
};
