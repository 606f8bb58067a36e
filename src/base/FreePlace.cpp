#include "FreePlace.h"

#include <algorithm>

std::optional<QRect> freePlaceNear(
    const QRect& wanted, const std::vector<QRect>& taken, const QRect& room)
{
    const auto isFree = [&](const QRect& place) {
        return std::ranges::none_of(taken, [&](auto& each) { return each.intersects(place); });
    };
    if (isFree(wanted)) return wanted;

    constexpr int gap = 8;
    std::vector lefts{wanted.left()};
    std::vector tops{wanted.top()};
    for (const QRect& each : taken) {
        lefts.insert(lefts.end(), {each.right() + 1 + gap, each.left() - gap - wanted.width()});
        tops.insert(tops.end(), {each.bottom() + 1 + gap, each.top() - gap - wanted.height()});
    }
    const auto distance = [&](const QRect& place) {
        return (place.topLeft() - wanted.topLeft()).manhattanLength();
    };
    std::optional<QRect> nearest;
    for (const int left : lefts)
        for (const int top : tops) {
            const QRect place({left, top}, wanted.size());
            if (!room.contains(place) || !isFree(place)) continue;
            if (!nearest || distance(place) < distance(*nearest)) nearest = place;
        }
    return nearest;
}
