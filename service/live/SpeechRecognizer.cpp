#include "SpeechRecognizer.h"

#include "CommandPhrases.h"
#include "Readings.h"

#include <QFileInfo>
#include <QRegularExpression>
#include <QStandardPaths>
#include <QTemporaryFile>

#include <pocketsphinx.h>
#include <sphinxbase/err.h>
#include <sphinxbase/ngram_model.h>

namespace {

constexpr int sentenceCount = 40000;
constexpr int mostPaths = 100; // through the words that may have been said; many read alike
constexpr float shareOfCommands = 0.7F; // the rest belongs to English as such
constexpr auto likelyStates = "4000"; // followed at once; more only cost time, in noise above all
constexpr int longestUtterance = 30; // seconds; what goes on longer is no request
// On average, as a logarithm in the decoder's own base. What is less probable is noise.
constexpr int leastProbability = -23000;

// As somebody would write it
QString sentenceOf(QString words)
{
    static const QRegularExpression me("\\bi\\b");
    words.replace(me, "I");
    if (!words.isEmpty()) words[0] = words[0].toUpper();
    return words;
}

const QString models = "/usr/share/pocketsphinx/model/en-us/";

}

struct SpeechRecognizer::Sound {
    int sampleRate;
    QByteArray samples = {};
};

// Listens at one sample rate.
class SpeechRecognizer::Decoder {
public:
    Decoder(int sampleRate, const std::vector<const char*>& patterns) : m_sampleRate(sampleRate)
    {
        err_set_logfp(nullptr);
        const auto path = [](const char* name) { return (models + name).toStdString(); };
        m_config.reset(cmd_ln_init(nullptr, ps_args(), 1, "-hmm", path("en-us").c_str(), "-dict",
            path("cmudict-en-us.dict").c_str(), "-samprate", std::to_string(sampleRate).c_str(),
            "-nfft", sampleRate > 16000 ? "1024" : "512", "-maxhmmpf", likelyStates, nullptr));
        // It would end the whole program for a model that is not there.
        if (QFileInfo::exists(models)) m_decoder.reset(ps_init(m_config.get()));
        if (!m_decoder) throw std::runtime_error("pocketsphinx-en-us is not installed");

        const Model general = read(path("en-us.lm.bin"));
        // In memory, for /tmp may be full.
        QTemporaryFile file(QStandardPaths::writableLocation(QStandardPaths::RuntimeLocation)
            + "/quillfern-phrases-XXXXXX");
        const QByteArray phrases =
            CommandPhrases::languageModel(CommandPhrases::sentences(patterns, sentenceCount));
        if (!file.open() || file.write(phrases) != phrases.size() || !file.flush())
            throw std::runtime_error(file.errorString().toStdString());
        const Model commands = read(file.fileName().toStdString());

        std::array parts{commands.get(), general.get()};
        std::array names{const_cast<char*>("commands"), const_cast<char*>("general")};
        const std::array weights{shareOfCommands, 1 - shareOfCommands};
        const Model both(
            ngram_model_set_init(m_config.get(), parts.data(), names.data(), weights.data(), 2));
        ps_set_lm(m_decoder.get(), "both", both.get());
        ps_set_search(m_decoder.get(), "both");
    }

    int sampleRate() const { return m_sampleRate; }

    void begin()
    {
        if (std::exchange(m_isHearing, true)) ps_end_utt(m_decoder.get());
        ps_start_utt(m_decoder.get());
    }
    void hear(const QByteArray& samples)
    {
        ps_process_raw(m_decoder.get(), reinterpret_cast<const int16*>(samples.constData()),
            std::size_t(samples.size()) / 2, 0, 0);
    }
    QString end()
    {
        if (std::exchange(m_isHearing, false)) ps_end_utt(m_decoder.get());
        const QString words = ps_get_hyp(m_decoder.get(), nullptr);
        if (words.isEmpty()) return {};
        // Single words are less certain than sentences, so the silence around them counts, too.
        const int parts = int(words.count(' ')) + 2;
        const bool isUnclear = ps_get_prob(m_decoder.get()) / parts < leastProbability;
        return isUnclear ? QString() : sentenceOf(meantWords(words, readings()));
    }

private:
    // Of the utterance that has ended.
    std::vector<Reading> readings() const
    {
        std::map<QString, int> scores;
        int highest = std::numeric_limits<int>::min();
        ps_nbest_t* path = ps_nbest(m_decoder.get());
        for (int count = 0; path && count < mostPaths; ++count, path = ps_nbest_next(path)) {
            int32 score = 0;
            const QString words = ps_nbest_hyp(path, &score);
            scores.try_emplace(words, score);
            highest = std::max(highest, score);
        }
        if (path) ps_nbest_free(path);
        std::vector<Reading> readings;
        for (const auto& [words, score] : scores) readings.push_back({words, highest - score});
        return readings;
    }

