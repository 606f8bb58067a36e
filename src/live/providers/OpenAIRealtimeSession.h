#pragma once

#include "QuillfernLiveClient.h"

#include <QProcessEnvironment>

// What goes when the conversation is longer than the model can read, or than so many tokens: half
// of it at once, for after each cut all that is left costs its full price again.
Json realtimeTruncation(std::optional<qint64> longestTalk = std::nullopt);

// The event that configures an OpenAI connection.
Json buildRealtimeSessionUpdate(const QuillfernLiveClientSetup& setup,
    const QProcessEnvironment& environment = QProcessEnvironment::systemEnvironment());
