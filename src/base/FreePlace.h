#pragma once

#include <QRect>

#include <optional>
#include <vector>

// `wanted` if it overlaps nothing that is taken, else the nearest place of its size within `room`
// that keeps a small gap. None where there is no such place.
std::optional<QRect> freePlaceNear(
    const QRect& wanted, const std::vector<QRect>& taken, const QRect& room);
