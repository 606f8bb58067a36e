#pragma once

#include "app/QuillfernAppearanceSettings.h"
#include "companion/CompanionManager.h"
#include "webpanel/WebPanelEngine.h"

// What the controllers of the panels are built with.
struct PanelServices {
    CompanionManager& companion;
    BetaAccessManager& account;
    WebPanelEngine& engine; // its openLink() opens the browser
    QuillfernAppearanceSettings& appearance;
    QuillfernAnalytics& analytics;
    Notifications& notifications;
    Settings& settings;
    Clock& clock;
};
