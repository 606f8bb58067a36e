#pragma once

#include "service/Api.h"

// Answers questions about the screen. It can't read the picture: it goes by the question and by
// what the person is working on.
class ScreenReader {
public:
    ScreenReader(Api& api, HttpService& http);
};
