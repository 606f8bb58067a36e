#pragma once

#include "app/GeminiLiveSessionSounds.h"
#include "live/inputs/audio/LiveMicrophone.h"
#include "live/inputs/audio/LivePlayback.h"
#include "live/inputs/screen/LiveScreen.h"

// What a live session hears, sees and speaks with.
struct LiveSessionInputs {
    LiveMicrophone& microphone;
    LivePlayback& playback;
    LiveScreen& screen;
    const GeminiLiveSessionSounds& sounds;
    // What the user works in; none when no application is in front.
    std::function<std::optional<QString>(const std::optional<SharedScreen>&)>
        currentApplicationContextText;
    // Tells the model what the user hides from it.
    std::function<std::optional<QString>()> screenVisibilityNote;
    std::function<QStringList()> preferredLanguages;
};
