#include "platform/WindowHints.h"

#include "platform/linux/Xcb.h"

#include <QColor>
#include <QGuiApplication>
#include <QScreen>
#include <QWindow>

#include <xcb/xfixes.h>

static constexpr uint32_t allDesktops = 0xFFFFFFFF;

QPoint pixelsOf(QPointF point, const QScreen& screen)
{
    const QPointF origin = screen.geometry().topLeft();
    return ((point - origin) * screen.devicePixelRatio() + origin).toPoint();
}

QPoint pointOf(QPoint pixels, const QScreen& screen)
{
    const QPointF origin = screen.geometry().topLeft();
    return ((pixels - origin) / screen.devicePixelRatio() + origin).toPoint();
}

const QScreen& screenWith(QPoint pixel, const QScreen& otherwise)
{
    for (const QScreen* screen : QGuiApplication::screens()) {
        const QRect area = screen->geometry();
        if (QRect(area.topLeft(), area.size() * screen->devicePixelRatio()).contains(pixel))
            return *screen;
    }
    return otherwise;
}

void showOnAllDesktops(const QWindow& window)
{
    xcb_connection_t* connection = displayConnection();
    if (!connection) return;
    xcb_change_property(connection, XCB_PROP_MODE_REPLACE, xcb_window_t(window.winId()),
        atomNamed(connection, "_NET_WM_DESKTOP"), XCB_ATOM_CARDINAL, 32, 1, &allDesktops);
    // xfwm4 takes the desktop for the last one, and goes by this.
    const xcb_atom_t sticky = atomNamed(connection, "_NET_WM_STATE_STICKY");
    xcb_change_property(connection, XCB_PROP_MODE_APPEND, xcb_window_t(window.winId()),
        atomNamed(connection, "_NET_WM_STATE"), XCB_ATOM_ATOM, 32, 1, &sticky);
}

void askForAllDesktops(const QWindow& window)
{
    xcb_connection_t* connection = displayConnection();
    if (!connection || window.flags().testFlag(Qt::BypassWindowManagerHint)) return;
    constexpr uint32_t fromApplication = 1;
    askWindowManager(connection, xcb_window_t(window.winId()), "_NET_WM_DESKTOP",
        {allDesktops, fromApplication});
}

void showWhileOthersAreActive(QWindow& window)
{
    xcb_connection_t* connection = displayConnection();
    if (!connection) return;
    const xcb_atom_t normal = atomNamed(connection, "_NET_WM_WINDOW_TYPE_NORMAL");
    xcb_change_property(connection, XCB_PROP_MODE_REPLACE, xcb_window_t(window.winId()),
        atomNamed(connection, "_NET_WM_WINDOW_TYPE"), XCB_ATOM_ATOM, 32, 1, &normal);
    // Qt sets the type again with each change of the window's flags, and takes it from here.
    constexpr int normalType = 1;
    window.setProperty("_q_xcb_wm_window_type", normalType);
}

void tellShadow(const QWindow& window, const QMargins& pixels)
{
    xcb_connection_t* connection = displayConnection();
    if (!connection) return;
    const std::array extents = {uint32_t(pixels.left()), uint32_t(pixels.right()),
        uint32_t(pixels.top()), uint32_t(pixels.bottom())};
    xcb_change_property(connection, XCB_PROP_MODE_REPLACE, xcb_window_t(window.winId()),
        atomNamed(connection, "_GTK_FRAME_EXTENTS"), XCB_ATOM_CARDINAL, 32, extents.size(),
        extents.data());
}

void correctPosition(const QWindow& window, QPoint wanted)
{
    moveAsOnScreen(window, wanted, *window.screen());
}

void moveAsOnScreen(const QWindow& window, QPoint wanted, const QScreen& screen)
{
    xcb_connection_t* connection = displayConnection();
    if (!connection) return;
    // The answer is the position, also where nothing changes. Qt would not even ask.
    const QPoint place = pixelsOf(wanted, screen);
    const uint32_t values[] = {uint32_t(place.x()), uint32_t(place.y())};
    xcb_configure_window(connection, xcb_window_t(window.winId()),
        XCB_CONFIG_WINDOW_X | XCB_CONFIG_WINDOW_Y, values);
    xcb_flush(connection);
}

void fillUnpainted(const QWindow& window, const QColor& color)
{
    xcb_connection_t* connection = displayConnection();
    if (!connection) return;
    const uint32_t pixel = qPremultiply(color.rgba());
    xcb_change_window_attributes(
        connection, xcb_window_t(window.winId()), XCB_CW_BACK_PIXEL, &pixel);
}

void acceptClicksWithin(const QWindow& window, const QRect& area)
{
    xcb_connection_t* connection = displayConnection();
    if (!connection) return;
    const qreal ratio = window.devicePixelRatio();
    const auto pixels = [ratio](int length) { return int(length * ratio); };
    const xcb_rectangle_t accepted = {int16_t(pixels(area.x())), int16_t(pixels(area.y())),
        uint16_t(pixels(area.width())), uint16_t(pixels(area.height()))};
    const xcb_xfixes_region_t region = xcb_generate_id(connection);
    xcb_xfixes_create_region(connection, region, 1, &accepted);
    xcb_xfixes_set_window_shape_region(
        connection, xcb_window_t(window.winId()), XCB_SHAPE_SK_INPUT, 0, 0, region);
    xcb_xfixes_destroy_region(connection, region);
}
