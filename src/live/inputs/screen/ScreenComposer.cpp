#include "ScreenComposer.h"

#include "WindowQueries.h"

#include <QPainter>

#include <sys/mman.h>
#include <unistd.h>
#include <xcb/composite.h>
#include <xcb/shm.h>
#include <xcb/xcb_renderutil.h>
#include <xcb/xfixes.h>

namespace {

// Of the image that is read, whatever the screen has.
constexpr int depth = 24;
constexpr int bytesPerPixel = 4;

xcb_render_pictformat_t formatOf(
    const xcb_render_query_pict_formats_reply_t& formats, xcb_visualid_t visual)
{
    const auto* const found = xcb_render_util_find_visual_format(&formats, visual);
    return found ? found->format : 0;
}

// Memory that the server can write to; null when the server is far away. To ask one that lacks the
// extension would end the connection.
std::shared_ptr<uchar> sharedMemory(xcb_connection_t* connection, uint32_t segment, size_t size)
{
    const auto* const extension = xcb_get_extension_data(connection, &xcb_shm_id);
    if (!extension || !extension->present) return nullptr;
    const XcbReply<xcb_shm_create_segment_reply_t> reply(xcb_shm_create_segment_reply(
        connection, xcb_shm_create_segment(connection, segment, uint32_t(size), false), nullptr));
    if (!reply || reply->nfd != 1) return nullptr;
    const int file = xcb_shm_create_segment_reply_fds(connection, reply.get())[0];
    void* const memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    close(file);
    if (memory == MAP_FAILED) return nullptr;
    return {static_cast<uchar*>(memory), [size](uchar* pixels) { munmap(pixels, size); }};
}

}

ScreenComposer::ScreenComposer(
    xcb_connection_t* connection, const InstalledApplications& installed, const QRect& frame)
    : m_connection(connection)
    , m_installed(installed)
    , m_frame(frame)
    , m_paintedWindows(connection)
    , m_formats(xcb_render_query_pict_formats_reply(
          connection, xcb_render_query_pict_formats(connection), nullptr))
    , m_pixmap(xcb_generate_id(connection))
    , m_picture(xcb_generate_id(connection))
    , m_segment(xcb_generate_id(connection))
    , m_pixels(sharedMemory(
          connection, m_segment, size_t(frame.width()) * size_t(frame.height()) * bytesPerPixel))
{
    if (!m_formats) return; // the connection has been closed
    xcb_discard_reply(connection, xcb_composite_query_version(connection, 0, 4).sequence);
    xcb_discard_reply(connection, xcb_xfixes_query_version(connection, 5, 0).sequence);
    const auto* const format =
        xcb_render_util_find_standard_format(m_formats.get(), XCB_PICT_STANDARD_RGB_24);
    xcb_create_pixmap(connection, depth, m_pixmap, rootWindow(connection), uint16_t(frame.width()),
        uint16_t(frame.height()));
    xcb_render_create_picture(connection, m_picture, m_pixmap, format->id, 0, nullptr);
    xcb_composite_redirect_subwindows(
        connection, rootWindow(connection), XCB_COMPOSITE_REDIRECT_AUTOMATIC);
}

QImage ScreenComposer::compose(const ScreenVisibility& visibility)
{
    using enum ScreenCaptureApplicationVisibilityMode;
    if (!m_formats) return {};
    VisibleWindows visibleWindows(m_connection, m_installed, visibility);
    const auto windows = visibleWindows.onScreen();
    drawBackground(visibility.mode == HideSelectedApplications);
    if (!drawWindows(windows, visibility.hidesAnything())) return {};
    QImage image = readPixels();
    // A window that came into another one meanwhile was drawn unseen.
    if (visibleWindows.onScreen() != windows) return {};
    drawPointer(image);
    return image;
}

void ScreenComposer::drawBackground(bool showsWallpaper)
{
    const xcb_rectangle_t everything = {
        0, 0, uint16_t(m_frame.width()), uint16_t(m_frame.height())};
    xcb_render_fill_rectangles(
        m_connection, XCB_RENDER_PICT_OP_SRC, m_picture, {0, 0, 0, 0xffff}, 1, &everything);
    if (!showsWallpaper) return;
    const xcb_window_t root = rootWindow(m_connection);
    const xcb_pixmap_t wallpaper =
        idProperty(m_connection, root, atomNamed(m_connection, "_XROOTPMAP_ID"));
    if (!wallpaper) return;
    const xcb_render_picture_t picture = xcb_generate_id(m_connection);
    const uint32_t repeat = XCB_RENDER_REPEAT_NORMAL;
    xcb_render_create_picture(m_connection, picture, wallpaper,
        formatOf(
            *m_formats, xcb_setup_roots_iterator(xcb_get_setup(m_connection)).data->root_visual),
        XCB_RENDER_CP_REPEAT, &repeat);
    xcb_render_composite(m_connection, XCB_RENDER_PICT_OP_SRC, picture, 0, m_picture,
        int16_t(m_frame.x()), int16_t(m_frame.y()), 0, 0, 0, 0, uint16_t(m_frame.width()),
        uint16_t(m_frame.height()));
    xcb_render_free_picture(m_connection, picture);
}

