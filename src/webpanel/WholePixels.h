#pragma once

#include <QSize>

#include <cmath>

// At 125 or 150 % not every length in points is one in pixels. The last row of such a window is
// painted by nobody, and its page has less room than it was promised.

enum class Rounding { Up, Down };

// The nearest length that is whole pixels on a screen of that scale. It differs by three points at
// most: at an odd scale it is the one among them that comes closest.
inline int wholePixels(int points, double scale, Rounding rounding = Rounding::Up)
{
    const auto rest = [scale](int length) {
        constexpr double inexact = 1e-6;
        return std::floor(std::fmod(std::abs(length) * scale + inexact, 1) * 1000);
    };
    int best = points;
    for (int away = 1; away <= 3; ++away) {
        const int other = rounding == Rounding::Up ? points + away : points - away;
        if (rest(other) < rest(best)) best = other;
    }
    return best;
}

inline QSize wholePixels(QSize points, double scale, Rounding rounding = Rounding::Up)
{
    return {wholePixels(points.width(), scale, rounding),
        wholePixels(points.height(), scale, rounding)};
}
