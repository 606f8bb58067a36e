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
    Tools
        tools; // what it does while one works; who waits takes no hint when to speak of the answer

    static const GeminiLiveModel& named(const QString& modelName);
};

// Whether a connection with this setup can search the web.
bool offersGoogleSearch(const QuillfernLiveClientSetup& setup);
