#pragma once

// What the programs that measure by themselves have in common.

#include <QEventLoop>
#include <QTimer>

#include <algorithm>
#include <chrono>
#include <stdexcept>
#include <sys/resource.h>
#include <vector>

// What such a program does. It fails, and says why, where an exception leaves this.
void measure(int argc, char** argv);

// For each wait: a figure that follows one in vain would be wrong.
inline void mustCome(bool hasCome, const char* what)
{
    if (!hasCome) throw std::runtime_error(std::string("Waited in vain for ") + what);
}

inline double medianOf(std::vector<double> values)
{
    std::ranges::sort(values);
    return values[values.size() / 2];
}

inline double inMilliseconds(std::chrono::steady_clock::duration time)
{
    return std::chrono::duration<double, std::milli>(time).count();
}

// Of RUSAGE_SELF or RUSAGE_THREAD.
inline double processorSeconds(int who)
{
    rusage usage;
    getrusage(who, &usage);
    const auto seconds = [](const timeval& time) {
        return double(time.tv_sec) + double(time.tv_usec) / 1e6;
    };
    return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}

// Lets the main loop run meanwhile.
inline void waitFor(std::chrono::milliseconds time)
{
    QEventLoop loop;
    QTimer::singleShot(time, &loop, &QEventLoop::quit);
    loop.exec();
}
