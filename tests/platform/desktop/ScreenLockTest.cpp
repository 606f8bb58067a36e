#include "platform/ScreenLock.h"
#include "support/DesktopInput.h"

TEST(ScreenLock, FollowsTheStatusOfXScreenSaver)
{
    const ScreenLock lock;
    for (const auto& [status, isLocked] : {std::pair("483,1700000000,0", true),
             {"0,1700000009,50", false}, {"484,1700000020,50", true}}) {
        QProcess::execute("xprop",
            {"-root", "-f", "_SCREENSAVER_STATUS", "32i", "-set", "_SCREENSAVER_STATUS", status});
        EXPECT_TRUE(waitUntil([&] { return lock.isLocked() == isLocked; })) << status;
    }
}
