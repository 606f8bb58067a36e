#include "EchoCanceller.h"

#include <webrtc/modules/audio_processing/include/audio_processing.h>

#include <algorithm>
#include <vector>

using std::chrono::duration_cast, std::chrono::microseconds, std::chrono::milliseconds;

namespace {
// Of 10 ms.
constexpr int learningPieces = 100;
constexpr int echoPieces = 25;
}

EchoCanceller::EchoCanceller(int playedRate, int capturedRate)
    : m_playedRate(playedRate)
    , m_capturedRate(capturedRate)
    , m_speech(playedRate)
{
    webrtc::Config config;
    config.Set<webrtc::ExtendedFilter>(new webrtc::ExtendedFilter(true));
    config.Set<webrtc::DelayAgnostic>(new webrtc::DelayAgnostic(true));
    m_processing.reset(webrtc::AudioProcessing::Create(config));
    m_processing->high_pass_filter()->Enable(true);
    m_processing->echo_cancellation()->Enable(true);
    m_processing->noise_suppression()->Enable(true);
}

EchoCanceller::~EchoCanceller() = default;

void EchoCanceller::addPlayed(std::span<const float> samples)
{
    m_played.insert(m_played.end(), samples.begin(), samples.end());
    // Without a microphone nobody takes them. No speaker is sent more than a second ahead.
    const size_t limit = m_playedRate;
    if (m_played.size() > limit) m_played.erase(m_played.begin(), m_played.end() - limit);
}

float EchoCanceller::clean(std::span<float> captured, microseconds deviceLatency)
{
    std::vector<float> played(m_playedRate / 100); // silence where nothing was sent
    const auto taken = m_played.begin() + std::min(played.size(), m_played.size());
    std::copy(m_played.begin(), taken, played.begin());
    m_played.erase(m_played.begin(), taken);

    const float speech = m_speech.loudness(played, captured, deviceLatency);
    const bool isVoice =
        std::ranges::any_of(played, [](float sample) { return std::abs(sample) > 0.01f; });

    const webrtc::StreamConfig playedFormat(m_playedRate, 1);
    const webrtc::StreamConfig capturedFormat(m_capturedRate, 1);
    float* const playedChannel = played.data();
    float* const capturedChannel = captured.data();
    m_processing->ProcessReverseStream(&playedChannel, playedFormat, playedFormat, &playedChannel);
    // An echo is found up to 100 ms after the time told, but never before it.
    const auto earliest = std::max(deviceLatency - milliseconds(20), microseconds(0));
    m_processing->set_stream_delay_ms(int(duration_cast<milliseconds>(earliest).count()));
    m_processing->ProcessStream(&capturedChannel, capturedFormat, capturedFormat, &capturedChannel);
    takeSpeechOverVoice(captured);

    // The processing learns the room from the first second of a voice, and lets much of it through
    // till then.
    if (isVoice) {
        m_piecesSinceVoice = 0;
        ++m_voicePieces;
    }
    if (m_voicePieces < learningPieces && m_voicePieces > 0 && m_piecesSinceVoice++ < echoPieces)
        std::ranges::fill(captured, 0.0f);
    return speech;
}

// Close to a voice it is clearer than what the processing leaves of the user.
void EchoCanceller::takeSpeechOverVoice(std::span<float> captured)
{
    const std::vector<float>& sound = m_speech.sound();
    if (sound.empty()) return;
    const size_t step = captured.size() / sound.size();
    for (size_t i = 0; i < captured.size(); ++i) {
        const float part = float(i % step + 1) / float(step);
        const float next = sound[i / step];
        captured[i] = m_lastSample + part * (next - m_lastSample);
        if (i % step + 1 == step) m_lastSample = next;
    }
}
