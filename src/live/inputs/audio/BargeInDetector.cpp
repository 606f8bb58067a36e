#include "BargeInDetector.h"

#include <algorithm>

namespace {
constexpr double momentSeconds = 0.12;
constexpr double speechLevel = 0.12;
constexpr double peakLevel = 0.18; // a steady sound doesn't reach it
constexpr double highestLevel = 0.2; // so that a keystroke or a knock alone isn't enough
}

double powerLevel(float rootMeanSquare) { return std::min(double(rootMeanSquare) * 8.0, 1.0); }

bool BargeInDetector::hears(double level, double seconds)
{
    m_recent.push_back({std::min(level, highestLevel), std::max(seconds, 0.0)});
    double duration = 0;
    double loudness = 0;
    for (const Sound& sound : m_recent) {
        duration += sound.seconds;
        loudness += sound.level * sound.seconds;
    }
    if (duration < momentSeconds) return false;
    for (; duration - m_recent.front().seconds >= momentSeconds; m_recent.pop_front()) {
        duration -= m_recent.front().seconds;
        loudness -= m_recent.front().level * m_recent.front().seconds;
    }
    return loudness >= speechLevel * duration
        && std::ranges::max(m_recent, {}, &Sound::level).level >= peakLevel;
}
