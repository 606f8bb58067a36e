#include "PulseCapture.h"

#include <mutex>
#include <numeric>

namespace {
constexpr auto fragment = std::chrono::milliseconds(20);
}

PulseCapture::PulseCapture(PulseConnection& connection, const PulsePlayback& playback,
    EchoCanceller& echoCanceller, int bufferSize, LiveAudioEngine::TapHandler handler)
    : m_connection(connection)
    , m_playback(playback)
    , m_echoCanceller(echoCanceller)
    , m_bufferSize(bufferSize)
    , m_handler(std::move(handler))
{
    const std::lock_guard guard(m_connection);
    m_stream = m_connection.openStream("Microphone", sampleRate, [](pa_stream* stream) {
        pa_buffer_attr buffer;
        buffer.maxlength = buffer.tlength = buffer.minreq = buffer.prebuf = uint32_t(-1);
        buffer.fragsize = sampleRate * fragment / std::chrono::seconds(1) * sizeof(float);
        const auto flags =
            pa_stream_flags_t(PA_STREAM_ADJUST_LATENCY | PA_STREAM_AUTO_TIMING_UPDATE);
        return pa_stream_connect_record(stream, nullptr, &buffer, flags);
    });
    m_echoCanceller.dropPlayed();
    pa_stream_set_read_callback(
        m_stream.get(),
        [](pa_stream*, size_t, void* self) { static_cast<PulseCapture*>(self)->read(); }, this);
}

PulseCapture::~PulseCapture()
{
    const std::lock_guard guard(m_connection);
    m_stream.reset();
}

void PulseCapture::read()
{
    // When the last microphone is unplugged, the server moves us to the sound of our own voice.
    const bool isOwnVoice = isOwnVoiceSource(pa_stream_get_device_name(m_stream.get()));
    const void* data = nullptr;
    size_t byteCount = 0;
    while (pa_stream_peek(m_stream.get(), &data, &byteCount) >= 0 && byteCount > 0) {
        const size_t count = byteCount / sizeof(float);
        const auto* samples = static_cast<const float*>(data);
        if (samples && !isOwnVoice) // no data is a hole in the recording: silence
            m_samples.insert(m_samples.end(), samples, samples + count);
        else
            m_samples.resize(m_samples.size() + count);
        pa_stream_drop(m_stream.get());
    }
    handOver(isOwnVoice);
}

void PulseCapture::handOver(bool isOwnVoice)
{
    constexpr size_t cleanedAtOnce = sampleRate / 100;
    const auto latency = m_playback.latency() + deviceLatency(m_stream.get());
    for (; m_samples.size() - m_cleanedCount >= cleanedAtOnce; m_cleanedCount += cleanedAtOnce) {
        const auto piece = std::span(m_samples).subspan(m_cleanedCount, cleanedAtOnce);
        m_speechOverVoice.push_back(m_echoCanceller.clean(piece, latency));
    }
    for (; m_cleanedCount >= m_bufferSize; m_cleanedCount -= m_bufferSize) {
        const auto end = m_samples.begin() + m_bufferSize;
        const float speech = takeSpeechOverVoice();
        AudioBuffer buffer{
            {sampleRate, 1}, {m_samples.begin(), end}, speech, m_echoCanceller.takeMissedSpeech()};
        if (!isOwnVoice) m_handler(std::move(buffer));
        m_samples.erase(m_samples.begin(), end);
    }
}

float PulseCapture::takeSpeechOverVoice()
{
    if (m_speechOverVoice.empty()) return m_lastSpeechOverVoice; // several buffers at once
    const float sum = std::accumulate(m_speechOverVoice.begin(), m_speechOverVoice.end(), 0.0f);
    m_lastSpeechOverVoice = sum / float(m_speechOverVoice.size());
    m_speechOverVoice.clear();
    return m_lastSpeechOverVoice;
}
