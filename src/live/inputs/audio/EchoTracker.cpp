#include "EchoTracker.h"

#include <algorithm>
#include <array>
#include <numbers>
#include <numeric>
#include <tuple>
#include <utility>

namespace {

// In samples
constexpr size_t pieceSize = EchoPath::pieceSize;
constexpr int millisecond = EchoPath::sampleRate / 1000;
constexpr int longestLatency = 1000 * millisecond;
constexpr int lead = 15 * millisecond; // of the path, before the first of the echo
constexpr size_t usualAhead = 40 * millisecond; // known of what is played, before it is needed
constexpr size_t mostAhead = 100 * millisecond;
constexpr double fastestCreep = 3; // a sound server that catches up plays a hundredth faster

// Where the echo is looked for
constexpr int earliest = 100 * millisecond; // before the latency told
constexpr int delayCount = 380 * millisecond;
constexpr size_t shortestCompared = 4 * pieceSize;
constexpr size_t longestCompared = 10 * pieceSize;
constexpr size_t searchSize = 16384;
static_assert(EchoPath::pieceCount * pieceSize + delayCount + longestCompared <= searchSize);

constexpr float clippedLevel = 0.97f;
constexpr float quietestRoom = 1e-7f; // energy of two pieces
constexpr float audible = 1e-8f; // power of what is played
constexpr int signsOfJump = 3;
constexpr int signsOfAnotherRoom = 12;

float product(std::span<const float> one, std::span<const float> other)
{
    return std::inner_product(one.begin(), one.end(), other.begin(), 0.0f);
}

float energyOf(std::span<const float> sound) { return product(sound, sound); }

int lostPiecesAfter(int signs) { return 4 + 3 * signs; }

// Also between two samples. Silence follows the last.
float sampleAt(std::span<const float> sound, double place)
{
    constexpr size_t reach = 8, steps = 256;
    static const auto weights = [] {
        std::array<std::array<float, 2 * reach>, steps> result;
        for (size_t step = 0; step < steps; ++step)
            for (size_t tap = 0; tap < 2 * reach; ++tap) {
                const double distance = double(tap + 1) - reach - (double(step) + 0.5) / steps;
                const double angle = std::numbers::pi * distance;
                result[step][tap] =
                    float(std::sin(angle) / angle * std::pow(std::cos(angle / reach / 2), 2));
            }
        return result;
    }();
    const auto step = size_t(place * steps);
    const size_t first = step / steps + 1 - reach;
    if (first + 2 * reach > sound.size()) return 0;
    return product(weights[step % steps], sound.subspan(first));
}

struct Match {
    double common; // with the part
    double energy; // of the sound there
};

// How `part` matches `sound` at each delay, the first being where both end together.
std::vector<Match> matchesOf(
    std::span<const float> part, std::span<const float> sound, Spectrum ofSound)
{
    const Spectrum ofPart = spectrumOf(part, searchSize);
    for (size_t bin = 0; bin < ofSound.size(); ++bin) ofSound[bin] *= std::conj(ofPart[bin]);
    const std::vector<float> common = soundOf(ofSound);
    std::vector<Match> matches;
    matches.reserve(delayCount);
    double energy = energyOf(sound.last(part.size()));
    for (size_t start = searchSize - part.size(); matches.size() < delayCount; --start) {
        matches.push_back({common[start], std::max(energy, 0.0)});
        const double added = sound[start - 1], dropped = sound[start - 1 + part.size()];
        energy += added * added - dropped * dropped;
    }
    return matches;
}

}

void EchoTracker::addPlayed(std::span<const float> samples)
{
    for (const float sample : samples)
        m_played.push_back(sample - emphasis * std::exchange(m_lastPlayedSample, sample));
    // Without a microphone nobody takes them. No speaker is sent more than a second ahead.
    constexpr size_t limit = history + EchoPath::sampleRate;
    if (m_played.size() > limit) m_played.erase(m_played.begin(), m_played.end() - limit);
}

void EchoTracker::keepPace()
{
    const size_t ahead = m_played.size() - history;
    if (ahead > mostAhead)
        m_played.erase(m_played.begin(), m_played.begin() + ptrdiff_t(ahead - usualAhead));
}

