#include "support/SamplePanel.h"

#include <QApplication>

#include <gtest/gtest.h>

int main(int argc, char** argv)
{
    testing::InitGoogleTest(&argc, argv);
    qputenv("QT_QPA_PLATFORM", "offscreen");
    prepareWebPanels();
    QApplication application(argc, argv);
    return RUN_ALL_TESTS();
}
