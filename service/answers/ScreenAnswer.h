#pragma once

#include "ScreenText.h"

// What can be said from a screen's text alone.
struct ScreenAnswer {
    QString text; // to be spoken
    QString detail;
    bool isSure = false;
};
ScreenAnswer answerFrom(const std::vector<ScreenLine>& lines, const QString& question);
