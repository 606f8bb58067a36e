#include "VoiceMeter.h"

#include <cmath>
#include <numbers>
#include <numeric>

namespace {

constexpr size_t noisePieces = 300; // of 10 ms; nobody speaks that long without a gap
constexpr float aboveNoise = 2.5f;
constexpr float usualNoise = 0.006f;
constexpr float usualVoice = 0.18f; // at its loudest
constexpr float highestGain = 8;
constexpr float fading = 0.99977f; // to a half in 30 s
constexpr int syllablePieces = 8;

constexpr int coarseRate = 4000;
constexpr size_t comparedCount = coarseRate * 25 / 1000;
constexpr size_t shortestPeriod = coarseRate / 400;
constexpr size_t longestPeriod = coarseRate / 65;
constexpr float alike = 0.65f;
constexpr float leastLowPart = 0.04f; // of a voice's power

}

float rootMeanSquare(std::span<const float> samples)
{
    const float sum = std::inner_product(samples.begin(), samples.end(), samples.begin(), 0.0f);
    return std::sqrt(sum / float(samples.size()));
}

VoiceMeter::VoiceMeter(int sampleRate)
    : m_sampleRate(sampleRate)
    , m_rumble(40, sampleRate)
    , m_overtones(1200, sampleRate)
    , m_fundamentals{LowPass(380, sampleRate), LowPass(380, sampleRate)}
    , m_coarse(comparedCount + longestPeriod)
{
}

void VoiceMeter::hear(std::span<const float> samples)
{
    const auto step = size_t(m_sampleRate / coarseRate);
    float power = 0;
    float lowPower = 0;
    for (size_t i = 0; i < samples.size(); ++i) {
        const float sample = samples[i] - m_rumble(samples[i]);
        const float low = m_fundamentals[1](m_fundamentals[0](sample));
        const float coarse = m_overtones(sample);
        power += sample * sample / float(samples.size());
        lowPower += low * low / float(samples.size());
        if (i % step == 0) m_coarse.push_back(coarse);
    }
    m_coarse.erase(m_coarse.begin(), m_coarse.end() - comparedCount - longestPeriod);
    m_power = m_recent.empty() ? power : std::midpoint(m_power, power);
    m_lowPower = std::midpoint(m_lowPower, lowPower);

    m_recent.push_back(std::sqrt(m_power));
    if (m_recent.size() > noisePieces) m_recent.pop_front();
    m_noise = std::ranges::min(m_recent);
    // The sound may have begun in the middle of a word.
    if (m_recent.size() < noisePieces) m_noise = std::min(m_noise, usualNoise);

    m_loudness = std::sqrt(power) > aboveNoise * m_noise ? std::sqrt(power) : 0;
    const bool isVoiced = m_loudness > 0 && m_lowPower > leastLowPart * m_power && hasPitch();
    m_voicedPieces = isVoiced ? m_voicedPieces + 1 : 0;
    m_loudestVoice *= fading;
    if (m_voicedPieces >= syllablePieces) m_loudestVoice = std::max(m_loudestVoice, m_loudness);
}

float VoiceMeter::gain() const
{
    const float part = std::max(m_noise / usualNoise, m_loudestVoice / usualVoice);
    return 1 / std::clamp(part, 1 / highestGain, 1.0f);
}

// Whether the sound repeats itself. A rumble is like itself a moment later, too, but without having
// been unlike in between.
bool VoiceMeter::hasPitch() const
{
    const auto now = std::span(m_coarse).last(comparedCount);
    const float loudness = rootMeanSquare(now);
    bool wasUnlike = false;
    for (size_t period = 1; period <= longestPeriod; ++period) {
        const auto before = std::span(m_coarse).subspan(longestPeriod - period, comparedCount);
        const float common = std::inner_product(now.begin(), now.end(), before.begin(), 0.0f);
        wasUnlike |= common < 0;
        if (wasUnlike && period >= shortestPeriod
            && common > alike * comparedCount * loudness * rootMeanSquare(before))
            return true;
    }
    return false;
}

VoiceMeter::LowPass::LowPass(float frequency, int sampleRate)
    : m_step(2 * std::sin(std::numbers::pi_v<float> * frequency / float(sampleRate)))
{
}

float VoiceMeter::LowPass::operator()(float sample)
{
    constexpr float offset = 1e-12f; // silence would fade into numbers that are slow to work with
    m_low += m_step * m_band;
    m_band += m_step * (sample + offset - m_low - std::numbers::sqrt2_v<float> * m_band);
    return m_low;
}
