#pragma once

#include "platform/linux/Xcb.h"

#include <QSize>

#include <map>
#include <xcb/damage.h>

// Tells which windows have painted themselves since they appeared or changed their size. Until then
// a window shows old pixels of the screen, and those may be another's.
class PaintedWindows {
public:
    // To be made before the windows are redirected.
    explicit PaintedWindows(xcb_connection_t* connection);

    struct Window {
        QSize size;
        xcb_window_t content; // of a frame only this counts
    };
    using Windows = std::map<xcb_window_t, Window>;
    // To be called before each look at the windows. False when some were asked to paint themselves
    // just now, and should get a moment for it. `isNeeded` says whether contains() will be asked.
    bool update(const Windows& windows, bool isNeeded);

    bool contains(xcb_window_t window) const { return m_painted.contains(window); }

private:
    struct Progress {
        xcb_damage_damage_t damage; // what was painted since the last update
        xcb_xfixes_region_t painted;
    };
    void findRedirectedWindows();
    bool readWindowChanges();
    void askToPaint(xcb_window_t window);
    bool isComplete(xcb_window_t window, xcb_window_t content, const Progress& progress);
    void endProgress(xcb_window_t window);

    xcb_connection_t* m_connection;
    bool m_isFirstLook = true;
    std::map<xcb_window_t, QSize> m_painted;
    std::map<xcb_window_t, Progress> m_painting;
};
