#pragma once

#include "bar/windows/AdaptiveBarWindows.h"
#include "support/AdaptiveBarStage.h"

// The bar with its real windows. The session's time stands still.
struct AdaptiveBarWindowStage : AdaptiveBarStage {
    SystemClock realClock;
    const QuillfernAppearanceSettings appearance{settings};
    const QuillfernPalette palette{settings};
    Published<bool> isScreenLocked;
    WebPanelEngine engine{PAGES, [](const QUrl&) { }};
    AdaptiveBarWindows windows{{.manager = bar,
        .engine = engine,
        .appearance = appearance,
        .palette = palette,
        .isScreenLocked = isScreenLocked,
        .clock = realClock}};
};
