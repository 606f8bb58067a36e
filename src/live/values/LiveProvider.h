#pragma once

#include "base/JsonRecord.h"

#include <QProcessEnvironment>

// The realtime service that a live session talks to.
enum class QuillfernLiveProvider { Gemini, OpenAIRealtime };

template <>
inline constexpr auto namesOf<QuillfernLiveProvider> =
    std::to_array<Name<QuillfernLiveProvider>>({{QuillfernLiveProvider::Gemini, "gemini"},
        {QuillfernLiveProvider::OpenAIRealtime, "openai_realtime"}});

// What the program has to know of a provider outside its client.
struct LiveProviderTraits {
    const char* titleText;
    const char* modelTitleText;
    const char* modelName; // unless the environment names another
    const char* nextModelName; // once the provider has switched that one off
    const char* keyVariable; // for the user's own key
    const char* modelVariable;
    const char* thinkingLevelVariable; // null where the level can't be chosen
    int microphoneSampleRate; // of the audio that its client takes, in Hz
    bool sendsEachPicture; // that its client gets; else it sends one when that helps
    bool transcribesWholeWords; // else its transcripts come in pieces that bring their own spaces
    bool resumesSessions;
    bool resumesHandsFree; // also when the provider finds out by itself when the user speaks
};
const LiveProviderTraits& traitsOf(QuillfernLiveProvider provider);

std::optional<QString> ownKey(
    QuillfernLiveProvider provider, const QProcessEnvironment& environment);
// Whom a session talks to unless another was chosen: the provider that the user has a key for, and
// Gemini where there are both or none.
QuillfernLiveProvider standardProvider(
    const QProcessEnvironment& environment = QProcessEnvironment::systemEnvironment());

QString titleText(QuillfernLiveProvider provider);
QString modelTitleText(QuillfernLiveProvider provider);

// The model to connect with: the one the environment names, else the provider's default.
QString resolvedModelName(QuillfernLiveProvider provider,
    const QProcessEnvironment& environment = QProcessEnvironment::systemEnvironment());

// How much the model thinks before it answers, as the environment asks for it.
std::optional<QString> thinkingLevel(QuillfernLiveProvider provider);

// One measurement of a live connection.
struct QuillfernLiveLatencyMetric {
    QuillfernLiveProvider provider = QuillfernLiveProvider::Gemini;
    QString modelName;
    QString metricName;
    qint64 elapsedMilliseconds = 0;
    std::optional<QString> detail;

    bool operator==(const QuillfernLiveLatencyMetric&) const = default;
};
