#pragma once

#include "CompanionPermissions.h"
#include "CompanionStorage.h"
#include "bar/control/AdaptiveBarManager.h"
#include "bar/control/AdaptiveBarWindowManager.h"
#include "live/session/LiveSessionManager.h"
#include "platform/Permissions.h"

// What the program gives the companion.
struct CompanionSurroundings {
    BetaAccessManager& account;
    Backend backend;
    LiveSessionManager::MakeClient makeClient;
    QuillfernLiveProvider standardProvider = QuillfernLiveProvider::Gemini;
    LiveSessionInputs inputs;
    CompanionPermissions::TakePicture takePicture;
    const Permissions& permissions;
    std::function<AdaptiveBarScreens()> screens;
    std::function<std::unique_ptr<AdaptiveBarWindowManager>(AdaptiveBarManager&)> makeBarWindows;
    QuillfernAnalytics& analytics;
    const QuillfernClientContext& clientContext;
    Notifications& notifications;
    Settings& settings;
    Clock& clock;
    QString unsentFilePath = UnsentRecords::defaultFilePath();
};

// What all of the companion's duties use. A duty that uses another one gets it beside this.
struct CompanionServices : CompanionSurroundings {
    CompanionState& state;
    CompanionMemory& memory;
    CompanionStorage& storage;
    LiveSessionManager& session;
    GeminiLiveShortcutMonitor& shortcuts;
    EventTracker& events;
    AdaptiveBarManager& bar;
};
