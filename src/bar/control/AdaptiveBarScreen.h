#pragma once

#include <QRectF>

#include <vector>

// A screen as the bar sees it, in the coordinates of the program's windows: y grows downwards.
struct AdaptiveBarScreen {
    quint32 number = 0; // the display number, which is stored
    QRectF visibleFrame; // without the desktop's panels, and notifications that the bar would cover

    bool operator==(const AdaptiveBarScreen&) const = default;
};

// The main screen comes first.
using AdaptiveBarScreens = std::vector<AdaptiveBarScreen>;
