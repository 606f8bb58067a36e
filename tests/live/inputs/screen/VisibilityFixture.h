#pragma once

#include "app/ScreenCaptureApplicationVisibilitySettings.h"
#include "support/PrivateDisplay.h"

#include <gtest/gtest.h>

// A display, and the user's choice of what the model may see of it.
class VisibilityFixture : public testing::Test {
protected:
    explicit VisibilityFixture(
        PrivateDisplay::WindowManager manager = PrivateDisplay::WindowManager::None)
        : display(manager)
    {
    }

    PrivateDisplay display;
    Settings settings;
    Notifications notifications;
    InstalledApplications installed{{}};
    Published<std::vector<ApplicationIdentity>> running;
    ScreenCaptureApplicationVisibilitySettings visibility{
        settings, notifications, installed, running};
};
