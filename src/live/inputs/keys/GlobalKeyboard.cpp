#include "GlobalKeyboard.h"

#include "base/Task.h"
#include "platform/DesktopHabits.h"
#include "platform/Permissions.h"

#include <QPointer>

#include <span>
#include <xcb/xinput.h>

namespace {

std::optional<GeminiLiveShortcutModifier> modifierAt(int mapIndex)
{
    switch (mapIndex) {
    case XCB_MAP_INDEX_CONTROL:
        return GeminiLiveShortcutModifier::Control;
    case XCB_MAP_INDEX_1:
        return GeminiLiveShortcutModifier::Option;
    case XCB_MAP_INDEX_SHIFT:
        return GeminiLiveShortcutModifier::Shift;
    case XCB_MAP_INDEX_4:
        return GeminiLiveShortcutModifier::Command;
    default:
        return std::nullopt;
    }
}

// With several layouts one of them may make the right Alt key AltGr, and the map doesn't tell.
bool isAltGr(xcb_connection_t* connection, xcb_keycode_t keyCode)
{
    constexpr xcb_keysym_t levelThreeShift = 0xfe03;
    const XcbReply<xcb_get_keyboard_mapping_reply_t> reply(xcb_get_keyboard_mapping_reply(
        connection, xcb_get_keyboard_mapping(connection, keyCode, 1), nullptr));
    if (!reply) return false;
    const auto* const symbols = xcb_get_keyboard_mapping_keysyms(reply.get());
    return std::ranges::count(std::span(symbols, reply->keysyms_per_keycode), levelThreeShift) > 0;
}

}

std::unique_ptr<GlobalKeyboard> GlobalKeyboard::open(
    Listener listener, std::function<void()> onLost)
{
    if (!Permissions().canWatchKeys()) return nullptr;
    XcbConnection connection = openXcbConnection();
    if (xcb_connection_has_error(connection.get())) return nullptr;
    return std::unique_ptr<GlobalKeyboard>(
        new GlobalKeyboard(std::move(connection), std::move(listener), std::move(onLost)));
}

GlobalKeyboard::GlobalKeyboard(
    XcbConnection connection, Listener listener, std::function<void()> onLost)
    : m_connection(std::move(connection))
    , m_rulesProperty(atomNamed(m_connection.get(), "_XKB_RULES_NAMES"))
    , m_listener(std::move(listener))
    , m_onLost(std::move(onLost))
    , m_notifier(xcb_get_file_descriptor(m_connection.get()), QSocketNotifier::Read)
{
    selectRawInput(m_connection.get(),
        XCB_INPUT_XI_EVENT_MASK_RAW_KEY_PRESS | XCB_INPUT_XI_EVENT_MASK_RAW_KEY_RELEASE
            | XCB_INPUT_XI_EVENT_MASK_RAW_BUTTON_PRESS
            | XCB_INPUT_XI_EVENT_MASK_RAW_BUTTON_RELEASE);
    const uint32_t events = XCB_EVENT_MASK_PROPERTY_CHANGE;
    xcb_change_window_attributes(
        m_connection.get(), rootWindow(m_connection.get()), XCB_CW_EVENT_MASK, &events);
    readOptions();
    readModifierKeys();
    m_held = readHeldKeys();
    connect(&m_notifier, &QSocketNotifier::activated, this, [this] { readEvents(); });
    later(this, [this] { readEvents(); }); // what came with the replies doesn't wake the notifier
}

void GlobalKeyboard::readEvents()
{
    const QPointer<GlobalKeyboard> self(this);
    const KeySet heldBefore = m_held;
    const auto nextEvent = [this] {
        return XcbReply<xcb_generic_event_t>(xcb_poll_for_event(m_connection.get()));
    };
    KeySet reallyHeld;
    for (;;) {
        auto event = nextEvent();
        if (!event) {
            reallyHeld = readHeldKeys();
            event = nextEvent(); // the answer may have brought some along
        }
        if (!event) break;
        handleEvent(*event);
        if (!self) return;
    }
    if (xcb_connection_has_error(m_connection.get())) {
        m_notifier.setEnabled(false);
        const auto onLost = m_onLost;
        return onLost();
    }
    // Another terminal or a locked screen can swallow releases. Keys pressed just now are left
    // alone: an application that holds up the keyboard delays them in the server's list.
    const KeySet missed = heldBefore & m_held & ~reallyHeld;
    for (size_t keyCode = 0; self && keyCode < missed.size(); ++keyCode)
        if (missed[keyCode]) setHeld(int(keyCode), false);
}

