#include "BorrowedKeyboard.h"

#include "platform/KeyboardFocus.h"
#include "platform/Pointer.h"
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
    if (!m_clicksElsewhere)
        m_clicksElsewhere.emplace([this] {
            m_lenderMayCloseUntil = {};
            // A click on an on-screen keyboard, or on the words of an input method, is typing.
            if (isPointerOver(lender)) giveBackAfterClick();
        });
    if (!m_inputSourceShortcut) m_inputSourceShortcut.emplace();
    if (canBeFocused(lender)) m_lenderMayCloseUntil.setRemainingTime(std::chrono::seconds(1));
    focusWindow(windowID());
}

// Where the desktop has handed the keyboard on, and not the user.
bool BorrowedKeyboard::takeAgain()
{
    if (!m_inputSourceShortcut || std::ranges::count(UnmanagedWindows::shown(), focusedWindow()))
        return false;
    if (m_inputSourceShortcut->wasPressedLast())
        focusWindow(windowID()); // GNOME takes it for its switcher, and once more when that goes
    else if (!m_lenderMayCloseUntil.hasExpired() && !canBeFocused(lender))
        take(); // a launcher closes when it loses the keyboard, and another window is activated
    return isTaken();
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
    m_inputSourceShortcut.reset();
    if (isTaken()) focusWindow(lender, time);
}

// Told before the window leaves the screen, when it would drop the keyboard.
void BorrowedKeyboard::followVisibility(bool isVisible)
{
    if (!isVisible) giveBack();
}

bool BorrowedKeyboard::eventFilter(QObject*, QEvent* event)
{
    if (event->type() == QEvent::Enter) tellOfPointer();
    if (event->type() != QEvent::ActivationChange) return false;
    if (m_window.isActiveWindow()) {
        if (const auto reason = std::exchange(m_entry, std::nullopt)) onEntered(*reason);
    } else if (!isTaken()) {
        m_clicksElsewhere.reset();
        m_inputSourceShortcut.reset();
    }
    return false;
}

// Qt isn't told of a loss that doesn't last. The field would lose its caret, and the keyboard would
// go back in the middle of a shortcut, which then hits the window behind.
bool BorrowedKeyboard::nativeEventFilter(const QByteArray& type, void* event, qintptr*)
{
    if (type != "xcb_generic_event_t") return false;
    const FocusLoss loss = focusLossIn(event, windowID());
    return loss == FocusLoss::ToShortcut || (loss == FocusLoss::ToWindow && takeAgain());
}
