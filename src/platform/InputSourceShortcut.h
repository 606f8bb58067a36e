#pragma once

#include "DisplayWatch.h"

#include <cstdint>
#include <optional>
#include <set>
#include <vector>

// Looks out for the keys that change the keyboard's layout or input method, for as long as it
// lives: Super+Space and Control+Space, and under GNOME any two modifiers. No window gets these
// keys.
class InputSourceShortcut {
public:
    InputSourceShortcut();

    // No other key or button has been pressed since, and it has opened no launcher instead. Under
    // GNOME letters may have been typed.
    bool wasPressedLast();

private:
    void readEvents(xcb_connection_t* connection);

    bool m_isGnome = false;
    std::set<std::uint32_t> m_heldModifiers;
    std::optional<std::vector<std::uint32_t>> m_windowsAtPress; // while it is the last one
    const DisplayWatch m_watch;
};
