#pragma once

#include "service/Api.h"

#include "base/Clock.h"

// Sums up a live session from its plan and its transcript.
class SessionSummaries {
public:
    SessionSummaries(Api& api, Clock& clock);
};
