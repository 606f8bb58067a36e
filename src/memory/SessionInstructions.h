#pragma once

#include "memory/GeminiLiveWorkflowMemoryEntry.h"

// How the live model should go about a session: the user's own words, or those of a guided project.
struct SessionInstructions {
    static constexpr qsizetype maximumLength = 12000; // in characters

    // The guided project that they came with.
    struct Guide {
        QString name;
        std::optional<QString> summary;
        QString slug;
        std::optional<QString> launchID; // of the link that opened it
        bool isFinished = false; // nothing is left of its plan
        bool operator==(const Guide&) const = default;
    };

    QString text; // without it there are no instructions
    std::optional<GeminiLiveSessionWorkflowID> workflowID;
    std::optional<Guide> guide;

    bool operator==(const SessionInstructions&) const = default;
};
