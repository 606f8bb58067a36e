#pragma once

#include <QByteArray>
#include <QString>

// What the model's voice is heard through. All calls and events are on the main thread.
class LivePlayback {
public:
    class Listener {
    public:
        virtual ~Listener() = default;
        // True for the first chunk after silence, false when the last was heard or dropped.
        virtual void onPlaybackActivityChanged(bool isActive) = 0;
        virtual void onPlaybackError(const QString& message) = 0;
    };
    virtual ~LivePlayback() = default;

    virtual void setListener(Listener* listener) = 0;
    // Mono 16-bit little-endian PCM of 24000 Hz, played in the order of arrival.
    virtual void enqueueAudio(const QByteArray& pcm16) = 0;
    // Silences what was enqueued so far and returns at once.
    virtual void stopPlayback() = 0;
    // The same at the end of a session: returns when all sound, the microphone's included, is
    // closed. A later chunk starts it again.
    virtual void shutDown() = 0;
};
