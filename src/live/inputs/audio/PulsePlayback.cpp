#include "PulsePlayback.h"

#include <mutex>

namespace {
constexpr auto targetLatency = std::chrono::milliseconds(40);
}

PulsePlayback::PulsePlayback(PulseConnection& connection, EchoCanceller& echoCanceller)
    : m_connection(connection)
    , m_echoCanceller(echoCanceller)
{
    const std::lock_guard guard(m_connection);
    m_stream = m_connection.openStream("Voice", sampleRate, [](pa_stream* stream) {
        pa_buffer_attr buffer;
        buffer.maxlength = buffer.minreq = buffer.fragsize = uint32_t(-1);
        buffer.tlength = sampleRate * targetLatency / std::chrono::seconds(1) * sizeof(float);
        buffer.prebuf = sizeof(float); // with none at all, the sound after a pause would be lost
        const auto flags =
            pa_stream_flags_t(PA_STREAM_ADJUST_LATENCY | PA_STREAM_AUTO_TIMING_UPDATE);
        return pa_stream_connect_playback(stream, nullptr, &buffer, flags, nullptr, nullptr);
    });
    qInfo("ℹ️ The speaker is %s", pa_stream_get_device_name(m_stream.get()));
    pa_stream_set_write_callback(
        m_stream.get(),
        [](pa_stream*, size_t, void* self) { static_cast<PulsePlayback*>(self)->write(); }, this);
    pa_stream_set_moved_callback(
        m_stream.get(),
        [](pa_stream*, void* self) {
            auto& playback = *static_cast<PulsePlayback*>(self);
            if (playback.m_speaker) playback.recordSpeaker();
        },
        this);
    m_endTimer = pa_context_rttime_new(
        m_connection.context(), PA_USEC_INVALID,
        [](pa_mainloop_api*, pa_time_event*, const timeval*, void* self) {
            static_cast<PulsePlayback*>(self)->completeHeard();
        },
        this);
}

PulsePlayback::~PulsePlayback()
{
    const std::lock_guard guard(m_connection);
    m_connection.api()->time_free(m_endTimer);
    m_speaker.reset();
    m_stream.reset();
    completeAll();
}

void PulsePlayback::enqueue(std::vector<float> samples, LiveAudioEngine::Completion completion)
{
    const std::lock_guard guard(m_connection);
    m_waiting.push_back({std::move(samples), 0, std::move(completion)});
    write(); // the server doesn't ask again once it has run dry
}

void PulsePlayback::flush()
{
    const std::lock_guard guard(m_connection);
    completeAll();
    m_writtenUntil = 0;
    m_echoCanceller.dropPlayed();
    if (const auto operation = pa_stream_flush(m_stream.get(), nullptr, nullptr))
        pa_operation_unref(operation);
}

void PulsePlayback::recordSpeaker()
{
    const uint32_t speaker = pa_stream_get_device_index(m_stream.get());
    if (speaker == PA_INVALID_INDEX) return; // the server has gone
    const std::string source = pa_stream_get_device_name(m_stream.get()) + std::string(".monitor");
    const auto connect = [&](pa_stream* stream) {
        const pa_buffer_attr buffer = shortFragments(sampleRate);
        // Moved elsewhere, it could record a microphone.
        const auto flags = pa_stream_flags_t(
            PA_STREAM_ADJUST_LATENCY | PA_STREAM_DONT_MOVE | PA_STREAM_START_UNMUTED);
        return pa_stream_connect_record(stream, source.c_str(), &buffer, flags);
    };
    m_speaker = m_connection.tryStream("Speaker", sampleRate, connect, "quillfern-speaker");
    // The output may have changed meanwhile.
    if (pa_stream_get_device_index(m_stream.get()) != speaker) return recordSpeaker();
    if (!m_speaker) return;
    pa_stream_set_read_callback(
        m_speaker.get(),
        [](pa_stream* stream, size_t, void* self) {
            static_cast<PulsePlayback*>(self)->m_echoCanceller.addRecorded(recordedSamples(stream));
        },
        this);
}

void PulsePlayback::write()
{
    const size_t writable = pa_stream_writable_size(m_stream.get());
    if (writable == size_t(-1)) return;
    for (size_t room = writable / sizeof(float); room > 0 && !m_waiting.empty();) {
        Waiting& next = m_waiting.front();
        auto part = std::span<const float>(next.samples).subspan(next.writtenCount);
        part = part.first(std::min(room, part.size()));
        if (pa_stream_write(
                m_stream.get(), part.data(), part.size_bytes(), nullptr, 0, PA_SEEK_RELATIVE)
            < 0)
            return;
        m_echoCanceller.addPlayed(part);
        m_writtenUntil =
            std::max(m_writtenUntil, pa_rtclock_now()) + part.size() * PA_USEC_PER_SEC / sampleRate;
        room -= part.size();
        next.writtenCount += part.size();
        if (next.writtenCount == next.samples.size()) {
            m_sounding.push_back({m_writtenUntil + latency().count(), std::move(next.completion)});
            m_waiting.pop_front();
        }
    }
    completeHeard();
}

void PulsePlayback::completeHeard()
{
    for (; !m_sounding.empty() && m_sounding.front().end <= pa_rtclock_now();
        m_sounding.pop_front())
        m_sounding.front().completion();
    if (!m_sounding.empty())
        pa_context_rttime_restart(m_connection.context(), m_endTimer, m_sounding.front().end);
}

void PulsePlayback::completeAll()
{
    for (const auto& buffer : m_sounding) buffer.completion();
    for (const auto& buffer : m_waiting) buffer.completion();
    m_sounding.clear();
    m_waiting.clear();
}
