#pragma once

#include "QuillfernLiveClient.h"

#include <QProcessEnvironment>

// The event that configures an OpenAI connection.
Json buildRealtimeSessionUpdate(const QuillfernLiveClientSetup& setup,
    const QProcessEnvironment& environment = QProcessEnvironment::systemEnvironment());
