#pragma once

#include <QDir>
#include <QFile>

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

inline double sumOverProcesses(const std::function<double(const QString& folder)>& value)
{
    const auto processes = ownProcesses();
    return std::accumulate(processes.begin(), processes.end(), 0.0,
        [&](double sum, const QString& process) { return sum + value("/proc/" + process); });
}

inline double megabytes()
{
    return sumOverProcesses([](const QString& folder) {
        QFile file(folder + "/smaps_rollup");
        if (!file.open(QIODevice::ReadOnly)) return 0.0;
        const QByteArray rollup = file.readAll();
        const QByteArray shared = rollup.mid(rollup.indexOf("Pss:") + 4);
        return shared.left(shared.indexOf("kB")).trimmed().toDouble() / 1024;
    });
}

// To the nanosecond: an idle panel needs less than a tick of the usual counter.
inline double processorSecondsOfAll()
{
    return sumOverProcesses([](const QString& folder) {
        double nanoseconds = 0;
        const QDir tasks(folder + "/task");
        for (const QString& task : tasks.entryList(QDir::Dirs | QDir::NoDotAndDotDot)) {
            QFile file(tasks.filePath(task + "/schedstat"));
            if (file.open(QIODevice::ReadOnly))
                nanoseconds += file.readAll().split(' ')[0].toDouble();
        }
        return nanoseconds / 1e9;
    });
}
