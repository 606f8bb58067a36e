#pragma once

#include <QRect>
#include <QString>

#include <vector>

struct xcb_connection_t;

// A display, in pixels of the root window.
struct SharedScreen {
    quint32 number = 0;
    QString name; // as QScreen names it
    QRect frame;
    QRect visibleFrame; // without the desktop's panels

    bool operator==(const SharedScreen&) const = default;
};

// The main display comes first.
std::vector<SharedScreen> connectedScreens(xcb_connection_t* connection);
