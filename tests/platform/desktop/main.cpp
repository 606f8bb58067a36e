#include "support/PrivateDisplay.h"
#include "support/RunTests.h"

#include <QApplication>

int main(int argc, char** argv)
{
    testing::InitGoogleTest(&argc, argv);
    const PrivateDisplay display(PrivateDisplay::WindowManager::Openbox);
    qputenv("QT_QPA_PLATFORM", "xcb");
    QApplication application(argc, argv);
    return runTests();
}
