#include "GeminiLiveModel.h"

#include <algorithm>
#include <iterator>

const GeminiLiveModel& GeminiLiveModel::named(const QString& modelName)
{
    static constexpr GeminiLiveModel models[] = {
        {"gemini-3.8-live", Thinking::Unset, true, true},
        {"gemini-3.1-flash-live", Thinking::Level, true, true},
        {"gemini-2.5-flash-live", Thinking::Budget, true, false},
    };
    static constexpr GeminiLiveModel other{"", Thinking::Budget, false, false};
    const auto model = std::ranges::find_if(models,
        [&](const GeminiLiveModel& model) { return modelName.startsWith(model.namePrefix); });
    return model == std::end(models) ? other : *model;
}
