#include "BorrowedKeyboard.h"

#include "platform/WindowHints.h"

#include <QWindow>

BorrowedKeyboard::BorrowedKeyboard(QWidget& window) : m_window(window)
{
    window.setWindowFlag(Qt::WindowDoesNotAcceptFocus);
    window.setAttribute(Qt::WA_ShowWithoutActivating);
    window.installEventFilter(this);
}

void BorrowedKeyboard::take()
{
    if (std::exchange(m_isTaken, true)) return;
    // Right after the keyboard was given back this window may still count as the active one.
    if (const auto active = activeWindow(); active != m_window.winId()) m_lender = active;
    setAcceptsKeyboard(true);
    activate(m_window.winId()); // Qt's own wish is refused while another program is in use
}

void BorrowedKeyboard::enter(Qt::FocusReason reason, BorrowedKeyboard* last)
{
    if (m_window.isActiveWindow()) return onEntered(reason);
    m_entry = reason;
    take();
    if (!last || !last->m_isTaken) return;
    m_lender = last->m_lender;
    last->lose();
}

void BorrowedKeyboard::giveBack()
{
    if (!m_isTaken) return;
    lose();
    activate(m_lender);
}

void BorrowedKeyboard::returnUnasked(std::uint32_t activeWindow, std::uint32_t lastOther)
{
    if (m_isTaken || !isVisible() || activeWindow != m_window.winId()) return;
    m_lender = lastOther;
    activate(lastOther);
}

void BorrowedKeyboard::lose()
{
    if (std::exchange(m_isTaken, false)) setAcceptsKeyboard(false);
}

bool BorrowedKeyboard::eventFilter(QObject*, QEvent* event)
{
    if (event->type() == QEvent::Show) refuseKeyboard(*m_window.windowHandle());
    if (event->type() == QEvent::Hide) giveBack();
    if (event->type() != QEvent::ActivationChange) return false;
    if (!m_window.isActiveWindow())
        lose(); // the user has turned to another window
    else if (const auto reason = std::exchange(m_entry, std::nullopt))
        onEntered(*reason);
    return false;
}

// Not by the widget's own flag, which would hide the window.
void BorrowedKeyboard::setAcceptsKeyboard(bool isAccepted)
{
    m_window.windowHandle()->setFlag(Qt::WindowDoesNotAcceptFocus, !isAccepted);
}
