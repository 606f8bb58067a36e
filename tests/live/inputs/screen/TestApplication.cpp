#include "TestApplication.h"

#include "platform/linux/Xcb.h"

#include <QCoreApplication>
#include <QThread>

#include <iostream>
#include <sstream>
#include <xcb/shape.h>

TestApplication::TestApplication()
{
    m_process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    m_process.start(QCoreApplication::applicationFilePath(), {"--application"});
}

TestApplication::~TestApplication()
{
    m_process.closeWriteChannel();
    if (!m_process.waitForFinished(5000)) m_process.kill(), m_process.waitForFinished();
}

QByteArray TestApplication::run(const QByteArray& command)
{
    m_process.write(command + '\n');
    while (!m_process.canReadLine())
        if (!m_process.waitForReadyRead(20000)) throw std::runtime_error("no answer");
    return m_process.readLine().trimmed();
}

namespace {

class Windows {
public:
    std::string run(const std::string& command)
    {
        std::istringstream words(command);
        std::string verb;
        words >> verb;
        if (verb == "window") open(words);
        if (verb == "title")
            xcb_change_property(x(), XCB_PROP_MODE_REPLACE, m_window, XCB_ATOM_WM_NAME,
                XCB_ATOM_STRING, 8, uint32_t(command.size() - 6), command.data() + 6);
        if (verb == "move") {
            uint32_t place[2] = {};
            words >> place[0] >> place[1];
            xcb_configure_window(x(), m_window, XCB_CONFIG_WINDOW_X | XCB_CONFIG_WINDOW_Y, place);
        }
        if (verb == "resize") {
            uint32_t size[2] = {};
            words >> size[0] >> size[1];
            xcb_configure_window(
                x(), m_window, XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT, size);
        }
        if (verb == "lower") {
            const uint32_t below = XCB_STACK_MODE_BELOW;
            xcb_configure_window(x(), m_window, XCB_CONFIG_WINDOW_STACK_MODE, &below);
        }
        if (verb == "freeze") {
            const uint32_t nothing = XCB_BACK_PIXMAP_NONE;
            xcb_change_window_attributes(x(), m_window, XCB_CW_BACK_PIXMAP, &nothing);
        }
        if (verb == "state") {
            uint32_t state[2] = {};
            words >> state[0];
            const xcb_atom_t name = atomNamed(x(), "WM_STATE");
            xcb_change_property(x(), XCB_PROP_MODE_REPLACE, m_window, name, name, 32, 2, state);
        }
        if (verb == "hide") xcb_unmap_window(x(), m_window);
        if (verb == "show") map();
        if (verb == "close") xcb_destroy_window(x(), m_window);
        if (verb == "focus")
            xcb_set_input_focus(x(), XCB_INPUT_FOCUS_NONE, m_window, XCB_CURRENT_TIME);
        free(xcb_get_input_focus_reply(x(), xcb_get_input_focus(x()), nullptr));
        return verb == "keys" ? pressedKeys() : std::to_string(m_window);
    }

private:
    xcb_connection_t* x() const { return m_connection.get(); }

