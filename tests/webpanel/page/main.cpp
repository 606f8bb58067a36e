#include "support/RunTests.h"
#include "support/SamplePanel.h"

#include <QApplication>

int main(int argc, char** argv)
{
    testing::InitGoogleTest(&argc, argv);
    qputenv("QT_QPA_PLATFORM", "offscreen");
    prepareWebPanels();
    QApplication application(argc, argv);
    return runTests();
}
