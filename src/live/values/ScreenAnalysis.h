#pragma once

#include "base/JsonRecord.h"

#include <QProcessEnvironment>
#include <QUuid>

// How sure a reading of the screen is.
enum class GeminiScreenAnalysisConfidence { High, Medium, Low };

template <>
inline constexpr auto namesOf<GeminiScreenAnalysisConfidence> =
    std::to_array<Name<GeminiScreenAnalysisConfidence>>(
        {{GeminiScreenAnalysisConfidence::High, "high"},
            {GeminiScreenAnalysisConfidence::Medium, "medium"},
            {GeminiScreenAnalysisConfidence::Low, "low"}});

// A question about the screen as the services take it: trimmed, at most 4000 characters.
QString normalizedQuestion(const QString& question);

// What the live model wants to have read carefully from the shared screen.
struct GeminiLiveDeepScreenAnalysisRequest {
    QUuid id;
    QString questionText; // never empty
    std::optional<QString> focusText; // the area or detail to look at

    // None without a question.
    static std::optional<GeminiLiveDeepScreenAnalysisRequest> fromArguments(const Json& arguments);

    // The question with its focus, for the screen-analysis service.
    QString analysisPromptText() const;

    bool operator==(const GeminiLiveDeepScreenAnalysisRequest&) const = default;
};

// Whether such a reading favours a quick answer over an accurate one.
bool geminiLiveDeepScreenAnalysisUsesResponsiveProfile(
    const QProcessEnvironment& environment = QProcessEnvironment::systemEnvironment());
