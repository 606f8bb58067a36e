#pragma once

#include "Panel.h"
#include "PanelServices.h"
#include "ProjectChoice.h"
#include "SavedSessionsText.h"
#include "webpanel/PageRequests.h"

// The panel with the user's projects, questions about the screen and saved live sessions.
class HistoryPanelManager {
public:
    explicit HistoryPanelManager(const PanelServices& services);

    void show(HistoryPanelTab tab);

private:
    void answerPage();
    void answerProjectActions();
    void answerHistoryActions();
    Json state() const;
    bool canClear() const;
    bool isMissing(StorageKind kind) const;
    void refreshSavedSessions();
    void forgetUser();
    // For actions that name a record, and for those that only developers have.
    void onRecord(const QString& type, std::function<void(QUuid id)> handler);
    void onClearing(const QString& type, std::function<void()> handler);

    const PanelServices m_services;
    HistoryPanelTab m_selectedTab = HistoryPanelTab::Projects;
    bool m_hasOtherWork = false; // since somebody read in the panel
    int m_visit = 0; // another one after other work
    WebPanelPage m_page;
    Panel m_panel;
    ProjectChoice m_choice;
    std::shared_ptr<const SavedSessionsText> m_savedSessions;
    std::vector<Observation> m_observations;
    TaskSlot m_writing;
    SerialQueue m_worker;
};
