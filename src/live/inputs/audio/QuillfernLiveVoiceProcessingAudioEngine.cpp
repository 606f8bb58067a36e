#include "QuillfernLiveVoiceProcessingAudioEngine.h"

#include "base/Localized.h"

namespace {
constexpr auto recoveryInterval = std::chrono::seconds(1);
}

QuillfernLiveVoiceProcessingAudioEngineError
QuillfernLiveVoiceProcessingAudioEngineError::unavailableInputFormat()
{
    return QuillfernLiveVoiceProcessingAudioEngineError(
        localized("Microphone input is unavailable. Check the selected input device in System "
                  "Settings and try again.")
            .toStdString());
}

QuillfernLiveVoiceProcessingAudioEngine::~QuillfernLiveVoiceProcessingAudioEngine()
{
    const Hurry hurry(*this);
    teardown(VoiceProcessing::Disable);
}

void QuillfernLiveVoiceProcessingAudioEngine::installInputTap(int bufferSize, TapHandler handler)
{
    m_engineQueue.runBlocking([&] {
        m_capture.reset();
        m_tap = {bufferSize, std::move(handler)};
        startCapture();
    });
}

void QuillfernLiveVoiceProcessingAudioEngine::removeInputTap()
{
    m_engineQueue.runBlocking([this] {
        m_capture.reset();
        m_tap.reset();
    });
}

void QuillfernLiveVoiceProcessingAudioEngine::schedulePlaybackBuffer(
    AudioBuffer buffer, Completion completion)
{
    m_engineQueue.runBlocking([&] {
        configureVoiceProcessingGraph();
        startPlaybackIfNeeded();
        m_playback->enqueue(std::move(buffer.samples), std::move(completion));
    });
}

void QuillfernLiveVoiceProcessingAudioEngine::flushPlayback()
{
    m_engineQueue.runBlocking([this] {
        if (m_playback) m_playback->flush();
    });
}

void QuillfernLiveVoiceProcessingAudioEngine::teardown(VoiceProcessing processing)
{
    m_engineQueue.runBlocking([&] {
        m_tap.reset();
        close();
        if (processing == VoiceProcessing::Keep || !m_echoCanceller) return;
        m_room = m_echoCanceller->room();
        m_echoCanceller.reset();
    });
}

void QuillfernLiveVoiceProcessingAudioEngine::configureVoiceProcessingGraph()
{
    if (m_connection && !m_connection->isLost()) return;
    close();
    if (!m_echoCanceller) m_echoCanceller.emplace(m_room);
    m_connection = std::make_unique<PulseConnection>(
        m_hurries, [this] { m_engineQueue.add([this] { recover(); }); });
}

void QuillfernLiveVoiceProcessingAudioEngine::startPlaybackIfNeeded()
{
    if (!m_playback) m_playback.emplace(*m_connection, *m_echoCanceller);
}

void QuillfernLiveVoiceProcessingAudioEngine::startCapture()
{
    try {
        configureVoiceProcessingGraph();
        if (!m_connection->hasMicrophone()) {
            if (!m_playback) close();
            throw QuillfernLiveVoiceProcessingAudioEngineError::unavailableInputFormat();
        }
        startPlaybackIfNeeded();
        m_capture.emplace(
            *m_connection, *m_playback, *m_echoCanceller, m_tap->bufferSize, m_tap->handler);
    } catch (const std::exception&) {
        if (!std::exchange(m_isRecovering, true))
            m_engineQueue.add([this] { recover(); }, recoveryInterval);
        throw;
    }
}

void QuillfernLiveVoiceProcessingAudioEngine::close()
{
    m_capture.reset();
    m_playback.reset();
    m_connection.reset();
}

void QuillfernLiveVoiceProcessingAudioEngine::recover()
{
    m_isRecovering = false;
    if (m_connection && m_connection->isLost()) close();
    if (!m_tap || m_capture) return;
    try {
        startCapture();
    } catch (const std::exception&) {
        // It goes on looking.
    }
}
