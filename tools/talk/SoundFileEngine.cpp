#include "SoundFileEngine.h"

#include <QFile>
#include <QtEndian>

#include <stdexcept>

SoundFileEngine::SoundFileEngine(const QString& path, LiveAudioEngine& speaker) : m_speaker(speaker)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) throw std::runtime_error("The sound file can't be read.");
    const QByteArray wav = file.readAll();
    const qsizetype format = wav.indexOf("fmt ");
    const qsizetype data = wav.indexOf("data");
    const auto number = [&wav](qsizetype at) {
        return qFromLittleEndian<quint16>(wav.constData() + at);
    };
    if (!wav.startsWith("RIFF") || format < 0 || data < format || number(format + 8) != 1
        || number(format + 22) != 16)
        throw std::runtime_error("The sound file is no WAV file of 16-bit PCM.");
    m_sound.format = {.sampleRate = int(qFromLittleEndian<quint32>(wav.constData() + format + 12)),
        .channelCount = number(format + 10)};
    for (qsizetype at = data + 8; at + 1 < wav.size(); at += 2)
        m_sound.samples.push_back(float(qint16(number(at))) / 32768);
}

void SoundFileEngine::installInputTap(int bufferSize, TapHandler handler)
{
    m_reader = std::jthread([this, bufferSize, handler = std::move(handler)](
                                std::stop_token stop) { speak(bufferSize, handler, stop); });
}

void SoundFileEngine::speak(
    int bufferSize, const TapHandler& handler, const std::stop_token& stop) const
{
    const std::size_t length = std::size_t(bufferSize) * std::size_t(m_sound.format.channelCount);
    auto next = std::chrono::steady_clock::now();
    for (std::size_t at = 0; !stop.stop_requested(); at += length) {
        AudioBuffer buffer{.format = m_sound.format, .samples = std::vector<float>(length)};
        for (std::size_t sample = at; sample < std::min(at + length, m_sound.samples.size());
            ++sample)
            buffer.samples[sample - at] = m_sound.samples[sample];
        const double seconds = buffer.duration();
        handler(std::move(buffer));
        next += std::chrono::duration_cast<std::chrono::steady_clock::duration>(
            std::chrono::duration<double>(seconds));
        std::this_thread::sleep_until(next);
    }
}

void SoundFileEngine::schedulePlaybackBuffer(AudioBuffer buffer, Completion completion)
{
    try {
        m_speaker.schedulePlaybackBuffer(std::move(buffer), completion);
    } catch (const std::exception&) {
        completion();
    }
}

void SoundFileEngine::teardown(VoiceProcessing processing)
{
    m_reader = {};
    m_speaker.teardown(processing);
}
