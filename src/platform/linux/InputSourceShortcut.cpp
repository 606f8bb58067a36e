#include "platform/InputSourceShortcut.h"

#include "Xcb.h"
#include "platform/KeyboardFocus.h"

#include <xcb/xinput.h>

InputSourceShortcut::InputSourceShortcut()
    : m_watch(
          [this](auto connection) {
              m_mayBeModifiersOnly = windowManagerName(connection) == "GNOME Shell";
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
    constexpr std::uint32_t space = 65;
    constexpr std::uint32_t controlAndSuper[] = {37, 105, 133, 134};
    constexpr std::uint32_t shiftAndAlt[] = {50, 62, 64, 108};
    while (const XcbReply<xcb_generic_event_t> event{xcb_poll_for_event(connection)}) {
        if ((event->response_type & 0x7f) != XCB_GE_GENERIC) continue;
        const auto& input = reinterpret_cast<const xcb_input_raw_key_press_event_t&>(*event);
        if (input.event_type == XCB_INPUT_RAW_KEY_RELEASE) {
            if (input.detail == m_heldModifier) m_heldModifier = 0;
            continue;
        }
        const bool isModifier = std::ranges::count(controlAndSuper, input.detail)
            || (m_mayBeModifiersOnly && std::ranges::count(shiftAndAlt, input.detail));
        if (m_heldModifier && (input.detail == space || (m_mayBeModifiersOnly && isModifier))) {
            m_windowsAtPress = clientWindows(connection);
        } else {
            m_windowsAtPress.reset();
            if (isModifier) m_heldModifier = input.detail;
        }
    }
}