bool ScreenComposer::drawWindows(const std::vector<VisibleWindow>& windows, bool isAnythingHidden)
{
    const auto ids = windows | std::views::transform(&VisibleWindow::window);
    const auto attributes =
        askAll<xcb_get_window_attributes, xcb_get_window_attributes_reply>(m_connection, ids);
    const auto geometries = askAll<xcb_get_geometry, xcb_get_geometry_reply>(m_connection, ids);
    PaintedWindows::Windows seen;
    for (size_t index = 0; index < windows.size(); ++index) {
        if (!attributes[index] || !geometries[index]) return false;
        seen[windows[index].window] = {
            {geometries[index]->width, geometries[index]->height}, windows[index].content};
    }
    // Some windows change all the time: after a few tries they are left out.
    constexpr int maximumWaits = 3;
    if (!m_paintedWindows.update(seen, isAnythingHidden) && ++m_waits <= maximumWaits) return false;
    m_waits = 0;
    for (size_t index = 0; index < windows.size(); ++index)
        if (!isAnythingHidden || m_paintedWindows.contains(windows[index].window))
            drawWindow(windows[index], *geometries[index],
                formatOf(*m_formats, attributes[index]->visual), isAnythingHidden);
    return true;
}

void ScreenComposer::drawWindow(const VisibleWindow& visible,
    const xcb_get_geometry_reply_t& geometry, xcb_render_pictformat_t format, bool isAnythingHidden)
{
    const xcb_pixmap_t pixmap = xcb_generate_id(m_connection);
    const xcb_render_picture_t picture = xcb_generate_id(m_connection);
    const xcb_xfixes_region_t shape = xcb_generate_id(m_connection);
    const int border = geometry.border_width;
    const auto x = int16_t(geometry.x - m_frame.x());
    const auto y = int16_t(geometry.y - m_frame.y());

    xcb_composite_name_window_pixmap(m_connection, visible.window, pixmap);
    xcb_render_create_picture(m_connection, picture, pixmap, format, 0, nullptr);
    // Outside its shape a window's pixmap holds old pixels of what was behind it.
    xcb_xfixes_create_region_from_window(
        m_connection, shape, visible.window, XCB_SHAPE_SK_BOUNDING);
    if (isAnythingHidden && visible.content)
        combineWithPart(
            m_connection, shape, visible.window, visible.content, xcb_xfixes_intersect_region);
    for (const xcb_window_t part : visible.hiddenParts)
        combineWithPart(m_connection, shape, visible.window, part, xcb_xfixes_subtract_region);
    xcb_xfixes_set_picture_clip_region(
        m_connection, m_picture, shape, int16_t(x + border), int16_t(y + border));
    xcb_render_composite(m_connection, XCB_RENDER_PICT_OP_OVER, picture, 0, m_picture, 0, 0, 0, 0,
        x, y, uint16_t(geometry.width + 2 * border), uint16_t(geometry.height + 2 * border));
    xcb_xfixes_set_picture_clip_region(m_connection, m_picture, 0, 0, 0);

    xcb_xfixes_destroy_region(m_connection, shape);
    xcb_render_free_picture(m_connection, picture);
    xcb_free_pixmap(m_connection, pixmap);
}

QImage ScreenComposer::readPixels()
{
    const auto width = uint16_t(m_frame.width());
    const auto height = uint16_t(m_frame.height());
    if (m_pixels) {
        const XcbReply<xcb_shm_get_image_reply_t> reply(xcb_shm_get_image_reply(m_connection,
            xcb_shm_get_image(m_connection, m_pixmap, 0, 0, width, height, ~0U,
                XCB_IMAGE_FORMAT_Z_PIXMAP, m_segment, 0),
            nullptr));
        if (!reply) return {};
        return {m_pixels.get(), width, height, width * bytesPerPixel, QImage::Format_RGB32};
    }
    const XcbReply<xcb_get_image_reply_t> reply(xcb_get_image_reply(m_connection,
        xcb_get_image(m_connection, XCB_IMAGE_FORMAT_Z_PIXMAP, m_pixmap, 0, 0, width, height, ~0U),
        nullptr));
    if (!reply) return {};
    return QImage(
        xcb_get_image_data(reply.get()), width, height, width * bytesPerPixel, QImage::Format_RGB32)
        .copy();
}

void ScreenComposer::drawPointer(QImage& image)
{
    const XcbReply<xcb_xfixes_get_cursor_image_reply_t> pointer(xcb_xfixes_get_cursor_image_reply(
        m_connection, xcb_xfixes_get_cursor_image(m_connection), nullptr));
    if (!pointer || image.isNull()) return;
    const auto* const pixels =
        reinterpret_cast<const uchar*>(xcb_xfixes_get_cursor_image_cursor_image(pointer.get()));
    const QPoint place(pointer->x - pointer->xhot, pointer->y - pointer->yhot);
    QPainter(&image).drawImage(place - m_frame.topLeft(),
        QImage(pixels, pointer->width, pointer->height, QImage::Format_ARGB32_Premultiplied));
}
