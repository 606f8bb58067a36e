#pragma once

#include "app/GeminiLiveSessionSounds.h"
#include "base/Task.h"
#include "live/inputs/audio/AudioPlaybackEngine.h"
#include "live/inputs/audio/MicrophoneStreamer.h"
#include "live/inputs/screen/SharedScreen.h"
#include "live/values/SessionStatus.h"

#include <QSize>

// What a live session hears, sees and speaks with. All calls and events are on the main thread, and
// no event comes after stop().

class LiveMicrophone {
public:
    using Listener = GeminiLiveMicrophoneStreamer::Listener;
    struct Setup {
        int sampleRate = 16000;
        GeminiLiveListeningMode listeningMode = GeminiLiveListeningMode::HandsFree;
    };
    virtual ~LiveMicrophone() = default;

    // Returns once it hears; starts muted. Throws the text for the user. A stop() in the meantime
    // leaves nothing open.
    virtual Task<> start(Setup setup, Listener& listener, std::stop_token stop) = 0;
    virtual void stop() = 0;
    virtual void setMicrophoneMuted(bool isMuted) = 0;
    virtual void setAudioOutputSuppressionActive(bool isActive) = 0;
};

class LivePlayback {
public:
    using Listener = GeminiLiveAudioPlaybackEngine::Listener;
    virtual ~LivePlayback() = default;

    virtual void setListener(Listener* listener) = 0;
    virtual void enqueueAudio(const QByteArray& pcm16) = 0;
    virtual void stopPlayback() = 0;
    virtual void shutDown() = 0;
};

class LiveScreen {
public:
    class Listener {
    public:
        virtual ~Listener() = default;
        virtual void onJPEGFrame(const QByteArray& jpeg) = 0;
        virtual void onStoppedWithError(const QString& message) = 0;
    };
    virtual ~LiveScreen() = default;

    // Returns once the capture runs.
    virtual Task<> start(Listener& listener, std::stop_token stop) = 0;
    virtual void stop() = 0;
    // A screen that stands still gives no frames by itself.
    virtual void requestFrame() = 0;
    virtual std::optional<SharedScreen> selectedScreen() const = 0;
    virtual std::optional<QSize> selectedCapturePixelSize() const = 0;
};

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
