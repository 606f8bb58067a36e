#include "BorrowedKeyboard.h"

#include "platform/WindowHints.h"

#include <QWindow>

BorrowedKeyboard::BorrowedKeyboard(QWidget& window) : m_window(window)
{
    window.setWindowFlag(Qt::WindowDoesNotAcceptFocus);
    window.setAttribute(Qt::WA_ShowWithoutActivating);
}

void BorrowedKeyboard::take()
{
    if (std::exchange(m_isTaken, true)) return;
    // Right after the keyboard was given back this window may still count as the active one.
    if (const auto active = activeWindow(); active != m_window.winId()) m_lender = active;
    setAcceptsKeyboard(true);
    m_window.activateWindow();
}

void BorrowedKeyboard::giveBack()
{
    if (!m_isTaken) return;
    lose();
    activate(m_lender);
}

void BorrowedKeyboard::lose()
{
    if (std::exchange(m_isTaken, false)) setAcceptsKeyboard(false);
}

// Not by the widget's own flag, which would hide the window.
void BorrowedKeyboard::setAcceptsKeyboard(bool isAccepted)
{
    m_window.windowHandle()->setFlag(Qt::WindowDoesNotAcceptFocus, !isAccepted);
}
