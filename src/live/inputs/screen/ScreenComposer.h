#pragma once

#include "PaintedWindows.h"
#include "VisibleWindows.h"

#include <QImage>

#include <xcb/render.h>

// Draws a part of the screen anew from the windows that may be shown, in the X server. The pixels
// of all others are never read, and what lies behind them shows instead.
class ScreenComposer {
public:
    // `frame` in pixels of the root window. What this makes in the server goes with the connection.
    ScreenComposer(
        xcb_connection_t* connection, const InstalledApplications& installed, const QRect& frame);

    // With the pointer. Null when windows are just changing or painting: try again soon. The next
    // call overwrites the image.
    QImage compose(const ScreenVisibility& visibility);

private:
    void drawBackground(bool showsWallpaper);
    // False when windows have to paint themselves first.
    bool drawWindows(const std::vector<VisibleWindow>& windows, bool isAnythingHidden);
    void drawWindow(const VisibleWindow& visible, const xcb_get_geometry_reply_t& geometry,
        xcb_render_pictformat_t format, bool isAnythingHidden);
    QImage readPixels();
    void drawPointer(QImage& image);

    xcb_connection_t* m_connection;
    const InstalledApplications& m_installed;
    const QRect m_frame;
    PaintedWindows m_paintedWindows;
    int m_waits = 0;
    XcbReply<xcb_render_query_pict_formats_reply_t> m_formats;
    xcb_pixmap_t m_pixmap;
    xcb_render_picture_t m_picture;
    uint32_t m_segment;
    std::shared_ptr<uchar> m_pixels; // shared with the server
};
