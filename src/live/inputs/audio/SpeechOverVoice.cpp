#include "SpeechOverVoice.h"

#include <algorithm>
#include <numbers>

namespace {

constexpr size_t pieceSize = EchoPath::pieceSize;
constexpr int voicedPieces = 10; // a pitch is found late, and lost now and then
constexpr float loudVowel = 0.03f; // not every vowel has a clear pitch
constexpr int loudPieces = 8; // no vowel is shorter, while keys and clicks are
constexpr float loudestNoise = 0.02f; // stops no voice
constexpr int longPause = 100; // in pieces, after which more of the echo's rest is taken out
constexpr float quietestSpeech = 0.012f;
constexpr float usualEcho = 0.15f; // a microphone that hears it so loud is no quiet one

// Of powers
constexpr float silence = 1e-12f;
constexpr float surelyNoEcho = 8; // times as much as is expected to be left
constexpr float leastLeftOfEcho = 1e-3f;
constexpr float firstLeftOfEcho = 0.03f;
constexpr float distortion = 0.02f; // of a speaker, which is heard at all frequencies

// The first two pieces. Done twice, halves that overlap add up to what they were.
std::vector<float> faded(std::vector<float> sound)
{
    static const auto window = [] {
        std::array<float, 2 * pieceSize> result;
        for (size_t i = 0; i < result.size(); ++i)
            result[i] = std::sin(std::numbers::pi_v<float> * (float(i) + 0.5f) / result.size());
        return result;
    }();
    sound.resize(window.size());
    std::ranges::transform(sound, window, sound.begin(), std::multiplies());
    return sound;
}

Spectrum spectrumWith(std::vector<float>& last, std::span<const float> piece)
{
    std::ranges::copy(piece, std::shift_left(last.begin(), last.end(), pieceSize));
    return spectrumOf(faded(last), EchoPath::spectrumSize);
}

// Where the speaker is turned up or down, the echo is still the foretold one but for its loudness.
void takeLouderEcho(Spectrum& left, const Spectrum& foretold)
{
    float common = 0;
    for (size_t bin = 0; bin < left.size(); ++bin)
        common += (left[bin] * std::conj(foretold[bin])).real();
    const float louder = common / (powerOf(foretold) + silence);
    for (size_t bin = 0; bin < left.size(); ++bin) left[bin] -= louder * foretold[bin];
}

}

float SpeechOverVoice::hear(const EchoTracker& echo)
{
    Spectrum sound = spectrumWith(m_left, echo.left());
    const Spectrum foretold = spectrumWith(m_foretold, echo.foretold());
    takeLouderEcho(sound, foretold);
    sound.back() = 0; // it belongs to no band

    Spectrum sure = sound;
    const float distorted = distortion * powerOf(foretold) / float(m_bands.size());
    for (size_t index = 0; index < m_bands.size(); ++index) {
        Band& band = m_bands[index];
        const size_t first = index * bandSize;
        const float power = powerOf(std::span(sound).subspan(first, bandSize)) + silence;
        band.hear(power, powerOf(std::span(foretold).subspan(first, bandSize)) + distorted, echo);
        const float soundGain =
            band.gain(power, m_quietPieces > longPause ? surelyNoEcho : 0.3f, echo);
        const float sureGain = band.gain(power, surelyNoEcho, echo);
        for (size_t bin = first; bin < first + bandSize; ++bin) {
            sound[bin] *= soundGain;
            sure[bin] *= sureGain;
        }
    }
    m_sound.add(sound);
    m_sure.add(sure);
    m_echo.add(foretold);

    const float loudness = this->loudness(echo);
    m_quietPieces = loudness > 0 ? 0 : m_quietPieces + 1;
    return loudness;
}

void SpeechOverVoice::trustRoom()
{
    for (Band& band : m_bands) band.leftOfEcho = firstLeftOfEcho;
}

float SpeechOverVoice::loudness(const EchoTracker& echo)
{
    m_meter.hear(m_sure.piece);
    m_voicedPieces = m_meter.voicedPieces() >= 3 ? voicedPieces : std::max(m_voicedPieces - 1, 0);
    m_loudPieces = m_meter.loudness() > loudVowel ? m_loudPieces + 1 : 0;
    m_echoLoudness = std::max(0.98f * m_echoLoudness, rootMeanSquare(m_echo.piece)) + silence;

    std::shift_left(m_held.begin(), m_held.end(), 1);
    m_held.back() = m_meter.loudness();
    if (echo.isLost()) m_held = {};
    float loudness = echo.mayHaveEcho() ? m_held.front() : m_held.back();
    // Only a voice is made louder, or every key would count.
    if (m_voicedPieces > 0)
        loudness *= std::clamp(usualEcho / m_echoLoudness, 1.0f, m_meter.gain());
    else if (m_loudPieces < loudPieces)
        loudness = std::min(loudness, loudestNoise);
    return loudness < quietestSpeech ? 0 : loudness;
}

void SpeechOverVoice::Band::hear(float power, float foretold, const EchoTracker& tracker)
{
    usual = usual == 0 ? power : std::lerp(usual, power, 0.3f);
    noise = std::min((tracker.mayHaveEcho() ? 1.001f : 1.01f) * noise, usual);
    echo = std::max(0.8f * echo, foretold + silence);
    // Where the echo was lost or begins anew, its delay isn't exact for a while.
    if (tracker.isLost() || !tracker.mayHaveEcho())
        leftOfEcho = std::max(leftOfEcho, firstLeftOfEcho);
    if (!tracker.mayHaveEcho()) return;

    // It settles where one piece in ten leaves more.
    const float expected = leftOfEcho * echo;
    if (power > expected + 6 * noise) {
        if (echo > noise) leftOfEcho *= 1.08f;
    } else if (expected > noise) {
        leftOfEcho *= power < 0.03f * expected ? 0.95f : 0.99f;
    }
    leftOfEcho = std::clamp(leftOfEcho, leastLeftOfEcho, 1.0f);
}

// The room's noise stays, so that it can be measured.
float SpeechOverVoice::Band::gain(float power, float surely, const EchoTracker& tracker) const
{
    const float speech = tracker.isLost() ? 0 : power - surely * leftOfEcho * echo;
    return std::sqrt(std::min(std::max(speech, 3 * noise) / power, 1.0f));
}

void SpeechOverVoice::Overlap::add(const Spectrum& spectrum)
{
    const std::vector<float> changes = faded(soundOf(spectrum));
    float last = piece.back();
    for (size_t i = 0; i < pieceSize; ++i)
        last = piece[i] = EchoTracker::emphasis * last + rest[i] + changes[i] + silence;
    rest.assign(changes.begin() + pieceSize, changes.end());
}
