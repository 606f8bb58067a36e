#pragma once

#include "base/JsonRecord.h"

#include <exception>

// Who asked a question about the screen.
enum class DeepThinkingTrigger { Manual, ModelDelegated };
template <>
inline constexpr auto namesOf<DeepThinkingTrigger> =
    std::to_array<Name<DeepThinkingTrigger>>({{DeepThinkingTrigger::Manual, "manual"},
        {DeepThinkingTrigger::ModelDelegated, "model_delegated"}});

// The model as the history names it.
QString deepThinkingModelLabel(const QString& model, DeepThinkingTrigger trigger);

// What the user is told of a question without an answer.
QString deepThinkingFailureMessage(const std::exception& error);

// For analytics
QString deepThinkingErrorCategory(const std::exception& error);
std::optional<qint64> deepThinkingStatusCode(const std::exception& error);
