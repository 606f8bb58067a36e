#include "ScreenAnalysis.h"

#include "LenientValues.h"
#include "base/Environment.h"
#include "base/Text.h"

namespace {
constexpr qsizetype maximumQuestionLength = 4000;
}

QString normalizedQuestion(const QString& question)
{
    return firstCharacters(question.trimmed(), maximumQuestionLength);
}

std::optional<GeminiLiveDeepScreenAnalysisRequest>
GeminiLiveDeepScreenAnalysisRequest::fromArguments(const Json& arguments)
{
    const auto question =
        singleLineText(arguments, {"question", "questionText"}, maximumQuestionLength);
    if (!question) return std::nullopt;
    auto focus = singleLineText(arguments, "focus", 120);
    if (focus) focus = focus->trimmed(); // the cut can leave a space
    return GeminiLiveDeepScreenAnalysisRequest{
        QUuid::createUuid(), normalizedQuestion(*question), focus};
}

QString GeminiLiveDeepScreenAnalysisRequest::analysisPromptText() const
{
    if (!focusText) return questionText;
    return normalizedQuestion(questionText + "\n\nFocus hint: " + *focusText);
}

bool geminiLiveDeepScreenAnalysisUsesResponsiveProfile(const QProcessEnvironment& environment)
{
    const auto profile = environmentText(environment, "GEMINI_LIVE_DEEP_SCREEN_ANALYSIS_PROFILE");
    return !profile || profile->toLower() != "accurate";
}
