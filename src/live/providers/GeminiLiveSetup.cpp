#include "GeminiLiveSetup.h"

#include "GeminiLiveModel.h"
#include "GeminiLiveSystemInstruction.h"
#include "app/UserDefaultsKeyCatalog.h"
#include "base/Environment.h"
#include "live/inputs/screen/GeminiLiveScreenQualityConfiguration.h"
#include "live/values/LiveToolDeclarations.h"

namespace {

const QStringList voiceNames{"Charon", "Gacrux"};

QString thinkingLevel(const QProcessEnvironment& environment)
{
    const QString level =
        environmentText(environment, "GEMINI_LIVE_THINKING_LEVEL").value_or(QString()).toLower();
    return QStringList{"minimal", "low", "medium", "high"}.contains(level) ? level : "medium";
}

int thinkingBudget(const QProcessEnvironment& environment)
{
    bool isNumber = false;
    const qlonglong budget = environmentText(environment, "GEMINI_LIVE_THINKING_BUDGET")
                                 .value_or(QString())
                                 .toLongLong(&isNumber);
    return isNumber ? int(std::clamp<qlonglong>(budget, 0, 8192)) : 1024;
}

Json generationConfig(
    const QString& modelName, const Settings& settings, const QProcessEnvironment& environment)
{
    const QString voice = environmentText(environment, "GEMINI_LIVE_VOICE_NAME")
                              .value_or(preferredVoiceName(settings));
    Json config{{"responseModalities", Json::array({"AUDIO"})},
        {"mediaResolution",
            toJson(GeminiLiveScreenQualityConfiguration::fromEnvironment(environment)
                    .mediaResolution)},
        {"speechConfig",
            {{"voiceConfig", {{"prebuiltVoiceConfig", {{"voiceName", toJson(voice)}}}}}}}};
    switch (GeminiLiveModel::named(modelName).thinking) {
    case GeminiLiveModel::Thinking::Budget:
        config["thinkingConfig"] = {{"thinkingBudget", thinkingBudget(environment)}};
        break;
    case GeminiLiveModel::Thinking::Level:
        config["thinkingConfig"] = {{"thinkingLevel", toJson(thinkingLevel(environment))}};
        break;
    case GeminiLiveModel::Thinking::Unset:
        break;
    }
    return config;
}

const char* toolBehavior(GeminiLiveModel::Tools tools)
{
    switch (tools) {
    case GeminiLiveModel::Tools::TalksOn:
        return "NON_BLOCKING";
    case GeminiLiveModel::Tools::Waits:
        return nullptr; // it refuses to be told
    case GeminiLiveModel::Tools::WaitsWhenTold:
        return "BLOCKING";
    }
    Q_UNREACHABLE();
}

Json realtimeInputConfig(GeminiLiveActivityDetectionMode mode)
{
    Json detection{{"disabled", true}};
    if (mode == GeminiLiveActivityDetectionMode::ServerAutomatic)
        detection = {{"disabled", false}, {"startOfSpeechSensitivity", "START_SENSITIVITY_LOW"},
            {"endOfSpeechSensitivity", "END_SENSITIVITY_LOW"}, {"prefixPaddingMs", 500},
            {"silenceDurationMs", 300}};
    return {{"activityHandling", "START_OF_ACTIVITY_INTERRUPTS"},
        {"automaticActivityDetection", detection}};
}

}

QString preferredVoiceName(const Settings& settings)
{
    const QString stored = settings.text(UserDefaultsKeyCatalog::geminiLiveVoiceName).trimmed();
    return voiceNames.contains(stored) ? stored : voiceNames.front();
}

void setPreferredVoiceName(const QString& name, Settings& settings)
{
    const QString trimmed = name.trimmed();
    if (voiceNames.contains(trimmed))
        settings.set(UserDefaultsKeyCatalog::geminiLiveVoiceName, trimmed);
}

Json geminiLiveSetup(const QuillfernLiveClientSetup& setup, const QString& resumptionHandle,
    const Settings& settings, const QProcessEnvironment& environment)
{
    const Json instruction{{"text", toJson(systemInstructionText(setup))}};
    const char* const behavior = toolBehavior(GeminiLiveModel::named(setup.modelName).tools);
    Json tools = Json::array({{{"functionDeclarations", functionDeclarations(behavior)}}});
    if (offersGoogleSearch(setup)) tools.push_back({{"googleSearch", Json::object()}});
    Json resumption = Json::object();
    if (!resumptionHandle.isEmpty()) resumption["handle"] = toJson(resumptionHandle);
    return {{"setup",
        {{"model", toJson("models/" + setup.modelName)},
            {"generationConfig", generationConfig(setup.modelName, settings, environment)},
            {"systemInstruction", {{"parts", Json::array({instruction})}}},
            {"inputAudioTranscription", Json::object()},
            {"outputAudioTranscription", Json::object()},
            {"contextWindowCompression", {{"slidingWindow", Json::object()}}},
            {"sessionResumption", resumption},
            {"realtimeInputConfig", realtimeInputConfig(setup.activityDetectionMode)},
            {"tools", tools}}}};
}
