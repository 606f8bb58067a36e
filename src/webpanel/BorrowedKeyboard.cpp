#include "BorrowedKeyboard.h"

#include "platform/KeyboardFocus.h"
#include "platform/UnmanagedWindows.h"

#include <QCoreApplication>
#include <QWindow>

// There is one keyboard, which the borrowers pass on among themselves.
static std::uint32_t lender = 0;

BorrowedKeyboard::BorrowedKeyboard(QWidget& window) : m_window(window)
{
    UnmanagedWindows::add(window);
    window.installEventFilter(this);
    qApp->installNativeEventFilter(this);
    // Some window managers ignore a click on the window that they still take for the active one.
    // A slow one that does answer the click has the last word.
    m_afterClick.setSingleShot(true);
    m_afterClick.setInterval(150);
    m_afterClick.callOnTimeout([this] {
        if (m_clicksElsewhere) giveBackAsOf(m_clicksElsewhere->lastClickTime() - 1);
    });
}

bool BorrowedKeyboard::isTaken() const { return windowID() && focusedWindow() == windowID(); }

void BorrowedKeyboard::take()
{
    m_afterClick.stop();
    if (!isVisible()) return;
    const std::uint32_t focused = focusedWindow();
    if (!std::ranges::count(UnmanagedWindows::shown(), focused)) lender = focused;
    connect(m_window.windowHandle(), &QWindow::visibleChanged, this,
        &BorrowedKeyboard::followVisibility, Qt::UniqueConnection);
    if (!m_clicksElsewhere) m_clicksElsewhere.emplace([this] { m_afterClick.start(); });
    focusWindow(windowID());
}

void BorrowedKeyboard::enter(Qt::FocusReason reason)
{
    take();
    if (m_window.isActiveWindow())
        onEntered(reason);
    else if (isVisible())
        m_entry = reason;
}

void BorrowedKeyboard::giveBackAsOf(std::uint32_t time)
{
    if (isTaken()) focusWindow(lender, time);
}

// Told before the window leaves the screen, when it would drop the keyboard.
void BorrowedKeyboard::followVisibility(bool isVisible)
{
    if (!isVisible) giveBack();
}

bool BorrowedKeyboard::eventFilter(QObject*, QEvent* event)
{
    if (event->type() != QEvent::ActivationChange) return false;
    if (m_window.isActiveWindow()) {
        if (const auto reason = std::exchange(m_entry, std::nullopt)) onEntered(*reason);
    } else if (!isTaken()) {
        m_clicksElsewhere.reset();
    }
    return false;
}

// Else the keyboard would go back in the middle of a shortcut, which then hits the window behind.
bool BorrowedKeyboard::nativeEventFilter(const QByteArray& type, void* event, qintptr*)
{
    return type == "xcb_generic_event_t" && isFocusLostToShortcut(event, windowID());
}
