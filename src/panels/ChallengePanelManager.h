#pragma once

#include "Panel.h"
#include "PanelServices.h"
#include "webpanel/PageRequests.h"

// The panel of all the user's challenges.
class ChallengePanelManager {
public:
    explicit ChallengePanelManager(const PanelServices& services);

    void show();

private:
    void onChallenge(const QString& type,
        std::function<void(ChallengeMilestoneManager&, const QString& id)> act);

    const PanelServices m_services;
    WebPanelPage m_page;
    Panel m_panel;
    Observation m_account;
};
