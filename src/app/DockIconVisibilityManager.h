#pragma once

#include "UserDefaultsKeyCatalog.h"
#include "base/Published.h"
#include "base/Settings.h"

// Whether the user wants to see the program in the task bar. Hidden, it lives in the tray alone.
class DockIconVisibilityManager {
public:
    explicit DockIconVisibilityManager(Settings& settings)
        : isDockIconVisible(settings.flag(UserDefaultsKeyCatalog::isDockIconVisible, true))
        , m_settings(settings)
    {
    }

    PublishedBy<DockIconVisibilityManager, bool> isDockIconVisible;

    void setDockIconVisible(bool isVisible)
    {
        if (isVisible == isDockIconVisible()) return;
        m_settings.set(UserDefaultsKeyCatalog::isDockIconVisible, isVisible);
        isDockIconVisible.set(isVisible);
    }

private:
    Settings& m_settings;
};
