#pragma once

#include "base/VoiceMeter.h"

#include <QByteArray>

#include <functional>

// Tells when somebody speaks: a voice stands out of the room's noise. Time is counted in samples.
class SpeechDetector {
public:
    explicit SpeechDetector(int sampleRate) : m_sampleRate(sampleRate), m_meter(sampleRate) { }

    std::function<void()> onStart;
    std::function<void()> onEnd; // after a pause

    void hear(const QByteArray& sound); // 16-bit samples
    // No more sound follows for now: whoever speaks has ended.
    void pause();

private:
    void hearFrame(std::span<const float> samples);

    int m_sampleRate;
    VoiceMeter m_meter;
    QByteArray m_rest;
    bool m_isSpeaking = false;
    int m_loudFrames = 0;
    int m_voicedFrames = 0; // among them
    int m_gapFrames = 0;
    int m_quietFrames = 0;
};
