#pragma once

#include <QtGlobal>

#include <limits>

// The next number of a count that began elsewhere, in a stored record or in a text that somebody
// typed, and may stand at the largest number already.
inline qint64 numberAfter(qint64 number)
{
    return number == std::numeric_limits<qint64>::max() ? number : number + 1;
}