    struct Free {
        void operator()(cmd_ln_t* config) const { cmd_ln_free_r(config); }
        void operator()(ps_decoder_t* decoder) const { ps_free(decoder); }
        void operator()(ngram_model_t* model) const { ngram_model_free(model); }
    };
    using Model = std::unique_ptr<ngram_model_t, Free>;

    Model read(const std::string& path) const
    {
        Model model(ngram_model_read(
            m_config.get(), path.c_str(), NGRAM_AUTO, ps_get_logmath(m_decoder.get())));
        if (!model) throw std::runtime_error("The language model can't be read: " + path);
        return model;
    }

    const int m_sampleRate;
    std::unique_ptr<cmd_ln_t, Free> m_config;
    std::unique_ptr<ps_decoder_t, Free> m_decoder;
    bool m_isHearing = false;
};

SpeechRecognizer::SpeechRecognizer(std::vector<const char*> patterns)
    : m_patterns(std::move(patterns))
{
}

SpeechRecognizer::~SpeechRecognizer() = default;

void SpeechRecognizer::prepare(int sampleRate)
{
    m_worker.add([this, sampleRate] {
        if (!m_current) loadFor(sampleRate);
    });
}

SpeechRecognizer::Utterance SpeechRecognizer::begin(int sampleRate)
{
    return Utterance(*this, sampleRate);
}

SpeechRecognizer::Utterance::Utterance(SpeechRecognizer& recognizer, int sampleRate)
    : m_recognizer(&recognizer)
    , m_sound(std::make_shared<Sound>(sampleRate))
{
}

void SpeechRecognizer::Utterance::hear(const QByteArray& samples) const
{
    m_recognizer->m_worker.add([recognizer = m_recognizer, sound = m_sound, samples] {
        recognizer->process(sound, samples);
    });
}

Task<QString> SpeechRecognizer::Utterance::words(std::stop_token stop) const
{
    const auto find = [recognizer = m_recognizer, sound = m_sound] {
        return recognizer->wordsOf(sound);
    };
    co_return *co_await runOn(m_recognizer->m_worker, find, stop);
}

void SpeechRecognizer::process(const std::shared_ptr<Sound>& sound, const QByteArray& samples)
{
    if (sound->samples.size() / 2 / sound->sampleRate >= longestUtterance) return;
    const bool isNew = sound->samples.isEmpty();
    sound->samples += samples;
    if (isNew)
        listenTo(sound);
    else if (m_current == sound)
        m_decoder->hear(samples);
}

void SpeechRecognizer::loadFor(int sampleRate)
{
    if (m_decoder && m_decoder->sampleRate() == sampleRate) return;
    m_decoder.reset();
    try {
        m_decoder = std::make_unique<Decoder>(sampleRate, m_patterns);
    } catch (const std::runtime_error& error) {
        qWarning("The live model can't hear: %s", error.what());
    }
}

void SpeechRecognizer::listenTo(const std::shared_ptr<Sound>& sound)
{
    m_current.reset();
    loadFor(sound->sampleRate);
    if (!m_decoder) return;
    m_current = sound;
    m_decoder->begin();
    m_decoder->hear(sound->samples);
}

QString SpeechRecognizer::wordsOf(const std::shared_ptr<Sound>& sound)
{
    // Somebody at another connection may have begun to speak meanwhile.
    if (m_current != sound) listenTo(sound);
    return std::exchange(m_current, nullptr) ? m_decoder->end() : QString();
}
