#pragma once

#include "app/Notifications.h"
#include "bar/control/AdaptiveBarManager.h"
#include "bar/control/CompanionState.h"
#include "live/inputs/keys/GeminiLiveShortcutMonitor.h"

// Whether the user is listened to: by the talk key and by buttons, and how the bar shows it. Also
// passes on the keys for the next step and the next card.
class LiveListening {
public:
    struct Services {
        LiveSessionManager& session;
        GeminiLiveShortcutMonitor& shortcuts;
        AdaptiveBarManager& bar;
        QuillfernAnalytics& analytics;
        Notifications& notifications;
    };
    explicit LiveListening(const Services& services) : m_services(services) { }
    ~LiveListening() { stop(); }

    void start();
    void stop();

    // `source` names who asked, for analytics.
    void setListeningActive(bool isActive, const QString& source);

private:
    void handlePushToTalkTransition(ShortcutTransition transition);
    void handleNavigationShortcut(void (LiveRequests::*request)());
    void updateAdaptiveBarListeningState();

    const Services m_services;
    std::vector<Observation> m_observations;
};
