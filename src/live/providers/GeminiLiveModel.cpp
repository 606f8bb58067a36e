#include "GeminiLiveModel.h"

#include "QuillfernLiveClient.h"

#include <algorithm>
#include <iterator>

const GeminiLiveModel& GeminiLiveModel::named(const QString& modelName)
{
    static constexpr GeminiLiveModel older[] = {
        {"gemini-2.5-flash-live", Thinking::Budget, true, Tools::TalksOn},
        {"gemini-2", Thinking::Budget, false, Tools::TalksOn},
        {"gemini-3.1-flash-live", Thinking::Level, true, Tools::Waits},
    };
    static constexpr GeminiLiveModel newest{"", Thinking::Unset, true, Tools::WaitsWhenTold};
    const auto model = std::ranges::find_if(older,
        [&](const GeminiLiveModel& model) { return modelName.startsWith(model.namePrefix); });
    return model == std::end(older) ? newest : *model;
}

bool offersGoogleSearch(const QuillfernLiveClientSetup& setup)
{
    return setup.maySearchWeb && GeminiLiveModel::named(setup.modelName).offersGoogleSearch;
}
