#include "PaintedWindows.h"

#include "WindowQueries.h"

#include <set>
#include <xcb/composite.h>

PaintedWindows::PaintedWindows(xcb_connection_t* connection) : m_connection(connection)
{
    xcb_discard_reply(connection, xcb_damage_query_version(connection, 1, 1).sequence);
    selectRootEvents(connection, XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY);
    if (isDesktopComposed(connection)) findRedirectedWindows();
}

// A compositor has had these painted already. It may have stepped back for a full-screen window,
// and then there are none.
void PaintedWindows::findRedirectedWindows()
{
    xcb_discard_reply(m_connection, xcb_composite_query_version(m_connection, 0, 4).sequence);
    const auto windows = topLevelWindows(m_connection);
    const auto geometries = askAll<xcb_get_geometry, xcb_get_geometry_reply>(m_connection, windows);
    std::vector<std::pair<xcb_pixmap_t, xcb_void_cookie_t>> pixmaps;
    for (const xcb_window_t window : windows) {
        const xcb_pixmap_t pixmap = xcb_generate_id(m_connection);
        pixmaps.emplace_back(
            pixmap, xcb_composite_name_window_pixmap_checked(m_connection, window, pixmap));
    }
    for (size_t index = 0; index < windows.size(); ++index) {
        const auto [pixmap, request] = pixmaps[index];
        if (const XcbReply<xcb_generic_error_t> error{xcb_request_check(m_connection, request)})
            continue;
        xcb_free_pixmap(m_connection, pixmap);
        if (const auto& geometry = geometries[index])
            m_painted[windows[index]] = {geometry->width, geometry->height};
    }
}

bool PaintedWindows::update(const Windows& windows, bool isNeeded)
{
    const bool isFirstLook = std::exchange(m_isFirstLook, false);
    // The redirection made all other windows new at first.
    if (!isFirstLook && !isNeeded) {
        readWindowChanges();
        return true;
    }

    std::set<xcb_window_t> complete;
    for (const auto& [window, progress] : m_painting)
        if (windows.contains(window) && isComplete(window, windows.at(window).content, progress))
            complete.insert(window);
    // What a window uncovers by moving or closing counts as painted, too.
    const bool isProgressDoubtful = readWindowChanges();

    bool wasAnyAsked = false;
    for (const auto& [window, seen] : windows) {
        if (const auto known = m_painted.find(window);
            known != m_painted.end() && known->second == seen.size)
            continue;
        m_painted.erase(window);
        if (complete.contains(window) && !isProgressDoubtful) {
            m_painted[window] = seen.size;
            endProgress(window);
        } else if (isProgressDoubtful || !m_painting.contains(window)) {
            endProgress(window);
            askToPaint(window);
            wasAnyAsked = true;
        }
    }
    return !wasAnyAsked;
}

bool PaintedWindows::readWindowChanges()
{
    bool hasChanged = false;
    while (const XcbReply<xcb_generic_event_t> event{xcb_poll_for_event(m_connection)}) {
        const int type = event->response_type & 0x7f;
        if (type == XCB_UNMAP_NOTIFY) {
            const auto window = reinterpret_cast<const xcb_unmap_notify_event_t&>(*event).window;
            m_painted.erase(window);
            endProgress(window);
        } else if (type
            == XCB_CONFIGURE_NOTIFY) { // it may be back at its size before the next look
            const auto& change = reinterpret_cast<const xcb_configure_notify_event_t&>(*event);
            const auto painted = m_painted.find(change.window);
            if (painted != m_painted.end() && painted->second != QSize(change.width, change.height))
                m_painted.erase(painted);
        }
        hasChanged |= type == XCB_UNMAP_NOTIFY || type == XCB_CONFIGURE_NOTIFY;
    }
    return hasChanged;
}

void PaintedWindows::askToPaint(xcb_window_t window)
{
    const Progress progress = {xcb_generate_id(m_connection), xcb_generate_id(m_connection)};
    m_painting.emplace(window, progress);
    xcb_xfixes_create_region(m_connection, progress.painted, 0, nullptr);
    xcb_damage_create(m_connection, progress.damage, window, XCB_DAMAGE_REPORT_LEVEL_NON_EMPTY);
    xcb_damage_subtract(m_connection, progress.damage, 0, 0); // it begins with the whole window

    for (std::vector<xcb_window_t> level = {window}; !level.empty();) {
        for (const xcb_window_t part : level) xcb_clear_area(m_connection, true, part, 0, 0, 0, 0);
        const auto families = childWindows(m_connection, level);
        level.clear();
        for (const auto& children : families)
            std::ranges::copy(children, std::back_inserter(level));
    }
}

bool PaintedWindows::isComplete(xcb_window_t window, xcb_window_t content, const Progress& progress)
{
    const xcb_xfixes_region_t recent = xcb_generate_id(m_connection);
    const xcb_xfixes_region_t missing = xcb_generate_id(m_connection);
    const xcb_rectangle_t withoutBorder = {0, 0, 0x7fff, 0x7fff};
    xcb_xfixes_create_region(m_connection, recent, 0, nullptr);
    xcb_damage_subtract(m_connection, progress.damage, 0, recent);
    xcb_xfixes_union_region(m_connection, progress.painted, recent, progress.painted);
    xcb_xfixes_set_region(m_connection, recent, 1, &withoutBorder);
    xcb_xfixes_create_region_from_window(m_connection, missing, window, XCB_SHAPE_SK_BOUNDING);
    xcb_xfixes_intersect_region(m_connection, missing, recent, missing);
    if (content)
        combineWithPart(m_connection, missing, window, content, xcb_xfixes_intersect_region);
    xcb_xfixes_subtract_region(m_connection, missing, progress.painted, missing);
    const XcbReply<xcb_xfixes_fetch_region_reply_t> reply(xcb_xfixes_fetch_region_reply(
        m_connection, xcb_xfixes_fetch_region(m_connection, missing), nullptr));
    xcb_xfixes_destroy_region(m_connection, recent);
    xcb_xfixes_destroy_region(m_connection, missing);
    return reply && xcb_xfixes_fetch_region_rectangles_length(reply.get()) == 0;
}

void PaintedWindows::endProgress(xcb_window_t window)
{
    const auto ended = m_painting.extract(window);
    if (!ended) return;
    xcb_damage_destroy(m_connection, ended.mapped().damage);
    xcb_xfixes_destroy_region(m_connection, ended.mapped().painted);
}
