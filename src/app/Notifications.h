#pragma once

#include "HistoryPanelTab.h"

#include <QObject>

// What the panels, the bar and the launch code tell each other without knowing each other. One
// object serves the whole program. Observers run at once, on the main thread.
class Notifications : public QObject {
    Q_OBJECT

Q_SIGNALS:
    void quillfernDismissPanel();
    void quillfernPanelDidHide();
    void quillfernPanelLayoutDidChange();
    void quillfernShowHomePanel();
    void quillfernToggleHomePanel();
    void quillfernOpenHomePage();
    void quillfernShowSettingsPanel();
    void quillfernOpenSettingsPage();
    void quillfernShowChallengesPanel();
    void quillfernShowHistoryPanel(HistoryPanelTab tab);
    void quillfernShowStartProjectPanel();
    void quillfernScreenCaptureApplicationVisibilitySettingsDidChange();
};
