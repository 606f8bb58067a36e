#include "SpeechOverVoice.h"

#include <speex/speex_echo.h>
#include <speex/speex_preprocess.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>
#include <vector>

using namespace std::chrono_literals;

namespace {

// Of 10 ms
constexpr int learningPieces = 100;
constexpr int echoPieces = 20;
constexpr int noisePieces = 100;
constexpr int silentPieces = 500; // so that nobody is heard in two ways within a sentence

constexpr auto earlier = 20ms; // than the latency told, to be sure
constexpr auto longestEcho = 200ms;
constexpr int coarseRate = 6000;
constexpr auto comparedTime = 120ms;
constexpr auto leastComparedTime = 40ms;
constexpr float alike = 0.45f;
constexpr float quietBeginning = 0.02f; // of the power of what is compared
constexpr float clippedLevel = 0.97f;
constexpr float audible = 0.02f;
constexpr float quietestSpeech = 0.012f;
constexpr float surely = 3; // times as loud as what else it may be
constexpr float leastLeftOfVoice = 0.036f; // a new sound after a pause leaves more than the others
constexpr float lowest = 300; // Hz
constexpr float weightWithoutLow = 1.7f; // makes up for what a person's voice loses below

float rootMeanSquare(std::span<const float> samples)
{
    float sum = 0;
    for (const float sample : samples) sum += sample * sample;
    return std::sqrt(sum / float(samples.size()));
}

void keep(std::deque<float>& recent, float value, size_t count)
{
    recent.push_back(value);
    if (recent.size() > count) recent.pop_front();
}

// Appends the changes of a sound, at the coarse rate, which tell two voices apart.
void keepChanges(std::vector<float>& recent, std::span<const float> samples, int rate,
    std::chrono::milliseconds length)
{
    const size_t step = size_t(rate / coarseRate);
    for (size_t start = 0; start + step <= samples.size(); start += step)
        recent.push_back(samples[start + step - 1] - samples[start]);
    const auto count = size_t(coarseRate * length / 1s);
    if (recent.size() > count) recent.erase(recent.begin(), recent.end() - std::ptrdiff_t(count));
}

std::vector<spx_int16_t> toInt16(std::span<const float> samples)
{
    std::vector<spx_int16_t> result(samples.size());
    std::ranges::transform(samples, result.begin(),
        [](float sample) { return spx_int16_t(std::clamp(sample, -1.0f, 1.0f) * 32767); });
    return result;
}

}

SpeechOverVoice::SpeechOverVoice(int playedRate)
    : m_rate(playedRate)
    , m_echo(speex_echo_state_init(playedRate / 100, int(playedRate * longestEcho / 1s)),
          speex_echo_state_destroy)
    , m_suppressor(
          speex_preprocess_state_init(playedRate / 100, playedRate), speex_preprocess_state_destroy)
    , m_silentPieces(silentPieces)
{
    int rate = playedRate;
    speex_echo_ctl(m_echo.get(), SPEEX_ECHO_SET_SAMPLING_RATE, &rate);
    speex_preprocess_ctl(m_suppressor.get(), SPEEX_PREPROCESS_SET_ECHO_STATE, m_echo.get());
    int noiseSuppression = -10; // decibels
    speex_preprocess_ctl(
        m_suppressor.get(), SPEEX_PREPROCESS_SET_NOISE_SUPPRESS, &noiseSuppression);
}

SpeechOverVoice::~SpeechOverVoice() = default;

float SpeechOverVoice::loudness(std::span<const float> played, std::span<const float> captured,
    std::chrono::microseconds deviceLatency)
{
    const bool isSilent = std::ranges::all_of(played, [](float sample) { return sample == 0; });
    m_silentPieces = isSilent ? m_silentPieces + 1 : 0;
    m_sound.clear();
    if (m_silentPieces > silentPieces) return 0; // it costs a twentieth of a processor

    delay(played, deviceLatency);
    const size_t count = m_rate / 100;
    const std::vector<float> voice(m_played.begin(), m_played.begin() + std::ptrdiff_t(count));
    m_played.erase(m_played.begin(), m_played.begin() + std::ptrdiff_t(count));

    std::vector<float> heard(count);
    const size_t step = captured.size() / count;
    for (size_t i = 0; i < count; ++i)
        for (size_t part = 0; part < step; ++part)
            heard[i] += captured[i * step + part] / float(step);
    std::vector<spx_int16_t> left(count);
    speex_echo_cancellation(
        m_echo.get(), toInt16(heard).data(), toInt16(voice).data(), left.data());
    keep(m_recentPlayed, rootMeanSquare(voice), echoPieces);
    const float voiceLoudness = std::ranges::max(m_recentPlayed);
    const bool isVoice = voiceLoudness > audible;
    if (isVoice) takeLouderEcho(left, heard, captured);
    speex_preprocess_run(m_suppressor.get(), left.data());
    for (const spx_int16_t sample : left) m_sound.push_back(float(sample) / 32768);
    const float leftLoudness = loudnessOf(m_sound);

    keepChanges(m_lastPlayed, voice, m_rate, longestEcho + comparedTime);
    keepChanges(m_lastLeft, m_sound, m_rate, comparedTime);
    keep(m_recentLeft, leftLoudness, noisePieces);
    const float noise = std::ranges::min(m_recentLeft);
    if (isVoice && m_voicePieces < learningPieces) {
        ++m_voicePieces;
        return 0;
    }

    const float limit = surely
        * std::max({quietestSpeech / surely, noise, isVoice ? m_leftOfVoice * voiceLoudness : 0});
    if (isVoice) {
        const float part = std::min(leftLoudness / voiceLoudness, surely * m_leftOfVoice);
        // At first it sinks fast, for much is learnt of the room.
        const float decay = std::max(0.01f, 1 / float(++m_comparedPieces));
        m_leftOfVoice += (part > m_leftOfVoice ? 0.02f : decay) * (part - m_leftOfVoice);
        m_leftOfVoice = std::max(m_leftOfVoice, leastLeftOfVoice);
    }
    return leftLoudness < limit || (isVoice && isVoiceItself()) ? 0 : leftLoudness;
}

