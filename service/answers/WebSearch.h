#pragma once

#include "service/Api.h"

// Searches the web for the realtime model, as far as the service knows it.
class WebSearch {
public:
    explicit WebSearch(Api& api);
};
