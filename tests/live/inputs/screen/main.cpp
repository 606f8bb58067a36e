#include "TestApplication.h"

#include "support/RunTests.h"

#include <QCoreApplication>

int main(int argc, char** argv)
{
    if (argc > 1 && QByteArray(argv[1]) == "--application") return runTestApplication();
    testing::InitGoogleTest(&argc, argv);
    QCoreApplication application(argc, argv);
    return runTests();
}
