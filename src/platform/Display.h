#pragma once

#include <QString>

#include <optional>

struct DisplayProblem {
    enum class Kind { NoDisplay, WaylandSession, NoComposite };
    Kind kind;
    QString text; // one sentence or two
};

// Why the display doesn't serve this program. None when it does.
std::optional<DisplayProblem> displayProblem();
