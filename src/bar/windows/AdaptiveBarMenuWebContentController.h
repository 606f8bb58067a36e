#pragma once

#include "bar/control/AdaptiveBarManager.h"
#include "webpanel/WebPanelPage.h"

// The page of the strip above the open bar: its tabs, and the session's state and controls.
class AdaptiveBarMenuWebContentController {
public:
    AdaptiveBarMenuWebContentController(
        AdaptiveBarManager& manager, const QuillfernAppearanceSettings& appearance, Clock& clock);

    WebPanelPage& page() { return m_page; }

private:
    WebPanelPage m_page;
};
