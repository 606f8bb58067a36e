#pragma once

#include <QString>

// What a Gemini model can do.
struct GeminiLiveModel {
    enum class Thinking { Budget, Level, Unset };

    const char* namePrefix;
    Thinking thinking; // how its setup says how much it thinks; Unset where it refuses to be told
    bool offersGoogleSearch; // whether it can search the web by itself
    bool waitsForTools; // it then takes no hint when to speak of their answers

    static const GeminiLiveModel& named(const QString& modelName);
};
