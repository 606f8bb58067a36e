#include "AdaptiveBarMenuWebContentController.h"

#include "bar/control/AdaptiveBarPageState.h"
#include "webpanel/PageRequests.h"

AdaptiveBarMenuWebContentController::AdaptiveBarMenuWebContentController(
    AdaptiveBarManager& manager, const QuillfernAppearanceSettings& appearance, Clock& clock)
    : m_page(
          "adaptiveBarMenu/state", [&manager] { return adaptiveBarMenuPageState(manager.state()); },
          appearance, clock)
{
    m_page.follow(manager.state);
    // Before it shows, its picture is that of another time, maybe of another session.
    m_page.onSending = [this](const Json&) {
        if (!m_page.isVisible()) m_page.hideUntilDrawn();
    };
    m_page.on("resize", [](const Json&) { });
    m_page.on("selectSurface", [this, &manager](const Json& payload) {
        const auto tab = namedValueIn<AdaptiveBarSurfaceTab>(payload, "surface");
        if (!tab) return;
        manager.selectSurfaceFromPage(*tab);
        m_page.sendNow();
    });
    m_page.on("setListeningActive", [this, &manager](const Json& payload) {
        manager.companion().setListeningActive(
            flagIn(payload, "isActive").value_or(false), "adaptive_bar");
        m_page.sendNow();
    });
    m_page.on("toggleLiveSession", [this, &manager](const Json&) {
        manager.toggleLiveSession();
        m_page.sendNow();
    });
}
