#pragma once

#include <QByteArray>

#include <functional>

// Tells from the loudness alone when somebody speaks. Time is counted in samples.
class SpeechDetector {
public:
    explicit SpeechDetector(int sampleRate) : m_sampleRate(sampleRate) { }

    std::function<void()> onStart;
    std::function<void()> onEnd; // after a pause

    void hear(const QByteArray& sound); // 16-bit samples
    // No more sound follows for now: whoever speaks has ended.
    void pause();

private:
    void hearFrame(bool isLoud);

    int m_sampleRate;
    QByteArray m_rest;
    bool m_isSpeaking = false;
    int m_loudFrames = 0;
    int m_quietFrames = 0;
};
