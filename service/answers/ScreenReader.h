#pragma once

#include "service/Api.h"

// Answers questions about the screen from the text that it shows.
class ScreenReader {
public:
    ScreenReader(Api& api, HttpService& http);
};
