#pragma once

#include <QString>

struct QuillfernLiveClientSetup;

// What a Gemini model can do.
struct GeminiLiveModel {
    enum class Thinking { Budget, Level, Unset };
    enum class Tools { TalksOn, Waits, WaitsWhenTold };

    const char* namePrefix;
    Thinking thinking; // how its setup says how much it thinks; Unset where it refuses to be told
    bool offersGoogleSearch; // whether it can search the web by itself
    Tools tools; // while they work; who waits takes no hint when to speak of their answers

    static const GeminiLiveModel& named(const QString& modelName);
};

// Whether a connection with this setup can search the web.
bool offersGoogleSearch(const QuillfernLiveClientSetup& setup);
