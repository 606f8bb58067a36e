#include "platform/ShortSound.h"

#include <QFile>
#include <QtEndian>

#include <pulse/pulseaudio.h>

#include <thread>

namespace {

constexpr pa_usec_t answerTimeout = 2 * PA_USEC_PER_SEC; // a later sound would only puzzle

struct Sound {
    pa_sample_spec format{PA_SAMPLE_S16LE, 0, 0};
    QByteArray samples;
};

// A wave file is a head and then parts, each behind its name and length.
Sound read(const QString& path, double volume)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly) || !file.read(12).endsWith("WAVE")) return {};
    Sound sound;
    for (QByteArray head = file.read(8); head.size() == 8; head = file.read(8)) {
        const QByteArray part = file.read(qFromLittleEndian<quint32>(head.constData() + 4));
        if (head.startsWith("fmt ") && part.size() >= 8) {
            sound.format.channels = quint8(part[2]);
            sound.format.rate = qFromLittleEndian<quint32>(part.constData() + 4);
        } else if (head.startsWith("data")) {
            sound.samples = part;
        }
    }
    auto* const samples = reinterpret_cast<qint16_le*>(sound.samples.data());
    for (qsizetype i = 0; i < sound.samples.size() / 2; ++i)
        samples[i] = qint16(samples[i] * volume);
    return sound;
}

// The sound server may accept a connection and never answer, so each sound has a thread of its own.
class Player {
public:
    explicit Player(std::stop_token stop)
        : m_stop(stop)
        , m_wake(stop, [this] { pa_mainloop_wakeup(m_loop); })
    {
    }
    ~Player()
    {
        if (m_stream) {
            pa_stream_disconnect(m_stream);
            pa_stream_unref(m_stream);
        }
        pa_context_disconnect(m_context);
        pa_context_unref(m_context);
    }

    void play(const Sound& sound)
    {
        const pa_usec_t limit = pa_rtclock_now() + answerTimeout;
        const auto isConnecting = [this] {
            const auto state = pa_context_get_state(m_context);
            return PA_CONTEXT_IS_GOOD(state) && state != PA_CONTEXT_READY;
        };
        if (pa_context_connect(m_context, nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr) < 0
            || !runWhile(isConnecting, limit)
            || pa_context_get_state(m_context) != PA_CONTEXT_READY)
            return;

        m_stream = pa_stream_new(m_context, "Sound", &sound.format, nullptr);
        const auto isOpening = [this] {
            return pa_stream_get_state(m_stream) == PA_STREAM_CREATING;
        };
        if (!m_stream
            || pa_stream_connect_playback(
                   m_stream, nullptr, nullptr, PA_STREAM_NOFLAGS, nullptr, nullptr)
                < 0
            || !runWhile(isOpening, limit) || pa_stream_get_state(m_stream) != PA_STREAM_READY)
            return;

        pa_stream_write(m_stream, sound.samples.constData(), size_t(sound.samples.size()), nullptr,
            0, PA_SEEK_RELATIVE);
        pa_operation* const end = pa_stream_drain(m_stream, nullptr, nullptr);
        if (!end) return;
        const pa_usec_t length = pa_bytes_to_usec(quint64(sound.samples.size()), &sound.format);
        runWhile([end] { return pa_operation_get_state(end) == PA_OPERATION_RUNNING; },
            pa_rtclock_now() + length + answerTimeout);
        pa_operation_unref(end);
    }

private:
    // False when it was stopped or took too long.
    bool runWhile(const std::function<bool()>& isWaiting, pa_usec_t limit)
    {
        while (isWaiting()) {
            const pa_usec_t now = pa_rtclock_now();
            if (m_stop.stop_requested() || now >= limit
                || pa_mainloop_prepare(m_loop, int(limit - now)) < 0 || pa_mainloop_poll(m_loop) < 0
                || pa_mainloop_dispatch(m_loop) < 0)
                return false;
        }
        return true;
    }

    const std::unique_ptr<pa_mainloop, decltype([](pa_mainloop* loop) { pa_mainloop_free(loop); })>
        m_owner{pa_mainloop_new()};
    pa_mainloop* const m_loop = m_owner.get();
    pa_context* const m_context = pa_context_new(pa_mainloop_get_api(m_loop), "Quillfern");
    pa_stream* m_stream = nullptr;
    const std::stop_token m_stop;
    const std::stop_callback<std::function<void()>> m_wake;
};

class FileSound : public ShortSound {
public:
    FileSound(const QString& path, double volume) : m_sound(read(path, volume)) { }

    void play() override
    {
        if (!pa_sample_spec_valid(&m_sound.format)) return;
        m_playing = std::jthread([this](std::stop_token stop) { Player(stop).play(m_sound); });
    }

private:
    const Sound m_sound;
    std::jthread m_playing;
};

}

std::unique_ptr<ShortSound> ShortSound::fromFile(const QString& path, double volume)
{
    return std::make_unique<FileSound>(path, volume);
}
