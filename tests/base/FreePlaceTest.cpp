#include "base/FreePlace.h"

#include <gtest/gtest.h>

TEST(FreePlace, IsTheNearestThatLiesInTheRoom)
{
    const QRect wanted(400, 100, 200, 100);
    const struct {
        const char* name;
        std::vector<QRect> taken;
        std::optional<QPoint> corner;
    } cases[] = {
        {"nothing there", {QRect()}, wanted.topLeft()},
        {"edge to edge", {{600, 100, 50, 50}}, wanted.topLeft()},
        {"below", {{300, 0, 400, 120}}, QPoint(400, 128)},
        {"beside", {{580, 0, 300, 600}}, QPoint(372, 100)},
        {"above is nearer, but off the screen", {{0, 90, 1000, 300}}, QPoint(400, 398)},
        {"past two", {{0, 0, 1000, 250}, {0, 250, 700, 350}}, QPoint(708, 258)},
        {"no room", {{100, 50, 800, 500}}, std::nullopt},
    };
    for (const auto& [name, taken, corner] : cases) {
        const auto place = freePlaceNear(wanted, taken, {0, 0, 1000, 600});
        EXPECT_EQ(place, corner ? std::optional(QRect(*corner, wanted.size())) : std::nullopt)
            << name;
    }
}
