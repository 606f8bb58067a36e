#include "platform/WindowInFront.h"

#include "platform/linux/Xcb.h"
#include "support/WaitUntil.h"

#include <gtest/gtest.h>

namespace {

struct Kind {
    int height;
    std::vector<const char*> states;
    const char* type = "_NET_WM_WINDOW_TYPE_NORMAL";
};

class Window {
public:
    Window(xcb_connection_t* connection, const Kind& kind) : m_connection(connection)
    {
        xcb_create_window(connection, XCB_COPY_FROM_PARENT, m_id, rootWindow(connection), 0, 0, 200,
            uint16_t(kind.height), 0, XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, 0,
            nullptr);
        std::vector<uint32_t> states;
        for (const char* state : kind.states) states.push_back(atomNamed(connection, state));
        set("_NET_WM_STATE", XCB_ATOM_ATOM, states);
        set("_NET_WM_WINDOW_TYPE", XCB_ATOM_ATOM, {atomNamed(connection, kind.type)});
        set("_NET_WM_PID", XCB_ATOM_CARDINAL, {1});
        set("_MOTIF_WM_HINTS", atomNamed(connection, "_MOTIF_WM_HINTS"), {2, 0, 0, 0, 0}); // bare
        xcb_map_window(connection, m_id);
        EXPECT_TRUE(waitUntil([this] { return isMapped(m_connection, m_id); }));
    }
    ~Window() { xcb_destroy_window(m_connection, m_id), xcb_flush(m_connection); }

    QRect frame() const { return *frameOf(m_connection, m_id); }
    // As GNOME and Cinnamon do: it stays mapped.
    void minimize() const { set("WM_STATE", atomNamed(m_connection, "WM_STATE"), {3, 0}); }
    void activate() const
    {
        askWindowManager(m_connection, m_id, "_NET_ACTIVE_WINDOW", {2});
        const xcb_atom_t active = atomNamed(m_connection, "_NET_ACTIVE_WINDOW");
        EXPECT_TRUE(waitUntil(
            [&] { return idProperty(m_connection, rootWindow(m_connection), active) == m_id; }));
    }

private:
    void set(const char* property, xcb_atom_t type, const std::vector<uint32_t>& values) const
    {
        xcb_change_property(m_connection, XCB_PROP_MODE_REPLACE, m_id,
            atomNamed(m_connection, property), type, 32, uint32_t(values.size()), values.data());
    }

    xcb_connection_t* const m_connection;
    const xcb_window_t m_id = xcb_generate_id(m_connection);
};

}

// As browsers show it while the screen is shared.
TEST(WindowInFront, IsAlsoAStripThatStaysAboveWhateverIsActive)
{
    const XcbConnection program = openXcbConnection();
    xcb_connection_t* const x = program.get();
    constexpr auto above = "_NET_WM_STATE_ABOVE", outOfTaskBar = "_NET_WM_STATE_SKIP_TASKBAR";
    const Window notification(x, {60, {above, outOfTaskBar}, "_NET_WM_WINDOW_TYPE_NOTIFICATION"});
    const Window dock(x, {30, {above, outOfTaskBar}, "_NET_WM_WINDOW_TYPE_DOCK"});
    const Window pictureInPicture(x, {150, {above}});
    const Window lowButNotAbove(x, {60, {}});
    const Window strip(x, {62, {above}});
    const Window editor(x, {400, {}});
    const Window launcher(x, {250, {above}});

    const WindowInFront inFront;
    const auto waitFor = [&](const std::vector<QRect>& areas) {
        EXPECT_TRUE(waitUntil([&] { return inFront.areas() == areas; }));
    };
    for (const Window* active : {&editor, &strip}) {
        active->activate();
        waitFor({strip.frame()});
    }
    launcher.activate();
    waitFor({strip.frame(), launcher.frame()});
    strip.minimize();
    editor.activate();
    waitFor({});
}