void GlobalKeyboard::handleEvent(const xcb_generic_event_t& event)
{
    const int type = event.response_type & 0x7f;
    if (type == XCB_MAPPING_NOTIFY) return readModifierKeys();
    if (type == XCB_PROPERTY_NOTIFY
        && reinterpret_cast<const xcb_property_notify_event_t&>(event).atom == m_rulesProperty)
        return readOptions();
    if (type != XCB_GE_GENERIC) return;
    const auto& key = reinterpret_cast<const xcb_input_raw_key_press_event_t&>(event);
    if (key.event_type == XCB_INPUT_RAW_BUTTON_PRESS
        || key.event_type == XCB_INPUT_RAW_BUTTON_RELEASE) {
        const auto listener = m_listener; // it may destroy this object
        return listener({.type = KeyboardEvent::Type::MouseUsed, .modifiers = heldModifiers()});
    }
    if (key.detail < m_held.size())
        setHeld(int(key.detail), key.event_type == XCB_INPUT_RAW_KEY_PRESS);
}

void GlobalKeyboard::setHeld(int keyCode, bool isHeld)
{
    if (m_held[size_t(keyCode)] == isHeld) return;
    const HeldModifiers before = heldModifiers();
    m_held[size_t(keyCode)] = isHeld;
    KeyboardEvent event{.type = isHeld ? KeyboardEvent::Type::KeyDown : KeyboardEvent::Type::KeyUp,
        .keyCode = keyCode,
        .modifiers = heldModifiers()};
    if (m_modifierKeys.contains(keyCode)) {
        if (event.modifiers == before) return;
        event.type = KeyboardEvent::Type::ModifiersChanged;
    }
    const auto listener = m_listener; // it may destroy this object
    listener(event);
}

HeldModifiers GlobalKeyboard::heldModifiers() const
{
    HeldModifiers modifiers;
    for (const auto& [keyCode, modifier] : m_modifierKeys)
        if (modifier && m_held[size_t(keyCode)]) modifiers.insert(*modifier);
    return modifiers;
}

GlobalKeyboard::KeySet GlobalKeyboard::readHeldKeys() const
{
    KeySet held;
    const XcbReply<xcb_query_keymap_reply_t> reply(
        xcb_query_keymap_reply(m_connection.get(), xcb_query_keymap(m_connection.get()), nullptr));
    for (size_t keyCode = 0; reply && keyCode < held.size(); ++keyCode)
        held[keyCode] = reply->keys[keyCode / 8] >> (keyCode % 8) & 1;
    return held;
}

void GlobalKeyboard::readOptions()
{
    // Rules, model, layouts, variants, options
    const QByteArray names =
        windowProperty(m_connection.get(), rootWindow(m_connection.get()), m_rulesProperty);
    QStringList all = QString::fromUtf8(names.split('\0').value(4)).split(',');
    if (doesGnomeSwitchLayoutsByAltShift()) all << "grp:alt_shift_toggle";
    options.set(all);
}

// By the server's map and not by what the keys mean: with Shift held, Alt means Meta.
void GlobalKeyboard::readModifierKeys()
{
    const XcbReply<xcb_get_modifier_mapping_reply_t> reply(xcb_get_modifier_mapping_reply(
        m_connection.get(), xcb_get_modifier_mapping(m_connection.get()), nullptr));
    if (!reply) return;
    m_modifierKeys.clear();
    const auto* const keyCodes = xcb_get_modifier_mapping_keycodes(reply.get());
    for (int index = 0; index < xcb_get_modifier_mapping_keycodes_length(reply.get()); ++index)
        if (const xcb_keycode_t keyCode = keyCodes[index])
            m_modifierKeys[keyCode] = isAltGr(m_connection.get(), keyCode)
                ? std::nullopt
                : modifierAt(index / reply->keycodes_per_modifier);
}
