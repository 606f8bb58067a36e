#include "LiveProvider.h"

#include "base/Environment.h"
#include "base/Localized.h"

const LiveProviderTraits& traitsOf(QuillfernLiveProvider provider)
{
    static constexpr LiveProviderTraits gemini{.titleText = localizable("Gemini Live"),
        .modelTitleText = localizable("Gemini Live 3.8"),
        .modelName = "gemini-3.8-live",
        .nextModelName = "gemini-4-live",
        .keyVariable = "GEMINI_API_KEY",
        .modelVariable = "GEMINI_LIVE_MODEL",
        .thinkingLevelVariable = "GEMINI_LIVE_THINKING_LEVEL",
        .microphoneSampleRate = 16000,
        .sendsEachPicture = true,
        .transcribesWholeWords = true,
        .resumesSessions = true,
        .resumesHandsFree = false};
    static constexpr LiveProviderTraits openAIRealtime{.titleText = localizable("GPT Realtime"),
        .modelTitleText = localizable("GPT Realtime 2"),
        .modelName = "gpt-realtime-2",
        .nextModelName = "gpt-realtime-2.1",
        .keyVariable = "OPENAI_API_KEY",
        .modelVariable = "OPENAI_REALTIME_MODEL",
        .thinkingLevelVariable = nullptr,
        .microphoneSampleRate = 24000,
        .sendsEachPicture = false,
        .transcribesWholeWords = false,
        .resumesSessions = false,
        .resumesHandsFree = true};
    switch (provider) {
    case QuillfernLiveProvider::Gemini:
        return gemini;
    case QuillfernLiveProvider::OpenAIRealtime:
        return openAIRealtime;
    }
    Q_UNREACHABLE();
}

std::optional<QString> ownKey(
    QuillfernLiveProvider provider, const QProcessEnvironment& environment)
{
    return environmentText(environment, traitsOf(provider).keyVariable);
}

QuillfernLiveProvider standardProvider(const QProcessEnvironment& environment)
{
    using enum QuillfernLiveProvider;
    return ownKey(OpenAIRealtime, environment) && !ownKey(Gemini, environment) ? OpenAIRealtime
                                                                               : Gemini;
}

QString titleText(QuillfernLiveProvider provider)
{
    return localized(traitsOf(provider).titleText);
}

QString modelTitleText(QuillfernLiveProvider provider)
{
    return localized(traitsOf(provider).modelTitleText);
}

QString resolvedModelName(QuillfernLiveProvider provider, const QProcessEnvironment& environment)
{
    const LiveProviderTraits& traits = traitsOf(provider);
    const QString name =
        environmentText(environment, traits.modelVariable).value_or(traits.modelName);
    const QString prefix = "models/";
    return name.startsWith(prefix) ? name.mid(prefix.size()) : name;
}

std::optional<QString> thinkingLevel(QuillfernLiveProvider provider)
{
    const char* const variable = traitsOf(provider).thinkingLevelVariable;
    if (!variable) return std::nullopt;
    return environmentText(variable).value_or("medium");
}
