#pragma once

#include "live/values/ScreenAnalysis.h"

#include <QStringList>

// What only the live model has seen of a session, asked for when the session ends.
struct GeminiLiveSessionContextSupplement {
    using Confidence = GeminiScreenAnalysisConfidence;

    QStringList visualContextNotes;
    QStringList implicitDecisions;
    QStringList unrecordedBlockers;
    Confidence confidence = Confidence::Low;

    // Never fails: what a model sends in another form is left out.
    static GeminiLiveSessionContextSupplement parseContextSupplementArguments(
        const Json& arguments);

    static void fields(auto& self, auto&& field)
    {
        field("visualContextNotes", self.visualContextNotes);
        field("implicitDecisions", self.implicitDecisions);
        field("unrecordedBlockers", self.unrecordedBlockers);
        field("confidence", self.confidence);
    }
    bool operator==(const GeminiLiveSessionContextSupplement&) const = default;
};
