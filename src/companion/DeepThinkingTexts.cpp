#include "DeepThinkingTexts.h"

#include "backend/GeminiScreenAnalysis.h"
#include "base/Failure.h"
#include "base/Localized.h"
#include "base/Text.h"

using ClientError = GeminiScreenAnalysisClientError;

static std::optional<QString> serverErrorMessage(const QString& code)
{
    static const QString noImage =
        localizable("Quillfern could not capture a current screen image. Try again.");
    static const QString unreadable =
        localizable("Quillfern could not read the Deep Thinking answer. Try again.");
    static const std::map<QString, QString> messages{
        {"prompt_required", localizable("Enter a question about the current screen.")},
        {"unsupported_image_type", noImage},
        {"image_data_required", noImage},
        {"image_data_too_large", noImage},
        {"invalid_image_data", noImage},
        {"gemini_upstream", localizable("Deep Thinking is temporarily unavailable. Try again.")},
        {"invalid_gemini_response", unreadable},
        {"invalid_structured_output", unreadable},
        {"empty_gemini_response", localizable("Deep Thinking returned no answer. Try again.")},
    };
    const auto found = messages.find(code);
    return found == messages.end() ? std::nullopt : std::optional(localized(found->second));
}

QString deepThinkingModelLabel(const QString& model, DeepThinkingTrigger trigger)
{
    if (trigger == DeepThinkingTrigger::Manual) return model;
    return firstCharacters(model + " [model-delegated]", 120);
}

QString deepThinkingFailureMessage(const std::exception& error)
{
    const QString generic = localized("Quillfern could not finish Deep Thinking. Try again.");
    if (const auto* const refusal = dynamic_cast<const ClientError*>(&error)) {
        if (!refusal->statusCode) return failureText(error);
        if (const auto words = refusal->providersWords()) return *words;
        return serverErrorMessage(refusal->serverErrorCode.value_or(QString())).value_or(generic);
    }
    const auto* const failure = dynamic_cast<const HttpFailure*>(&error);
    if (!failure || failure->kind == HttpFailure::Other) return generic;
    return localized(
        "Quillfern could not finish Deep Thinking. Check your connection and try again.");
}

QString deepThinkingErrorCategory(const std::exception& error)
{
    const auto* const refusal = dynamic_cast<const ClientError*>(&error);
    if (!refusal) return "unknown";
    if (refusal->serverErrorCode && !refusal->serverErrorCode->trimmed().isEmpty())
        return *refusal->serverErrorCode;
    return refusal->statusCode ? "http_error" : "client_error";
}

std::optional<qint64> deepThinkingStatusCode(const std::exception& error)
{
    const auto* const refusal = dynamic_cast<const ClientError*>(&error);
    return refusal ? refusal->statusCode : std::nullopt;
}
