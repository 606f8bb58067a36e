#include "support/PrivateDisplay.h"

#include <QGuiApplication>

#include <gtest/gtest.h>

int main(int argc, char** argv)
{
    testing::InitGoogleTest(&argc, argv);
    const PrivateDisplay display(PrivateDisplay::WindowManager::Openbox);
    QGuiApplication application(argc, argv);
    return RUN_ALL_TESTS();
}
