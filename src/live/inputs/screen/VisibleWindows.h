#pragma once

#include "app/ScreenCaptureApplicationVisibilitySettings.h"
#include "platform/linux/Xcb.h"

// What the user lets the model see.
struct ScreenVisibility {
    ScreenCaptureApplicationVisibilityMode mode = {};
    std::set<QString> selected;

    static ScreenVisibility of(const ScreenCaptureApplicationVisibilitySettings& settings);
    bool hidesAnything() const;
    bool operator==(const ScreenVisibility&) const = default;
};

struct VisibleWindow {
    xcb_window_t window = 0;
    // Windows of hidden applications within it, such as an icon in a panel.
    std::vector<xcb_window_t> hiddenParts;
    // The application's window, where this is a frame. A compositor may draw the title itself, and
    // then the rest of the frame keeps old pixels of the screen for ever.
    xcb_window_t content = 0;

    bool operator==(const VisibleWindow&) const = default;
};

// Tells which windows may be shown, never those of this program. Serves for one look at the screen:
// it remembers its answers.
class VisibleWindows {
public:
    VisibleWindows(xcb_connection_t* connection, const InstalledApplications& installed,
        const ScreenVisibility& visibility);

    bool isVisible(xcb_window_t window);
    // Those on the screen now, from bottom to top.
    std::vector<VisibleWindow> onScreen();

private:
    // All that a process has, top-level or managed.
    struct ProcessWindows {
        std::vector<xcb_window_t> all;
        std::map<QByteArray, xcb_window_t> named; // one for each WM_CLASS
        std::vector<xcb_window_t> served; // those of other processes that it shows dialogs for
        bool areManaged = false; // some of them
    };

    bool decide(xcb_window_t window);
    xcb_window_t clientOf(xcb_window_t window) const;
    qint64 processOf(xcb_window_t window) const;
    const ProcessWindows& windowsOf(qint64 process);
    std::set<QString> identifiersOf(xcb_window_t window);
    std::set<QString> identifiersAmong(std::ranges::range auto&& windows);
    bool isOfInputMethod(xcb_window_t window);

    xcb_connection_t* m_connection;
    const InstalledApplications& m_installed;
    const ScreenVisibility m_visibility;
    std::map<xcb_window_t, qint64> m_processes; // by client
    std::map<qint64, ProcessWindows> m_windows; // by process; read when first needed
    std::map<xcb_window_t, bool> m_decisions;
    std::map<xcb_window_t, QString> m_identifiers;
    std::map<QString, bool> m_areInstalled; // by identifier
};
