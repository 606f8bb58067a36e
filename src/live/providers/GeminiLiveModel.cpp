#include "GeminiLiveModel.h"

bool offersGoogleSearch(const QString& modelName)
{
    return modelName.startsWith("gemini-3.1-flash-live")
        || modelName.startsWith("gemini-2.5-flash-live");
}

bool waitsForTools(const QString& modelName)
{
    return modelName.startsWith("gemini-3.1-flash-live");
}
