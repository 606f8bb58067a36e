#pragma once

#include "LiveAudioEngine.h"
#include "SerialQueue.h"

#include <QObject>

#include <atomic>

// Plays the model's voice. Belongs to the main thread.
class GeminiLiveAudioPlaybackEngine {
public:
    // Called on the main thread.
    class Listener {
    public:
        virtual ~Listener() = default;
        // True for the first chunk after silence, false when the last was heard or dropped.
        virtual void onPlaybackActivityChanged(bool isActive) = 0;
        virtual void onPlaybackError(const QString& message) = 0;
    };

    explicit GeminiLiveAudioPlaybackEngine(LiveAudioEngine& engine);
    ~GeminiLiveAudioPlaybackEngine();

    void setListener(Listener* listener) { m_listener = listener; }

    // Mono 16-bit little-endian PCM of 24000 Hz, played in the order of arrival.
    void enqueueAudio(const QByteArray& pcm16);
    // Silences what was enqueued so far and returns at once.
    void stopPlayback();
    // The same at the end of a session: returns when the engine, the microphone's tap included, is
    // closed. A later chunk starts it again.
    void shutDown();

private:
    void scheduleAudioChunk(const QByteArray& pcm16, int generation);
    void bufferEnded();
    void dropScheduledBuffers();
    void setPlaybackActive(bool isActive);

    LiveAudioEngine& m_engine;
    QObject m_mainThread;
    Listener* m_listener = nullptr;
    // Raised by each stop. Chunks and buffers of an earlier one are dropped and no longer count.
    std::atomic<int> m_generation = 0;
    // Used on the queue only.
    int m_scheduledBufferCount = 0;
    bool m_isPlaybackActive = false;
    SerialQueue m_playbackQueue;
};
