#include "platform/EndSignals.h"

#include <QCoreApplication>
#include <QEvent>

#include <gtest/gtest.h>

TEST(EndSignals, TellOfTheEndOfTheDesktopSession)
{
    int ends = 0;
    const EndSignals endSignals([&] { ++ends; });
    QEvent sentBySessionManager(QEvent::Quit);
    QCoreApplication::sendEvent(qApp, &sentBySessionManager);
    EXPECT_EQ(ends, 1);
}
