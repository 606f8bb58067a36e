#pragma once

#include "base/Task.h"
#include "live/values/SessionStatus.h"

// What a live session hears with. All calls and events are on the main thread.
class LiveMicrophone {
public:
    class Listener {
    public:
        virtual ~Listener() = default;
        // Push-to-talk: speech was heard, and the microphone was muted after it.
        virtual void onAudioActivityStart() = 0;
        virtual void onAudioData(const QByteArray& pcm16) = 0;
        virtual void onAudioActivityEnd() = 0;
        // Hands-free: no more audio for now.
        virtual void onAudioStreamEnd() = 0;
        // Sound was dropped because the model speaks. Power goes from 0 to 1.
        virtual void onAudioSuppressed(double power, double seconds) = 0;
        virtual void onAudioPowerLevel(double power) = 0;
    };
    struct Setup {
        int sampleRate = 16000; // or 24000
        GeminiLiveListeningMode listeningMode = GeminiLiveListeningMode::HandsFree;
    };
    virtual ~LiveMicrophone() = default;

    // Returns once it hears; starts muted. Throws the text for the user, and then still hears a
    // microphone that is plugged in before stop().
    virtual Task<> start(Setup setup, Listener& listener, std::stop_token stop) = 0;
    // Also one that is just being started. No event comes afterwards.
    virtual void stop() = 0;
    virtual void setMicrophoneMuted(bool isMuted) = 0;
    virtual void setAudioOutputSuppressionActive(bool isActive) = 0;
};
