#pragma once

#include "AdaptiveBarState.h"

#include <QSizeF>

// The state of the bar as its two pages get it. What every page gets, its version and look, is
// added where it is sent.

// The sizes that the window has worked out, in the pixels of the page.
struct AdaptiveBarPageLayout {
    QSizeF panelSize;
    double textPromptColumnWidth = 0;
    double transcriptReservedHeight = 0; // 0 while the transcript doesn't show
    double transcriptListHeight = 0;
};

Json adaptiveBarPageState(const AdaptiveBarState& state, const AdaptiveBarPageLayout& layout,
    bool canDiscardSessionWithoutSummary);

// The strip above the open bar.
Json adaptiveBarMenuPageState(const AdaptiveBarState& state);

// What covers the bar at the end of a session; null when nothing does. A change of it or of the
// mode makes the page look quite different.
Json adaptiveBarOverlayName(const AdaptiveBarState& state);
