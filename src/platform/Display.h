#pragma once

#include <QString>

#include <optional>

struct DisplayProblem {
    QString text; // one sentence or two
    bool isWaylandSession = false;
};

// Why the display doesn't serve this program. None when it does.
std::optional<DisplayProblem> displayProblem();
