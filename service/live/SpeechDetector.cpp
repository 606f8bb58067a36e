#include "SpeechDetector.h"

#include <QtEndian>

namespace {
constexpr int framesPerSecond = 100;
constexpr int framesToStart = 10;
constexpr int voicedFramesToStart = 6;
constexpr int framesOfGap = 2; // within a sound, as between two beats of a deep voice
constexpr int framesToEnd = 70; // longer than a breath between two words
constexpr float loudness = 0.018f; // root mean square, at a usual microphone
}

void SpeechDetector::hear(const QByteArray& sound)
{
    m_rest += sound;
    std::vector<float> frame(size_t(m_sampleRate / framesPerSecond));
    qsizetype place = 0;
    while (place + std::ssize(frame) * 2 <= m_rest.size()) {
        for (float& sample : frame) {
            sample = float(qFromLittleEndian<qint16>(m_rest.constData() + place)) / 32768;
            place += 2;
        }
        hearFrame(frame);
    }
    m_rest.remove(0, place);
}

void SpeechDetector::pause()
{
    m_loudFrames = m_voicedFrames = 0;
    m_rest.clear();
    if (std::exchange(m_isSpeaking, false)) onEnd();
}

void SpeechDetector::hearFrame(std::span<const float> samples)
{
    m_meter.hear(samples);
    if (m_meter.loudness() * m_meter.gain() > loudness) {
        ++m_loudFrames;
        m_voicedFrames += m_meter.voicedPieces() > 0;
        // What only the gain makes loud must be a voice, or typing would keep an utterance open.
        if (m_voicedFrames > 0 || m_meter.loudness() > loudness) m_quietFrames = 0;
        m_gapFrames = 0;
    } else if (++m_gapFrames > framesOfGap) {
        m_loudFrames = m_voicedFrames = 0;
    }
    if (!m_isSpeaking && m_loudFrames >= framesToStart && m_voicedFrames >= voicedFramesToStart) {
        m_isSpeaking = true;
        onStart();
    } else if (m_isSpeaking && m_quietFrames++ == framesToEnd) {
        m_isSpeaking = false;
        onEnd();
    }
}
