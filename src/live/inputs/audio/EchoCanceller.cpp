#include "EchoCanceller.h"

#include <webrtc/modules/audio_processing/include/audio_processing.h>

namespace {
constexpr int piecesNearVoice = 500; // so that nobody is heard in two ways within a sentence
}

EchoCanceller::EchoCanceller() : m_processing(webrtc::AudioProcessing::Create())
{
    m_processing->high_pass_filter()->Enable(true);
    m_processing->noise_suppression()->Enable(true);
}

EchoCanceller::~EchoCanceller() = default;

float EchoCanceller::clean(std::span<float> captured, std::chrono::microseconds deviceLatency)
{
    m_echo.hear(captured, deviceLatency);
    const float speech = m_speech.hear(m_echo);
    m_piecesNearVoice = m_echo.mayHaveEcho() ? piecesNearVoice : std::max(m_piecesNearVoice - 1, 0);
    if (m_piecesNearVoice > 0) takeSpeechOverVoice(captured);

    const webrtc::StreamConfig format(capturedRate, 1);
    float* const channel = captured.data();
    m_processing->ProcessStream(&channel, format, format, &channel);
    return speech;
}

void EchoCanceller::takeSpeechOverVoice(std::span<float> captured)
{
    auto place = captured.begin();
    for (const float sample : m_speech.sound()) {
        *place++ = (std::exchange(m_lastSample, sample) + sample) / 2;
        *place++ = sample;
    }
}
