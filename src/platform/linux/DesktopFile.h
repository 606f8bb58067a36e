#pragma once

#include <QString>

#include <map>

// The keys and values of a .desktop file's main group; empty when it can't be read.
using DesktopFile = std::map<QString, QString>;
DesktopFile readDesktopFile(const QString& path);

// A path as an argument of "Exec=".
QString execArgument(const QString& path);
