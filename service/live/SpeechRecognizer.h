#pragma once

#include "base/SerialQueue.h"
#include "base/WorkerTask.h"

#include <QStringList>

// Finds the words of English speech while it is spoken, on a thread of its own. It expects the
// given sentences, and understands others less well.
class SpeechRecognizer {
    struct Sound;

public:
    explicit SpeechRecognizer(std::vector<const char*> patterns);
    ~SpeechRecognizer();

    // What somebody says from one pause to the next. Copies are the same utterance.
    class Utterance {
    public:
        void hear(const QByteArray& samples) const;
        // Once it has ended. Empty when it is too unclear.
        Task<QString> words(std::stop_token stop) const;

    private:
        friend SpeechRecognizer;
        Utterance(SpeechRecognizer& recognizer, int sampleRate);

        SpeechRecognizer* m_recognizer;
        std::shared_ptr<Sound> m_sound;
    };
    // Loads the models, which takes an old computer many seconds.
    void prepare(int sampleRate);
    // Of 16-bit samples, so many a second.
    Utterance begin(int sampleRate);

private:
    class Decoder;

    // On the worker
    void loadFor(int sampleRate);
    void listenTo(const std::shared_ptr<Sound>& sound);
    void process(const std::shared_ptr<Sound>& sound, const QByteArray& samples);
    QString wordsOf(const std::shared_ptr<Sound>& sound);

    const std::vector<const char*> m_patterns;
    std::unique_ptr<Decoder> m_decoder;
    std::shared_ptr<Sound> m_current; // what the decoder is hearing
    SerialQueue m_worker;
};
