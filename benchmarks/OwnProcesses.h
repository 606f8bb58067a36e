#pragma once

#include <QDir>
#include <QFile>

#include <ctime>
#include <functional>
#include <numeric>
#include <unistd.h>
#include <vector>

// This process and those that Chromium has started for it.
inline std::vector<QString> ownProcesses()
{
    std::vector<QString> processes = {QString::number(getpid())};
    for (std::size_t index = 0; index < processes.size(); ++index) {
        const QDir tasks("/proc/" + processes[index] + "/task");
        for (const QString& task : tasks.entryList(QDir::Dirs | QDir::NoDotAndDotDot)) {
            QFile children(tasks.filePath(task + "/children"));
            if (!children.open(QIODevice::ReadOnly)) continue;
            for (const QByteArray& child : children.readAll().simplified().split(' '))
                if (!child.isEmpty()) processes.push_back(child);
        }
    }
    std::erase_if(processes, [](const QString& process) {
        const QString program = QFileInfo("/proc/" + process + "/exe").symLinkTarget();
        return program.endsWith("/Xvfb") || program.endsWith("/openbox");
    });
    return processes;
}

inline double sumOverProcesses(const std::function<double(const QString& process)>& value)
{
    const auto processes = ownProcesses();
    return std::accumulate(processes.begin(), processes.end(), 0.0,
        [&](double sum, const QString& process) { return sum + value(process); });
}

inline double megabytes()
{
    return sumOverProcesses([](const QString& process) {
        QFile file("/proc/" + process + "/smaps_rollup");
        if (!file.open(QIODevice::ReadOnly)) return 0.0;
        const QByteArray rollup = file.readAll();
        const QByteArray shared = rollup.mid(rollup.indexOf("Pss:") + 4);
        return shared.left(shared.indexOf("kB")).trimmed().toDouble() / 1024;
    });
}

// To the nanosecond, for an idle panel needs less than a tick of the usual counter, and with the
// threads that have ended.
inline double processorSecondsOfAll()
{
    return sumOverProcesses([](const QString& process) {
        clockid_t clock;
        timespec time{};
        if (clock_getcpuclockid(process.toInt(), &clock) == 0) clock_gettime(clock, &time);
        return double(time.tv_sec) + double(time.tv_nsec) / 1e9;
    });
}
