#include "platform/InputSourceShortcut.h"

#include "Xcb.h"
#include "platform/KeyboardFocus.h"

#include <xcb/xinput.h>

InputSourceShortcut::InputSourceShortcut()
    : m_watch(
          [this](auto connection) {
              m_isGnome = windowManagerName(connection) == "GNOME Shell";
              selectRawInput(connection,
                  XCB_INPUT_XI_EVENT_MASK_RAW_KEY_PRESS | XCB_INPUT_XI_EVENT_MASK_RAW_KEY_RELEASE
                      | XCB_INPUT_XI_EVENT_MASK_RAW_BUTTON_PRESS);
          },
          [this](auto connection) { readEvents(connection); })
{
}

bool InputSourceShortcut::wasPressedLast()
{
    readEvents(m_watch.connection());
    xcb_connection_t* const connection = displayConnection();
    if (!m_windowsAtPress || m_windowsAtPress != clientWindows(connection)) return false;
    // Some window managers give a new window the keyboard before they list it.
    const xcb_window_t focused = focusedWindow();
    const ManagedState state =
        managedStateOf(connection, focused, atomNamed(connection, "WM_STATE"));
    return state == ManagedState::None || std::ranges::count(*m_windowsAtPress, focused);
}

void InputSourceShortcut::readEvents(xcb_connection_t* connection)
{
    using Keys = std::set<std::uint32_t>;
    static const Keys controlAndSuper{37, 105, 133, 134}, alt{64, 108}, shift{50, 62};
    constexpr std::uint32_t space = 65;
    const auto isHeld = [this](const Keys& keys) {
        return std::ranges::any_of(m_heldModifiers, [&](auto key) { return keys.contains(key); });
    };
    while (const XcbReply<xcb_generic_event_t> event{xcb_poll_for_event(connection)}) {
        if ((event->response_type & 0x7f) != XCB_GE_GENERIC) continue;
        const auto& input = reinterpret_cast<const xcb_input_raw_key_press_event_t&>(*event);
        const std::uint32_t key = input.detail;
        if (input.event_type == XCB_INPUT_RAW_KEY_RELEASE) {
            m_heldModifiers.erase(key);
            continue;
        }
        const bool isClick = input.event_type == XCB_INPUT_RAW_BUTTON_PRESS;
        const bool isModifier =
            !isClick && (controlAndSuper.contains(key) || alt.contains(key) || shift.contains(key));
        if (isModifier) m_heldModifiers.insert(key);
        if (isModifier ? m_isGnome && m_heldModifiers.size() > 1
                       : key == space && isHeld(controlAndSuper))
            m_windowsAtPress = clientWindows(connection);
        // GNOME may take a second for it, and somebody types already.
        else if (!m_isGnome || isClick || isHeld(controlAndSuper) || isHeld(alt))
            m_windowsAtPress.reset();
    }
}
