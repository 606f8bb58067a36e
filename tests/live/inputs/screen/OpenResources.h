#pragma once

#include <QDir>

// How many threads and files, sockets among them, this process has.
inline std::pair<qsizetype, qsizetype> openResources()
{
    const auto entries = [](const char* folder) {
        return QDir(folder)
            .entryList(QDir::AllEntries | QDir::System | QDir::NoDotAndDotDot)
            .size();
    };
    return {entries("/proc/self/task"), entries("/proc/self/fd")};
}
