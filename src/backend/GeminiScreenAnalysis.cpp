#include "GeminiScreenAnalysis.h"

#include "base/Localized.h"
#include "base/Text.h"

namespace {
constexpr qsizetype maximumImageLength = 0x800000; // as Base64
}

GeminiScreenAnalysisRequest GeminiScreenAnalysisRequest::from(
    const ScreenQuestion& question, const QuillfernClientContext& context)
{
    const QString prompt = normalizedQuestion(question.text);
    if (prompt.isEmpty())
        throw GeminiScreenAnalysisClientError(
            localized("Enter a question about the current screen."));
    const QByteArray image = question.imageData.toBase64();
    if (image.size() > maximumImageLength)
        throw GeminiScreenAnalysisClientError(
            localized("The current screen frame is too large to analyze."));

    const char* const thinkingLevel = question.usesResponsiveProfile ? "medium" : "high";
    Json metadata = context.baseEventProperties();
    metadata["latency_profile"] = question.usesResponsiveProfile ? "responsive" : "accurate";
    metadata["thinking_level"] = thinkingLevel;
    metadata["trigger"] = question.isModelDelegated ? "model_delegated" : "manual";
    return {.prompt = prompt,
        .responseLanguage = requestedLanguage(question.responseLanguage),
        .thinkingLevel = thinkingLevel,
        .image = {.data = QString::fromLatin1(image)},
        .metadata = metadata};
}

GeminiScreenAnalysisResult JsonValue<GeminiScreenAnalysisResult>::read(const Json& json)
{
    Json known = json;
    if (const auto word = known.find("confidence"); word != known.end() && word->is_string()) {
        const QString name = fromJson<QString>(*word).toLower();
        *word = toJson(valueNamed<GeminiScreenAnalysisConfidence>(name).value_or(
            GeminiScreenAnalysisConfidence::Low));
    }
    auto result = readRecord<GeminiScreenAnalysisResult>(known);
    result.answerText =
        normalizedSingleLineText(result.answerText, 420)
            .value_or(localized("I could not extract a clear answer from the screenshot."));
    result.detailText = firstCharacters(result.detailText.trimmed(), 12000);
    if (result.detailText.isEmpty()) result.detailText = result.answerText;
    return result;
}
