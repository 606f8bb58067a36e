#include "support/PrivateDisplay.h"
#include "support/RunTests.h"

#include <QGuiApplication>

int main(int argc, char** argv)
{
    testing::InitGoogleTest(&argc, argv);
    const PrivateDisplay display(PrivateDisplay::WindowManager::Openbox);
    QGuiApplication application(argc, argv);
    return runTests();
}
