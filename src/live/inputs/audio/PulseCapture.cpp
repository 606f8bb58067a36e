#include "PulseCapture.h"

#include <mutex>
#include <numeric>

namespace {
constexpr size_t cleanedAtOnce = PulseCapture::sampleRate / 100;
// An echo can only be looked for in what is known already of the speaker's sound.
constexpr size_t keptWhilePlaying = 4 * cleanedAtOnce;
// Of samples, between two questions whether it is muted
constexpr size_t usualInterval = PulseCapture::sampleRate;
constexpr size_t mutedInterval = PulseCapture::sampleRate / 20; // or the first word is lost
constexpr size_t silenceOnceMuted = PulseCapture::sampleRate; // tells that the speech has ended
}

PulseCapture::PulseCapture(PulseConnection& connection, PulsePlayback& playback,
    EchoCanceller& echoCanceller, int bufferSize, LiveAudioEngine::TapHandler handler)
    : m_connection(connection)
    , m_playback(playback)
    , m_echoCanceller(echoCanceller)
    , m_bufferSize(bufferSize)
    , m_handler(std::move(handler))
{
    const std::lock_guard guard(m_connection);
    m_stream = m_connection.openStream("Microphone", sampleRate, [](pa_stream* stream) {
        const pa_buffer_attr buffer = shortFragments(sampleRate);
        const auto flags =
            pa_stream_flags_t(PA_STREAM_ADJUST_LATENCY | PA_STREAM_AUTO_TIMING_UPDATE);
        return pa_stream_connect_record(stream, nullptr, &buffer, flags);
    });
    qInfo("ℹ️ The microphone is %s", pa_stream_get_device_name(m_stream.get()));
    m_echoCanceller.dropPlayed();
    m_playback.recordSpeaker();
    pa_stream_set_read_callback(
        m_stream.get(),
        [](pa_stream*, size_t, void* self) { static_cast<PulseCapture*>(self)->read(); }, this);
}

PulseCapture::~PulseCapture()
{
    const std::lock_guard guard(m_connection);
    m_playback.stopRecording();
    m_stream.reset();
    forgetQuestion();
}

void PulseCapture::read()
{
    // When the last microphone is unplugged, the server moves us to the sound of our own voice.
    const bool isOwnVoice = isOwnVoiceSource(pa_stream_get_device_name(m_stream.get()));
    std::vector<float> samples = recordedSamples(m_stream.get());
    if (isOwnVoice) std::ranges::fill(samples, 0.0f);
    m_samples.insert(m_samples.end(), samples.begin(), samples.end());
    m_unaskedCount += samples.size();
    if (m_unaskedCount >= (m_isMuted ? mutedInterval : usualInterval)) askWhetherMuted();
    handOver(!isOwnVoice);
}

void PulseCapture::askWhetherMuted()
{
    if (m_question && pa_operation_get_state(m_question) == PA_OPERATION_RUNNING) return;
    m_unaskedCount = 0;
    forgetQuestion();
    const auto onAnswer = [](pa_context*, const pa_source_info* source, int, void* self) {
        if (source) static_cast<PulseCapture*>(self)->m_isMuted = source->mute;
    };
    m_question = pa_context_get_source_info_by_index(
        m_connection.context(), pa_stream_get_device_index(m_stream.get()), onAnswer, this);
}

void PulseCapture::forgetQuestion()
{
    if (!m_question) return;
    pa_operation_cancel(m_question);
    pa_operation_unref(std::exchange(m_question, nullptr));
}

void PulseCapture::handOver(bool isMicrophone)
{
    const auto latency = m_playback.latency() + deviceLatency(m_stream.get());
    const auto isReady = [&] {
        const size_t kept = m_echoCanceller.isAnythingPlayed() ? keptWhilePlaying : 0;
        return m_samples.size() - m_cleanedCount >= cleanedAtOnce + kept;
    };
    for (; isReady(); m_cleanedCount += cleanedAtOnce) {
        const auto piece = std::span(m_samples).subspan(m_cleanedCount, cleanedAtOnce);
        m_speechOverVoice.push_back(m_echoCanceller.clean(piece, latency));
    }
    m_echoCanceller.keepPace();
    for (; m_cleanedCount >= m_bufferSize; m_cleanedCount -= m_bufferSize) {
        const auto end = m_samples.begin() + m_bufferSize;
        const float speech = takeSpeechOverVoice();
        AudioBuffer buffer{
            {sampleRate, 1}, {m_samples.begin(), end}, speech, m_echoCanceller.takeMissedSpeech()};
        m_mutedCount = m_isMuted ? m_mutedCount + m_bufferSize : 0;
        if (m_isMuted) buffer = {buffer.format, std::vector<float>(m_bufferSize)};
        if (isMicrophone && m_mutedCount <= silenceOnceMuted) m_handler(std::move(buffer));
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
