#pragma once

#include "base/Task.h"

#include <QImage>

// The text that a picture of a screen shows, line by line from the top.
struct ScreenLine {
    QString text;
    int height; // of its letters, in pixels
};
// None when the reading has failed.
Task<std::optional<std::vector<ScreenLine>>> readScreen(QImage screen, std::stop_token stop);
