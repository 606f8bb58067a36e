#pragma once

#include <QDir>

// The memory was once kept in files; now the backend has it. Failures leave a file where it is.
inline void removeOlderMemoryFiles(const QDir& dataFolder)
{
    for (const char* name :
        {"session-history.json", "session-summary-history.json", "workflow-memory.json"})
        QFile::remove(dataFolder.filePath(name));
}
