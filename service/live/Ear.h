#pragma once

#include "SpeechDetector.h"
#include "SpeechRecognizer.h"

// Hears one connection: cuts its utterances out of the sound and passes them to the recognizer.
class Ear {
public:
    Ear(SpeechRecognizer& recognizer, int sampleRate);

    // Whether it finds out by itself when somebody speaks
    bool detectsSpeech = true;
    std::function<void()> onStart;
    std::function<void()> onEnd;

    void hear(const QByteArray& sound); // 16-bit samples
    // No more sound follows for now: whoever speaks has ended.
    void pause() { m_detector.pause(); }

    // What follows belongs to an utterance, and so does the moment before.
    void begin();
    bool isInUtterance() const { return m_utterance.has_value(); }
    SpeechRecognizer::Utterance end();
    // Drops what it has heard.
    void forget();

private:
    SpeechRecognizer& m_recognizer;
    int m_sampleRate;
    bool m_hasHeard = false;
    SpeechDetector m_detector;
    QByteArray m_before;
    std::optional<SpeechRecognizer::Utterance> m_utterance;
};