void EchoTracker::hear(
    std::span<const float> captured, std::chrono::microseconds deviceLatency, bool isVoicePlaying)
{
    m_isVoicePlaying = isVoicePlaying;
    advance(deviceLatency);
    take(captured);
    if (!mayHaveEcho()) {
        m_playedPower = 0;
        m_foretold.assign(pieceSize, 0);
        m_left = m_heard;
        m_amissPieces = 0;
        return;
    }
    const std::vector<float> voice = played(m_delay, EchoPath::spectrumSize);
    m_path.play(voice);
    foretell();
    for (const auto& [last, piece] :
        {std::tie(m_lastHeard, m_heard), std::tie(m_lastLeft, m_left)}) {
        last.resize(longestCompared);
        std::ranges::copy(piece, std::shift_left(last.begin(), last.end(), pieceSize));
    }
    m_playedPower = energyOf(voice) / EchoPath::spectrumSize;
    judge(m_playedPower > audible);
    if (m_amissPieces > 0 && m_amissPieces % 2 == 0) search();
    followCreep();
    m_path.learn(m_left);
}

std::vector<float> EchoTracker::lastPlayed() const
{
    return {m_played.begin() + history - pieceSize, m_played.begin() + history};
}

void EchoTracker::rewind(size_t pieceCount)
{
    m_played.assign(history, 0);
    m_silentPieces = echoPieces;
    m_signs = m_lostPieces = m_timesEchoWasLeft = 0;
    m_likeness.clear();
    moveTo(std::clamp(m_delay - m_creep * double(pieceCount), delayAt(-lead), delayAt(delayCount)));
}

void EchoTracker::hearAgain(std::span<const float> played, std::span<const float> captured)
{
    m_played.insert(m_played.end(), played.begin(), played.end());
    hear(captured, std::chrono::microseconds(m_latency * 1000 / millisecond));
}

bool EchoTracker::wasSteady() const { return m_timesEchoWasLeft < signsOfAnotherRoom; }

void EchoTracker::advance(std::chrono::microseconds deviceLatency)
{
    m_played.erase(m_played.begin(), m_played.begin() + pieceSize);
    // Silence where nothing was sent, or where the microphone's clock is faster.
    if (m_played.size() < history) m_played.resize(history + (mayHaveEcho() ? usualAhead : 0));

    // It is told a little different each time.
    const auto latency =
        int(std::min<long>(deviceLatency.count() * millisecond / 1000, longestLatency));
    if (std::abs(latency - m_latency) > 40 * millisecond) {
        m_latency = latency;
        moveTo(latency - lead);
    }
    const auto sent =
        std::span(m_played).subspan(history - pieceSize - size_t(std::max(m_delay, 0.0)));
    const bool isSilent = std::ranges::all_of(sent, [](float sample) { return sample == 0; });
    m_silentPieces = isSilent ? std::min(m_silentPieces + 1, echoPieces) : 0;
}

void EchoTracker::take(std::span<const float> captured)
{
    const size_t step = captured.size() / pieceSize;
    m_heard.resize(pieceSize);
    m_isClipped.assign(pieceSize + 1, false);
    for (size_t i = 0; i < pieceSize; ++i) {
        float sample = 0;
        for (const float part : captured.subspan(i * step, step)) {
            if (!std::isfinite(part)) continue; // it would never be forgotten
            sample += part / float(step);
            if (std::abs(part) > clippedLevel) m_isClipped[i] = m_isClipped[i + 1] = true;
        }
        m_heard[i] = sample - emphasis * std::exchange(m_lastHeardSample, sample);
    }
}

// The samples that end so long before this piece does, at the microphone's pace.
std::vector<float> EchoTracker::played(double delay, size_t count) const
{
    std::vector<float> samples(count);
    for (size_t i = 0; i < count; ++i) {
        const auto before = double(count - i);
        const double delayThen = delay - m_creep * (before / pieceSize - 0.5);
        samples[i] = sampleAt(m_played, history - before - delayThen);
    }
    return samples;
}