// Where the speaker is turned up, the echo is still the foretold one, only louder. Of an echo that
// the microphone cuts off nothing can be foretold.
void SpeechOverVoice::takeLouderEcho(
    std::span<std::int16_t> left, std::span<const float> heard, std::span<const float> captured)
{
    const auto isClipped = [](float sample) { return std::abs(sample) > clippedLevel; };
    const size_t step = captured.size() / left.size();
    std::vector<float> foretold(left.size());
    float common = 0;
    float power = 1e5f; // so that hardly any echo counts for nothing
    for (size_t i = 0; i < left.size(); ++i) {
        if (std::ranges::any_of(captured.subspan(i * step, step), isClipped))
            left[i] = 0;
        else
            foretold[i] = heard[i] * 32767 - float(left[i]);
        common += foretold[i] * float(left[i]);
        power += foretold[i] * foretold[i];
    }
    for (size_t i = 0; i < left.size(); ++i) {
        const float rest = float(left[i]) - common / power * foretold[i];
        left[i] = std::int16_t(std::clamp(rest, -32767.0f, 32767.0f));
    }
}

// Whether what is left is what was played, at any time before: the speaker was switched on or
// moved.
bool SpeechOverVoice::isVoiceItself() const
{
    const auto power = [](std::span<const float> sound) {
        return std::inner_product(sound.begin(), sound.end(), sound.begin(), 0.0f);
    };
    // What was played before anything was left would only blur the likeness.
    std::span<const float> left = m_lastLeft;
    const auto least = size_t(coarseRate * leastComparedTime / 1s);
    const float quiet = quietBeginning * power(left);
    for (float before = 0; left.size() > least; left = left.subspan(1)) {
        before += left.front() * left.front();
        if (before >= quiet) break;
    }
    const float leftPower = power(left);
    const size_t first = m_lastLeft.size() - left.size();
    for (size_t start = first; start + left.size() <= m_lastPlayed.size(); ++start) {
        const auto played = std::span(m_lastPlayed).subspan(start, left.size());
        const float common = std::inner_product(played.begin(), played.end(), left.begin(), 0.0f);
        if (common * common > alike * alike * leftPower * power(played)) return true;
    }
    return false;
}

// The voice's plosives leave low sounds that can't be foretold, so these don't count.
float SpeechOverVoice::loudnessOf(std::span<const float> left)
{
    const float part = 1 - std::exp(-2 * std::numbers::pi_v<float> * lowest / float(m_rate));
    float sum = 0;
    for (float sample : left) {
        for (float& low : m_low) {
            low += part * (sample - low);
            sample -= low;
        }
        sum += sample * sample;
    }
    return weightWithoutLow * std::sqrt(sum / float(left.size()));
}

// The latency is told a little different each time, which would spoil what was learnt.
void SpeechOverVoice::delay(std::span<const float> played, std::chrono::microseconds deviceLatency)
{
    const auto wanted = std::max(deviceLatency - earlier, std::chrono::microseconds(0));
    const auto samplesOf = [this](std::chrono::microseconds time) {
        return size_t(m_rate * time.count() / 1'000'000);
    };
    if (std::chrono::abs(wanted - m_delay) > 40ms) {
        m_delay = wanted;
        const size_t length = samplesOf(m_delay);
        if (m_played.size() > length)
            m_played.erase(m_played.begin(), m_played.end() - std::ptrdiff_t(length));
        else
            m_played.insert(m_played.begin(), length - m_played.size(), 0.0f);
    }
    m_played.insert(m_played.end(), played.begin(), played.end());
}
