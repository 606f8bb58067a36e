#pragma once

#include "CompanionServices.h"

// Whether the user is listened to: by the talk key and by buttons, and how the bar shows it. Also
// passes on the keys for the next step and the next card.
class LiveListening {
public:
    explicit LiveListening(const CompanionServices& services) : m_services(services) { }
    ~LiveListening() { stop(); }

    void start();
    void stop();

    // `source` names who asked, for analytics.
    void setListeningActive(bool isActive, const QString& source);

private:
    void handlePushToTalkTransition(ShortcutTransition transition);
    void handleNavigationShortcut(void (LiveRequests::*request)());
    void updateAdaptiveBarListeningState();

    const CompanionServices& m_services;
    std::vector<Observation> m_observations;
};
