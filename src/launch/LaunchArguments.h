#pragma once

#include "platform/SingleInstance.h"

#include <QProcessEnvironment>

// The link among the program's arguments, which is how the desktop opens it.
LaunchRequest launchRequest(const QStringList& arguments);

// In a test run the program neither starts anything nor changes anything outside.
bool isRunningUnderTests(const QProcessEnvironment& environment, const QStringList& arguments);
