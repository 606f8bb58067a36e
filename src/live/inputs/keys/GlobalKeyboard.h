#pragma once

#include "GeminiLiveHoldShortcut.h"
#include "base/Published.h"
#include "platform/linux/Xcb.h"

#include <QSocketNotifier>

#include <bitset>

struct KeyboardEvent {
    // MouseUsed: a button has gone down or up, or the wheel has turned.
    enum class Type { KeyDown, KeyUp, ModifiersChanged, MouseUsed };
    Type type = Type::KeyDown;
    int keyCode = 0; // the key's position, whatever the layout prints on it; 0 for the mouse
    HeldModifiers modifiers;
};

// Sees every key of the desktop, whichever application has the focus, and takes none from it. The
// mouse's buttons count among them.
class GlobalKeyboard : public QObject {
public:
    using Listener = std::function<void(const KeyboardEvent&)>;

    // Null when the desktop doesn't offer it. `onLost` is called when the display has gone. Both
    // may destroy this object.
    static std::unique_ptr<GlobalKeyboard> open(Listener listener, std::function<void()> onLost);

    // XKB's, such as "grp:alt_shift_toggle", which also stands for what GNOME does without XKB. A
    // desktop may set them after this program has started.
    PublishedBy<GlobalKeyboard, QStringList> options;

private:
    using KeySet = std::bitset<256>;

    GlobalKeyboard(XcbConnection connection, Listener listener, std::function<void()> onLost);
    void readEvents();
    void handleEvent(const xcb_generic_event_t& event);
    void setHeld(int keyCode, bool isHeld);
    void readModifierKeys();
    void readOptions();
    KeySet readHeldKeys() const;
    HeldModifiers heldModifiers() const;

    XcbConnection m_connection;
    const xcb_atom_t m_rulesProperty;
    Listener m_listener;
    std::function<void()> m_onLost;
    // Keys without a modifier of ours, such as Caps Lock, are not reported.
    std::map<int, std::optional<GeminiLiveShortcutModifier>> m_modifierKeys;
    KeySet m_held;
    QSocketNotifier m_notifier;
};
