#include "LiveProvider.h"

#include "base/Environment.h"
#include "base/Localized.h"

QString titleText(QuillfernLiveProvider provider)
{
    return localized(provider == QuillfernLiveProvider::Gemini ? "Gemini Live" : "GPT Realtime");
}

QString modelTitleText(QuillfernLiveProvider provider)
{
    return localized(
        provider == QuillfernLiveProvider::Gemini ? "Gemini Live 3.1" : "GPT Realtime 2");
}

QString resolvedModelName(QuillfernLiveProvider provider, const QProcessEnvironment& environment)
{
    const bool isGemini = provider == QuillfernLiveProvider::Gemini;
    const auto chosen =
        environmentText(environment, isGemini ? "GEMINI_LIVE_MODEL" : "OPENAI_REALTIME_MODEL");
    const QString name =
        chosen.value_or(isGemini ? "gemini-3.1-flash-live-preview" : "gpt-realtime-2");
    const QString prefix = "models/";
    return name.startsWith(prefix) ? name.mid(prefix.size()) : name;
}
