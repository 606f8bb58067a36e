#pragma once

#include "platform/ClicksElsewhere.h"
#include "platform/InputSourceShortcut.h"

#include <QAbstractNativeEventFilter>
#include <QDeadlineTimer>
#include <QTimer>
#include <QWidget>

#include <cstdint>

// The keyboard of an unmanaged window. It stays with others, except while somebody types into this
// window or has come into it by keys.
class BorrowedKeyboard : public QObject, QAbstractNativeEventFilter {
public:
    // Makes the window unmanaged, before it is shown for the first time.
    explicit BorrowedKeyboard(QWidget& window);
    ~BorrowedKeyboard() override { giveBack(); }

    void take();
    // The same for somebody who comes by the Tab key, or goes back by it.
    void enter(Qt::FocusReason reason);
    // To the managed window that had it last.
    void giveBack() { giveBackAsOf(0); }
    // The same, unless the click elsewhere that has just been made gives it to another one.
    void giveBackAfterClick() { m_afterClick.start(); }

    bool isTaken() const;
    bool isVisible() const { return m_window.isVisible(); }

    // Puts the focus on the window's first control, or backwards on the last one.
    std::function<void(Qt::FocusReason)> onEntered = [](Qt::FocusReason) { };
    // The Tab key has left the last control, or the first one backwards.
    std::function<void(Qt::FocusReason)> onLeft = [this](Qt::FocusReason reason) { enter(reason); };

private:
    bool eventFilter(QObject* watched, QEvent* event) override;
    bool nativeEventFilter(const QByteArray& type, void* event, qintptr*) override;
    bool takeAgain();
    void giveBackAsOf(std::uint32_t time);
    void followVisibility(bool isVisible);
    std::uint32_t windowID() const { return std::uint32_t(m_window.internalWinId()); }

    QWidget& m_window;
    std::optional<Qt::FocusReason> m_entry; // until the window is active
    std::optional<ClicksElsewhere> m_clicksElsewhere; // while it has the keyboard
    std::optional<InputSourceShortcut> m_inputSourceShortcut; // likewise, until it is given back
    QDeadlineTimer m_lenderMayCloseUntil;
    QTimer m_afterClick;
};
