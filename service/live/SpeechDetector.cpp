#include "SpeechDetector.h"

#include <QtEndian>

#include <cmath>

namespace {
constexpr int framesPerSecond = 50;
constexpr int framesToStart = 5;
constexpr int framesToEnd = 35; // longer than a breath between two words
constexpr double loudness = 600; // root mean square; the loudest would be 32767
}

void SpeechDetector::hear(const QByteArray& sound)
{
    m_rest += sound;
    const qsizetype frameSize = m_sampleRate / framesPerSecond * 2;
    qsizetype start = 0;
    for (; start + frameSize <= m_rest.size(); start += frameSize) {
        double sum = 0;
        for (qsizetype place = start; place < start + frameSize; place += 2) {
            const double sample = qFromLittleEndian<qint16>(m_rest.constData() + place);
            sum += sample * sample;
        }
        hearFrame(std::sqrt(sum / (double(frameSize) / 2)) > loudness);
    }
    m_rest.remove(0, start);
}

void SpeechDetector::pause()
{
    m_loudFrames = 0;
    m_rest.clear();
    if (std::exchange(m_isSpeaking, false)) onEnd();
}

void SpeechDetector::hearFrame(bool isLoud)
{
    m_loudFrames = isLoud ? m_loudFrames + 1 : 0;
    m_quietFrames = isLoud ? 0 : m_quietFrames + 1;
    if (!m_isSpeaking && m_loudFrames == framesToStart) {
        m_isSpeaking = true;
        onStart();
    } else if (m_isSpeaking && m_quietFrames == framesToEnd) {
        m_isSpeaking = false;
        onEnd();
    }
}
