#pragma once

#include "base/Task.h"

#include <QProcessEnvironment>

// What a program writes when it is given the input; none, and a line in the log, when it can't run
// or fails.
Task<std::optional<QByteArray>> runProgram(QString name, QStringList arguments, QByteArray input,
    std::stop_token stop,
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment());
