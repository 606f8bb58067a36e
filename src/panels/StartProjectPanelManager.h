#pragma once

#include "Panel.h"
#include "PanelServices.h"
#include "companion/ProjectPlanIntakeBridgeResult.h"
#include "webpanel/PageRequests.h"

// The panel in which the user talks about a new project and has it planned. Closing it ends what
// is under way: a plan that isn't finished then is not applied.
class StartProjectPanelManager {
public:
    explicit StartProjectPanelManager(const PanelServices& services);

    void show();

private:
    void close();
    void fitToContents();

    // Failures are answers as well.
    Task<> answer(WebPanelCompletion completion, Task<Json> request, std::stop_token stop);
    Task<Json> requestIntake(Json payload, std::stop_token stop);
    Task<Json> generatePlan(ProjectPlanGoal goal, std::stop_token stop);
    ProjectPlanIntakeBridgeResult apply(
        const ProjectPlanResult& result, const ProjectPlanGoal& goal, const WorkPlace& asked);

    const PanelServices m_services;
    WebPanelPage m_page;
    Panel m_panel;
    ContentHeight m_height{520};
    std::optional<QString> m_userID; // who talks
    Observation m_account;
    std::optional<TaskQueue> m_intake{std::in_place};
    TaskSlot m_planning;
};