void EchoTracker::foretell()
{
    m_foretold = m_path.foretell();
    m_left.resize(pieceSize);
    for (size_t i = 0; i < pieceSize; ++i)
        m_left[i] = m_isClipped[i] ? 0 : m_heard[i] - m_foretold[i];
}

// Compares what is left with what a known room would leave.
void EchoTracker::judge(bool isVoice)
{
    const auto lastHeard = std::span(m_lastHeard).last(2 * pieceSize);
    const auto lastLeft = std::span(m_lastLeft).last(2 * pieceSize);
    const float heard = energyOf(lastHeard);
    const float left = energyOf(lastLeft);
    const float rise = knowsRoom() ? 1.001f : 1.01f; // a film may go on without a pause
    m_noise = std::max(std::min(rise * m_noise, heard), quietestRoom);
    m_recentHeard = std::max(0.9f * m_recentHeard, heard);
    m_recentLeft = std::max(0.9f * m_recentLeft, left);
    m_lostPieces = std::max(m_lostPieces - 1, 0);

    if (left > faint() && left > 0.1f * heard) {
        ++m_amissPieces;
        if (isVoice && m_toLearn > 1) --m_toLearn;
        // Somebody who speaks only adds to the foretold echo. After a jump it is missing.
        const float found = heard - product(lastHeard, lastLeft);
        const float foretold = left - heard + 2 * found;
        const bool isMissing = foretold > 0.3f * heard && found < 0.4f * foretold;
        if (isMissing) m_lostPieces = std::max(m_lostPieces, 3);
        return;
    }
    m_amissPieces = 0;
    if (!isVoice) return;
    m_toLearn = std::max(m_toLearn - 5, 0);
    m_signs = std::max(m_signs - 1, 0);
    m_lostPieces = std::min(m_lostPieces, lostPiecesAfter(m_signs));
    for (float& likeness : m_likeness) likeness *= 0.9f;
}

// The energy of two pieces that tells nothing.
float EchoTracker::faint() const { return 4 * m_noise; }

// For the echo in what is left. If there is none, somebody speaks.
void EchoTracker::search()
{
    std::vector<float> voice = played(m_latency - earliest, searchSize);
    if (const auto better = betterDelay(spectrumOf(voice, searchSize))) {
        jumpTo(*better);
        addSigns(signsOfJump);
    } else if (const auto delay = delayOfLeft(std::move(voice))) {
        addSigns(1);
        if (m_signs >= signsOfAnotherRoom) relearnAt(*delay);
    }
}

// At which the known room explains far better what is heard.
std::optional<double> EchoTracker::betterDelay(const Spectrum& played) const
{
    const size_t count = size_t(std::min(m_amissPieces, 6)) * pieceSize;
    const auto heard = std::span(m_lastHeard).last(count);
    if (count < shortestCompared || energyOf(heard) < 3 * faint()) return {};
    Spectrum echo = spectrumOf(m_path.response(), searchSize);
    for (size_t bin = 0; bin < echo.size(); ++bin) echo[bin] *= played[bin];
    const auto matches = matchesOf(heard, soundOf(echo), echo);

    const auto explained = [](const Match& match) { return 2 * match.common - match.energy; };
    const auto best =
        std::ranges::max_element(matches.begin() + 1, matches.end() - 1, {}, explained);
    // The top of a parabola through the best and its neighbours
    const double before = explained(best[-1]), at = explained(*best), after = explained(best[1]);
    const double beside =
        std::clamp((after - before) / (4 * at - 2 * (before + after) + 1e-20), -0.5, 0.5);
    const double rest = energyOf(heard) - at - (after - before) * beside / 4;
    if (rest >= 0.4f * std::min(energyOf(heard), energyOf(std::span(m_lastLeft).last(count))))
        return {};
    return delayAt(double(best - matches.begin()) + beside);
}

