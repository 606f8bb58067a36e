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

constexpr int piecesNearSound = 500; // so that nobody is heard in two ways within a sentence

// Of our voice, as powers
constexpr float audible = 1e-5f;
constexpr float leastRecorded = 0.01f; // as a part of what was sent
constexpr float leastBesideOthers = 1e-4f; // a film is known from the recording alone
constexpr float quietestOthers = 0.1f; // as a part of all that is recorded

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

EchoCanceller::EchoCanceller(Room room)
    : m_speaker{std::move(room.ofSpeaker)}
    , m_voice{std::move(room.ofVoice)}
    , m_recordedPart(room.recordedPart)
    , m_processing(newNoiseSuppression())
{
    m_speaker.echo.rewind(0);
    m_voice.echo.rewind(0);
}

EchoCanceller::~EchoCanceller() = default;

void EchoCanceller::Hearing::follow(std::span<const float> captured,
    std::chrono::microseconds deviceLatency, bool isVoicePlaying, bool isBelieved)
{
    echo.hear(captured, deviceLatency, isVoicePlaying);
    loudness = again.follow(captured, echo, speech, speech.hear(echo), isBelieved);
}

float EchoCanceller::clean(std::span<float> captured, std::chrono::microseconds deviceLatency)
{
    m_voice.follow(captured, deviceLatency, true, !isVoiceRecorded());
    const bool isVoicePlaying = m_voice.echo.mayHaveEcho();
    m_speaker.follow(captured, deviceLatency, isVoicePlaying, isVoiceRecorded());
    const float voice = m_voice.echo.playedPower();
    const float recorded = m_speaker.echo.playedPower();
    m_recordedPower = std::lerp(m_recordedPower, recorded, 0.01f);
    if (!isVoicePlaying) m_othersPower = std::lerp(m_othersPower, recorded, 0.01f);
    const bool isBesideOthers = m_othersPower > quietestOthers * m_recordedPower;
    // Beside others the recording is believed before our voice begins.
    if (voice > audible || isBesideOthers) {
        const bool isRecorded =
            recorded >= (isBesideOthers ? leastBesideOthers : leastRecorded) * voice;
        // Where the recording fails, the voice would soon stop itself: so this falls faster.
        m_recordedPart += isRecorded ? 0.02f * (1 - m_recordedPart) : -0.1f * m_recordedPart;
    }
    const Hearing& heard = isVoicePlaying && !isVoiceRecorded() ? m_voice : m_speaker;
    m_piecesNearSound = isAnythingPlayed() ? piecesNearSound : std::max(m_piecesNearSound - 1, 0);
    if (m_piecesNearSound > 0) doubleRate(heard.speech.sound(), captured, m_lastSample);

    const webrtc::StreamConfig format(capturedRate, 1);
    float* const channel = captured.data();
    m_processing->ProcessStream(&channel, format, format, &channel);
    raise(captured);
    return heard.loudness;
}

// By the loudest syllable that was heard, which never fades: a pause raises nobody farther away.
void EchoCanceller::raise(std::span<float> sound)
{
    m_meter.hear(sound);
    if (!isAnythingPlayed() && m_meter.voicedPieces() >= syllablePieces)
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
    std::vector<float> speech = m_voice.again.takeMissedSpeech();
    if (speech.empty()) speech = m_speaker.again.takeMissedSpeech();
    std::vector<float> result(2 * speech.size());
    float lastSample = 0;
    doubleRate(speech, result, lastSample);
    return result;
}
