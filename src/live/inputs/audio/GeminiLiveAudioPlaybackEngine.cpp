#include "GeminiLiveAudioPlaybackEngine.h"

#include "base/Task.h"

#include <QtEndian>

GeminiLiveAudioPlaybackEngine::GeminiLiveAudioPlaybackEngine(LiveAudioEngine& engine)
    : m_engine(engine)
{
}

GeminiLiveAudioPlaybackEngine::~GeminiLiveAudioPlaybackEngine()
{
    ++m_generation;
    const LiveAudioEngine::Hurry hurry(m_engine);
    // Afterwards the engine holds no completion of ours.
    m_playbackQueue.runBlocking([this] { m_engine.flushPlayback(); });
}

void GeminiLiveAudioPlaybackEngine::enqueueAudio(const QByteArray& pcm16)
{
    m_playbackQueue.add([this, pcm16, generation = m_generation.load()] {
        if (generation == m_generation) scheduleAudioChunk(pcm16, generation);
    });
}

void GeminiLiveAudioPlaybackEngine::stopPlayback()
{
    ++m_generation;
    m_playbackQueue.add([this] {
        dropScheduledBuffers();
        m_engine.flushPlayback();
    });
}

void GeminiLiveAudioPlaybackEngine::shutDown()
{
    ++m_generation;
    const LiveAudioEngine::Hurry hurry(m_engine);
    m_playbackQueue.runBlocking([this] {
        dropScheduledBuffers();
        m_engine.teardown(VoiceProcessing::Disable);
    });
}

void GeminiLiveAudioPlaybackEngine::scheduleAudioChunk(const QByteArray& pcm16, int generation)
{
    AudioBuffer buffer{{24000, 1}, std::vector<float>(pcm16.size() / sizeof(qint16))};
    if (buffer.samples.empty()) return;
    for (size_t frame = 0; frame < buffer.samples.size(); ++frame)
        buffer.samples[frame] =
            qFromLittleEndian<qint16>(pcm16.constData() + frame * sizeof(qint16)) / 32767.0f;

    ++m_scheduledBufferCount;
    setPlaybackActive(true);
    try {
        m_engine.schedulePlaybackBuffer(std::move(buffer), [this, generation] {
            m_playbackQueue.add([this, generation] {
                if (generation == m_generation) bufferEnded();
            });
        });
    } catch (const LiveAudioHurried&) { // something is being closed: no fault of this chunk
        bufferEnded();
    } catch (const std::exception& error) {
        bufferEnded();
        later(&m_mainThread, [this, message = QString::fromUtf8(error.what())] {
            if (m_listener) m_listener->onPlaybackError(message);
        });
    }
}

void GeminiLiveAudioPlaybackEngine::bufferEnded()
{
    if (--m_scheduledBufferCount == 0) setPlaybackActive(false);
}

void GeminiLiveAudioPlaybackEngine::dropScheduledBuffers()
{
    m_scheduledBufferCount = 0;
    setPlaybackActive(false);
}

void GeminiLiveAudioPlaybackEngine::setPlaybackActive(bool isActive)
{
    if (std::exchange(m_isPlaybackActive, isActive) == isActive) return;
    later(&m_mainThread, [this, isActive] {
        if (m_listener) m_listener->onPlaybackActivityChanged(isActive);
    });
}
