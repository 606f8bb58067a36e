#include "launch/UserSigns.h"

#include "support/DesktopInput.h"

#include <QWindow>

namespace {

// Who has asked something keeps the keyboard, and types on when they come back.
TEST(UserSigns, AreKeysAndClicksInAWindowThatHasTheKeyboard)
{
    int signs = 0;
    const UserSigns watch([&signs] { ++signs; });
    QWindow window;
    window.setGeometry(100, 100, 300, 200);
    window.show();
    const auto isNextSign = [&] { return waitUntil([&] { return std::exchange(signs, 0) > 0; }); };
    EXPECT_TRUE(isNextSign());
    ASSERT_TRUE(waitUntil([&] { return window.isActive(); }));
    movePointer(window.geometry().center());
    signs = 0;
    for (const QStringList& action : {QStringList{"key", "a"}, {"click", "1"}}) {
        input(action);
        EXPECT_TRUE(isNextSign()) << action[0].toStdString();
    }
}

}