    void open(std::istringstream& words)
    {
        std::string className;
        int left = 0, top = 0, width = 0, height = 0;
        uint32_t colour = 0;
        words >> className >> left >> top >> width >> height >> std::hex >> colour >> std::dec;
        std::map<std::string, std::string> options;
        for (std::string option; words >> option;) {
            const auto equals = std::min(option.find('='), option.size());
            options[option.substr(0, equals)] = option.substr(std::min(equals + 1, option.size()));
        }
        const auto windowIn = [&](const char* option) {
            return xcb_window_t(std::stoul(options.at(option)));
        };

        const uint8_t depth = options.contains("translucent") ? 32 : 24;
        const xcb_window_t parent = options.contains("in") ? windowIn("in") : rootWindow(x());
        const xcb_colormap_t colours = xcb_generate_id(x());
        xcb_create_colormap(
            x(), XCB_COLORMAP_ALLOC_NONE, colours, rootWindow(x()), visualOf(depth));
        const xcb_create_window_value_list_t values = {.background_pixel = colour,
            .override_redirect = options.contains("menu"),
            .event_mask = XCB_EVENT_MASK_KEY_PRESS,
            .colormap = colours};
        uint32_t used =
            XCB_CW_BORDER_PIXEL | XCB_CW_OVERRIDE_REDIRECT | XCB_CW_EVENT_MASK | XCB_CW_COLORMAP;
        if (!options.contains("unpainted")) used |= XCB_CW_BACK_PIXEL;
        m_window = xcb_generate_id(x());
        xcb_create_window_aux(x(), depth, m_window, parent, int16_t(left), int16_t(top),
            uint16_t(width), uint16_t(height), 0, XCB_WINDOW_CLASS_INPUT_OUTPUT, visualOf(depth),
            used, &values);

        if (className != "-") {
            const std::string labels = className + '\0' + className + '\0';
            xcb_change_property(x(), XCB_PROP_MODE_REPLACE, m_window, XCB_ATOM_WM_CLASS,
                XCB_ATOM_STRING, 8, uint32_t(labels.size()), labels.data());
        }
        if (options.contains("gtk")) {
            const std::string& identifier = options.at("gtk");
            xcb_change_property(x(), XCB_PROP_MODE_REPLACE, m_window,
                atomNamed(x(), "_GTK_APPLICATION_ID"), atomNamed(x(), "UTF8_STRING"), 8,
                uint32_t(identifier.size()), identifier.data());
        }
        if (options.contains("for")) {
            const xcb_window_t owner = windowIn("for");
            xcb_change_property(x(), XCB_PROP_MODE_REPLACE, m_window, XCB_ATOM_WM_TRANSIENT_FOR,
                XCB_ATOM_WINDOW, 32, 1, &owner);
        }
        if (options.contains("type")) {
            const std::string name = "_NET_WM_WINDOW_TYPE_" + options.at("type");
            const xcb_atom_t type = atomNamed(x(), name.c_str());
            xcb_change_property(x(), XCB_PROP_MODE_REPLACE, m_window,
                atomNamed(x(), "_NET_WM_WINDOW_TYPE"), XCB_ATOM_ATOM, 32, 1, &type);
        }
        if (options.contains("keyless")) {
            const uint32_t hints[9] = {1, 0}; // that it says so, and the answer
            xcb_change_property(x(), XCB_PROP_MODE_REPLACE, m_window, XCB_ATOM_WM_HINTS,
                XCB_ATOM_WM_HINTS, 32, 9, hints);
        }
        if (options.contains("shaped")) {
            const xcb_rectangle_t hole = {
                int16_t(width / 4), int16_t(height / 4), uint16_t(width / 2), uint16_t(height / 2)};
            xcb_shape_rectangles(
                x(), XCB_SHAPE_SO_SUBTRACT, XCB_SHAPE_SK_BOUNDING, 0, m_window, 0, 0, 1, &hole);
        }
        map();
    }

    void map()
    {
        xcb_map_window(x(), m_window);
        while (!isViewable()) QThread::msleep(1);
    }

    bool isViewable() const
    {
        const XcbReply<xcb_get_window_attributes_reply_t> reply(xcb_get_window_attributes_reply(
            x(), xcb_get_window_attributes(x(), m_window), nullptr));
        return reply && reply->map_state == XCB_MAP_STATE_VIEWABLE;
    }

    xcb_visualid_t visualOf(uint8_t depth) const
    {
        auto found =
            xcb_screen_allowed_depths_iterator(xcb_setup_roots_iterator(xcb_get_setup(x())).data);
        while (found.data->depth != depth) xcb_depth_next(&found);
        return xcb_depth_visuals(found.data)->visual_id;
    }

    std::string pressedKeys() const
    {
        std::string keys;
        while (const XcbReply<xcb_generic_event_t> event{xcb_poll_for_event(x())})
            if (event->response_type == XCB_KEY_PRESS)
                keys +=
                    std::to_string(reinterpret_cast<const xcb_key_press_event_t&>(*event).detail)
                    + " ";
        return keys;
    }

    XcbConnection m_connection = openXcbConnection();
    xcb_window_t m_window = 0;
};

}

int runTestApplication()
{
    Windows windows;
    for (std::string command; std::getline(std::cin, command);)
        std::cout << windows.run(command) << std::endl;
    return 0;
}
