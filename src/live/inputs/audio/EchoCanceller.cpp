#include "EchoCanceller.h"

#if __has_include(<modules/audio_processing/include/audio_processing.h>) // since version 1
#include <modules/audio_processing/include/audio_processing.h>

static webrtc::AudioProcessing* newNoiseSuppression()
{
    webrtc::AudioProcessing::Config settings;
    settings.high_pass_filter.enabled = true;
    settings.noise_suppression.enabled = true;
    // No model hears more, and at 48 kHz it would weaken deep voices.
    settings.pipeline.maximum_internal_processing_rate = 32000;
    webrtc::AudioProcessing* const processing = webrtc::AudioProcessingBuilder().Create();
    processing->ApplyConfig(settings);
    return processing;
}
#else
#include <webrtc/modules/audio_processing/include/audio_processing.h>

static webrtc::AudioProcessing* newNoiseSuppression()
{
    webrtc::AudioProcessing* const processing = webrtc::AudioProcessing::Create();
    processing->high_pass_filter()->Enable(true);
    processing->noise_suppression()->Enable(true);
    return processing;
}
#endif

namespace {

constexpr int piecesNearVoice = 500; // so that nobody is heard in two ways within a sentence

// A microphone that processes its own sound seems to be in another room all the time.
constexpr int doubtOfLostPiece = 2; // each other piece takes 1 away
constexpr int muchDoubt = 600;
constexpr int mostDoubt = 1200;

constexpr int syllablePieces = 8;
constexpr float usualLoudness = 0.08f;
constexpr float highestGain = 16;

void doubleRate(std::span<const float> sound, std::span<float> result, float& lastSample)
{
    auto place = result.begin();
    for (const float sample : sound) {
        *place++ = (std::exchange(lastSample, sample) + sample) / 2;
        *place++ = sample;
    }
}

}

EchoCanceller::EchoCanceller(EchoTracker room)
    : m_echo(std::move(room))
    , m_processing(newNoiseSuppression())
{
    m_echo.rewind(0);
}

EchoCanceller::~EchoCanceller() = default;

float EchoCanceller::clean(
    std::span<float> captured, std::chrono::microseconds deviceLatency, bool isVoicePlaying)
{
    m_echo.hear(captured, deviceLatency);
    const float speech = m_secondHearing.follow(captured, m_echo, m_speech, m_speech.hear(m_echo));
    m_piecesNearVoice = m_echo.mayHaveEcho() ? piecesNearVoice : std::max(m_piecesNearVoice - 1, 0);
    if (m_echo.mayHaveEcho())
        m_doubt = std::clamp(m_doubt + (m_echo.isLost() ? doubtOfLostPiece : -1), 0, mostDoubt);
    if (m_doubt > muchDoubt && !isVoicePlaying)
        m_secondHearing.takeMissedSpeech(); // or it would be heard twice
    else if (m_piecesNearVoice > 0)
        doubleRate(m_speech.sound(), captured, m_lastSample);

    const webrtc::StreamConfig format(capturedRate, 1);
    float* const channel = captured.data();
    m_processing->ProcessStream(&channel, format, format, &channel);
    raise(captured);
    return speech;
}

// By the loudest syllable that was heard, which never fades: a pause raises nobody farther away.
void EchoCanceller::raise(std::span<float> sound)
{
    m_meter.hear(sound);
    if (!m_echo.mayHaveEcho() && m_meter.voicedPieces() >= syllablePieces)
        m_loudestSyllable = std::max(m_loudestSyllable, m_meter.loudness());
    const float loudest = std::max(m_loudestSyllable, rootMeanSquare(sound));
    const float gain =
        m_loudestSyllable > 0 ? std::clamp(usualLoudness / loudest, 1.0f, highestGain) : 1;
    for (size_t i = 0; i < sound.size(); ++i)
        sound[i] *= std::lerp(std::min(m_gain, gain), gain, float(i) / float(sound.size()));
    m_gain = gain;
}

std::vector<float> EchoCanceller::takeMissedSpeech()
{
    const std::vector<float> speech = m_secondHearing.takeMissedSpeech();
    std::vector<float> result(2 * speech.size());
    float lastSample = 0;
    doubleRate(speech, result, lastSample);
    return result;
}
