#include "Ear.h"

Ear::Ear(SpeechRecognizer& recognizer, int sampleRate)
    : m_recognizer(recognizer)
    , m_sampleRate(sampleRate)
    , m_detector(sampleRate)
{
    m_detector.onStart = [this] { onStart(); };
    m_detector.onEnd = [this] { onEnd(); };
}

void Ear::hear(const QByteArray& sound)
{
    if (!std::exchange(m_hasHeard, true)) m_recognizer.prepare(m_sampleRate);
    // Small pieces, for speech may begin or end anywhere
    const qsizetype pieceSize = m_sampleRate / 50 * 2;
    for (qsizetype start = 0; start < sound.size(); start += pieceSize) {
        const QByteArray piece = sound.mid(start, pieceSize);
        if (m_utterance)
            m_utterance->hear(piece);
        else
            m_before = (m_before + piece).right(m_sampleRate / 2 * 2);
        if (detectsSpeech) m_detector.hear(piece);
    }
}

void Ear::begin()
{
    m_utterance = m_recognizer.begin(m_sampleRate);
    if (!m_before.isEmpty()) m_utterance->hear(std::exchange(m_before, {}));
}

void Ear::forget()
{
    m_utterance.reset();
    m_before.clear();
}

SpeechRecognizer::Utterance Ear::end()
{
    if (!m_utterance) begin();
    return *std::exchange(m_utterance, std::nullopt);
}
