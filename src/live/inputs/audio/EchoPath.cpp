#include "EchoPath.h"

#include <algorithm>
#include <numeric>

namespace {
constexpr float partOfPiece = float(EchoPath::pieceSize) / EchoPath::spectrumSize;
constexpr float firstUncertainty = 0.3f;
constexpr size_t directPieces = 3; // in which the echo is expected to begin
constexpr float laterUncertainty = 0.6f; // from each further piece to the next
constexpr float change = 3e-5f; // of a room in 10 ms, as a part of the echo's power
// Speech tells less of a room than noise would, since one piece is much like the next.
constexpr float newsInPiece = 0.3f;
constexpr float spill = 0.75f; // of a loud tone, into the bin beside it
constexpr float silence = 1e-9f;
constexpr size_t trimmedAtOnce = 2;
}

void EchoPath::play(std::span<const float> played)
{
    m_played.pop_back();
    m_played.push_front(spectrumOf(played, spectrumSize));
}

std::vector<float> EchoPath::foretell() const
{
    Spectrum echo(binCount);
    for (size_t piece = 0; piece < pieceCount; ++piece) {
        const Spectrum& weights = m_weights[piece];
        const Spectrum& played = m_played[piece];
        for (size_t bin = 0; bin < binCount; ++bin) echo[bin] += weights[bin] * played[bin];
    }
    const std::vector<float> sound = soundOf(echo);
    return {sound.end() - pieceSize, sound.end()};
}

void EchoPath::learn(std::span<const float> left)
{
    std::vector<float> padded(spectrumSize);
    std::ranges::copy(left, padded.end() - pieceSize);
    const Spectrum error = spectrumOf(padded, spectrumSize);
    for (size_t bin = 0; bin < binCount; ++bin) {
        const float power = std::norm(error[bin]) + silence;
        m_left[bin] = std::max(power, std::lerp(m_left[bin], power, 0.3f));
    }
    const Powers doubt = this->doubt();
    const Powers steps = stepsFor(doubt);

    // Nobody knows at first how loud the speaker is, or whether it is heard at all.
    m_mostLeft = std::max(m_mostLeft * 0.999f, std::reduce(m_left.begin(), m_left.end()));
    const float kept = std::reduce(doubt.begin(), doubt.end()) > 2 * m_mostLeft ? 0.9f : 1;

    for (size_t piece = 0; piece < pieceCount; ++piece) {
        const Spectrum& played = m_played[piece];
        Spectrum& weights = m_weights[piece];
        Powers& uncertainty = m_uncertainty[piece];
        const auto ofSpeech = std::span(weights).first(binCount / 3);
        const float usual = powerOf(ofSpeech) / float(ofSpeech.size());
        for (size_t bin = 0; bin < binCount; ++bin) {
            const float gain = uncertainty[bin] * steps[bin];
            weights[bin] += gain * std::conj(played[bin]) * error[bin];
            uncertainty[bin] *=
                kept * (1 - newsInPiece * partOfPiece * gain * std::norm(played[bin]));
            uncertainty[bin] += change * (std::norm(weights[bin]) + usual + silence);
        }
    }

    // Each part must stay within its 10 ms. It is enough to see to that now and then.
    for (size_t i = 0; i < trimmedAtOnce; ++i) {
        Spectrum& weights = m_weights[m_nextTrimmed++ % pieceCount];
        const std::vector<float> part = soundOf(weights);
        weights = spectrumOf(std::span(part).first(pieceSize), spectrumSize);
    }
}

void EchoPath::distrust()
{
    m_uncertainty.assign(directPieces, Powers(binCount, firstUncertainty));
    while (m_uncertainty.size() < pieceCount)
        m_uncertainty.emplace_back(binCount, laterUncertainty * m_uncertainty.back().front());
}

std::vector<float> EchoPath::response() const
{
    std::vector<float> response;
    for (const Spectrum& weights : m_weights) {
        const std::vector<float> part = soundOf(weights);
        response.insert(response.end(), part.begin(), part.begin() + pieceSize);
    }
    return response;
}

// How much of the echo may be left in this piece.
EchoPath::Powers EchoPath::doubt() const
{
    Powers doubt(binCount);
    for (size_t piece = 0; piece < pieceCount; ++piece) {
        const Spectrum& played = m_played[piece];
        const Powers& uncertainty = m_uncertainty[piece];
        for (size_t bin = 0; bin < binCount; ++bin)
            doubt[bin] += partOfPiece * uncertainty[bin] * std::norm(played[bin]);
    }
    return doubt;
}

EchoPath::Powers EchoPath::stepsFor(const Powers& doubt) const
{
    Powers powers(binCount);
    std::ranges::transform(doubt, m_left, powers.begin(), std::plus());
    for (size_t bin = 1; bin < binCount; ++bin)
        powers[bin] = std::max(powers[bin], spill * powers[bin - 1]);
    for (size_t bin = binCount - 1; bin > 0; --bin)
        powers[bin - 1] = std::max(powers[bin - 1], spill * powers[bin]);
    for (float& power : powers) power = 0.8f / power;
    return powers;
}
