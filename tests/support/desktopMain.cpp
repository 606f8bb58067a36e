#include "support/DesktopSettings.h"
#include "support/PrivateDisplay.h"
#include "support/RunTests.h"
#include "support/SamplePanel.h"

#include <QApplication>

#include <gtest/gtest.h>

static PrivateDisplay::WindowManager wantedWindowManager()
{
    using enum PrivateDisplay::WindowManager;
    const std::map<QString, PrivateDisplay::WindowManager> others{{"xfwm4", Xfwm4},
        {"marco", Marco}, {"muffin", Muffin}, {"kwin_x11", KWin}, {"mutter", Mutter}, {"i3", I3}};
    const auto found = others.find(qEnvironmentVariable("TEST_WINDOW_MANAGER"));
    return found == others.end() ? Openbox : found->second;
}

int main(int argc, char** argv)
{
    testing::InitGoogleTest(&argc, argv);
    const PrivateDisplay display(wantedWindowManager());
    DesktopSettings settings;
    qputenv("QT_QPA_PLATFORM", "xcb");
    prepareWebPanels();
    QApplication application(argc, argv);
    return runTests();
}