// At which what is left is like what was played: the speaker was switched on, turned up or moved.
std::optional<double> EchoTracker::delayOfLeft(std::vector<float> played)
{
    const size_t count =
        std::clamp(size_t(m_amissPieces) * pieceSize, shortestCompared, longestCompared);
    std::vector<float> left(m_lastLeft.end() - std::ptrdiff_t(count), m_lastLeft.end());
    // Any two voices are alike in their deepest tones, so these are taken out of both.
    const float deep =
        0.95f * product(std::span(left).subspan(1), left) / (energyOf(left) + 1e-12f);
    for (auto* sound : {&left, &played}) {
        float last = sound->front();
        for (float& sample : *sound) sample -= deep * std::exchange(last, sample);
    }
    const auto matches = matchesOf(left, played, spectrumOf(played, searchSize));
    const double energy = energyOf(left) + 1e-12;
    const auto likenessAt = [&](size_t place) {
        return float(matches[place].common / std::sqrt((matches[place].energy + 1e-5) * energy));
    };

    // A person is like the voice by chance, now at this delay and now at that.
    float most = 0;
    size_t lasting = 0;
    m_likeness.resize(delayCount);
    for (size_t place = 0; place < delayCount; ++place) {
        const float likeness = likenessAt(place);
        most = std::max(most, std::abs(likeness));
        m_likeness[place] += 0.1f * (likeness - m_likeness[place]);
        if (std::abs(m_likeness[place]) > std::abs(m_likeness[lasting])) lasting = place;
    }
    const bool isVeryLike = most * most > 0.3f * std::sqrt(float(longestCompared) / float(count));
    const bool staysLike =
        std::abs(m_likeness[lasting]) > 0.16f && std::abs(likenessAt(lasting)) > 0.2f;
    if (!isVeryLike && !staysLike) return {};
    return delayAt(double(lasting));
}

// For a place among the matches of a search.
double EchoTracker::delayAt(double place) const
{
    return m_latency - earliest + place * (1 - m_creep / pieceSize);
}

void EchoTracker::addSigns(int count)
{
    m_signs += count;
    m_timesEchoWasLeft = std::min(m_timesEchoWasLeft + 1, signsOfAnotherRoom);
    m_lostPieces = std::max(m_lostPieces, lostPiecesAfter(m_signs - 1));
}

void EchoTracker::jumpTo(double delay)
{
    // One small jump after another is a creep.
    const double step = (delay - m_delay) / std::max(m_piecesSinceJump, 1);
    if (m_piecesSinceJump < 60 && std::abs(step) < 2) m_creep += step / 2;
    m_piecesSinceJump = m_amissPieces = 0;
    std::ranges::fill(m_lastLeft, 0.0f);
    m_likeness.clear();
    moveTo(delay);
    foretell();
}

void EchoTracker::relearnAt(double delay)
{
    m_signs = signsOfJump;
    const bool isOfUse = m_recentLeft < 0.4f * m_recentHeard; // then only a reflection was found
    if (isOfUse || (delay > m_delay + 2 * millisecond && delay < m_delay + 3 * lead)) {
        m_path.distrust();
        m_toLearn = std::max(m_toLearn, wholeRoom * 2 / 5);
        return;
    }
    m_path = {};
    m_toLearn = wholeRoom;
    m_creep = 0;
    moveTo(delay - lead);
    foretell();
}

void EchoTracker::moveTo(double delay)
{
    m_delay = delay;
    for (size_t piece = EchoPath::pieceCount; piece-- > 0;)
        m_path.play(played(delay + double(piece) * (pieceSize - m_creep), EchoPath::spectrumSize));
}

// An echo that comes a little late leaves its own slope. Where more is left, that says less.
void EchoTracker::followCreep()
{
    std::vector<float> slope(pieceSize);
    for (size_t i = 1; i + 1 < pieceSize; ++i)
        slope[i] = (m_foretold[i - 1] - m_foretold[i + 1]) / 2;
    const float caution = isLost() ? 0.3f : 3;
    const float late =
        product(slope, m_left) / (energyOf(slope) + caution * energyOf(m_left) + 1e-9f);
    m_creep = std::clamp(m_creep + 0.015 * late, -fastestCreep, fastestCreep);
    m_delay = std::clamp(m_delay + m_creep + 0.2 * late, delayAt(-lead), delayAt(delayCount));
    m_piecesSinceJump = std::min(m_piecesSinceJump + 1, 1000);
}
