#pragma once

#include "LiveAudioEngine.h"
#include "LivePlayback.h"
#include "base/SerialQueue.h"

#include <QObject>

#include <atomic>

// Plays the model's voice.
class GeminiLiveAudioPlaybackEngine : public LivePlayback {
public:
    explicit GeminiLiveAudioPlaybackEngine(LiveAudioEngine& engine);
    ~GeminiLiveAudioPlaybackEngine() override;

    void setListener(Listener* listener) override { m_listener = listener; }
    void enqueueAudio(const QByteArray& pcm16) override;
    void stopPlayback() override;
    void shutDown() override;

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
