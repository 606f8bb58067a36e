#pragma once

#include <QString>

#include <cstdio>

inline void print(const QString& line)
{
    std::printf("%s\n", qPrintable(line));
    std::fflush(stdout);
}
