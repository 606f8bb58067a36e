#pragma once

#include "base/JsonText.h"

#include <QFile>

// Keeps what is sent to a provider for tests/providers, which compares it with the provider's own
// types: a message a line, in the file that the environment names.
inline void keepSentMessage(const QString& path, const Json& message)
{
    const QString name = qEnvironmentVariable("PROVIDER_MESSAGES");
    const bool isForProvider = path.startsWith("/v1") || path.startsWith("/ws/");
    if (name.isEmpty() || !isForProvider) return;
    QFile file(name);
    if (!file.open(QFile::Append)) qFatal("Can't write %s", qPrintable(name));
    file.write(jsonText({{"path", toJson(path)}, {"message", message}}) + "\n");
}
