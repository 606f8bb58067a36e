#include "bar/control/AdaptiveBarPlacement.h"

#include "app/UserDefaultsKeyCatalog.h"

#include <gtest/gtest.h>

namespace {

using namespace UserDefaultsKeyCatalog;

const AdaptiveBarScreen left{7, QRectF(0, 0, 1280, 800)};
const AdaptiveBarScreen right{9, QRectF(1280, 100, 1920, 1052)};
const AdaptiveBarScreens both = {left, right};

constexpr QSize small(300, 48);
constexpr QSize folded(48, 48);
constexpr QSize card(520, 294);

AdaptiveBarPositionModel restored(const Json& position, const Json& screen)
{
    Settings settings;
    settings.set(AdaptiveBarNormalizedPosition, position);
    settings.set(AdaptiveBarScreenID, screen);
    AdaptiveBarPositionModel model;
    restoreSavedBarPosition(model, settings, both);
    return model;
}

}

TEST(AdaptiveBarPlacement, RestoresWhatCanBeRead)
{
    const struct {
        Json stored;
        QPointF position;
    } cases[] = {
        {{{"x", 0.25}, {"y", 1}}, {0.25, 1}},
        {{{"x", 1.7}, {"y", -0.2}}, {1, 0}},
        {{{"x", "0.25"}, {"y", 0.5}}, {0.25, 0.5}},
        {{{"x", "nan"}, {"y", 0.5}}, {0, 0.5}},
        {{{"x", " 0.25"}, {"y", 0.5}}, {0.5, 1}},
        {{{"x", 0.25}}, {0.5, 1}},
        {"broken", {0.5, 1}},
    };
    for (const auto& [stored, position] : cases)
        EXPECT_EQ(restored(stored, 9).normalizedPosition, position) << stored;

    EXPECT_EQ(restored({}, 9).screenID, 9);
    EXPECT_EQ(restored({}, 8).screenID, 7) << "unplugged: the main screen";
    EXPECT_EQ(restored({}, -9).screenID, 7);
}

TEST(AdaptiveBarPlacement, AMovedBarIsThereAgainAfterARestart)
{
    AdaptiveBarState state;
    updatePositionFromWindowFrame(state, {1280 + 480, 100 + 263}, right);
    EXPECT_EQ(state.position.normalizedPosition, QPointF(0.25, 0.75));
    EXPECT_TRUE(state.hasUserPlacedPanel);

    Settings settings;
    persistBarPosition(state.position, settings);
    AdaptiveBarPositionModel next;
    restoreSavedBarPosition(next, settings, both);
    EXPECT_EQ(next.normalizedPosition, state.position.normalizedPosition);
    EXPECT_EQ(next.screenID, 9);
}

TEST(AdaptiveBarPlacement, CentringMovesOnlyABarThatIsElsewhere)
{
    AdaptiveBarState state;
    state.position.screenID = 7;
    state.position.normalizedPosition = {0.5 + 7.0 / 1280, 0.5};
    state.hasUserPlacedPanel = true;
    const auto before = state.position;
    centerOnScreen(state, left, Movement::AtOnce);
    EXPECT_EQ(state.position, before);
    EXPECT_FALSE(state.hasUserPlacedPanel);

    centerOnScreen(state, right, Movement::AtOnce);
    EXPECT_EQ(state.position.screenID, 9);
    EXPECT_EQ(state.position.normalizedPosition, QPointF(0.5, 0.5));
    EXPECT_FALSE(state.position.shouldAnimatePositionChange);
}

TEST(AdaptiveBarPlacement, ADockedPointerHangsOnTheSideOfItsTarget)
{
    using enum AdaptiveBarPointerAttachmentSide;
    AdaptiveBarState state;
    state.position.dockedPointerTargetLocation = QPointF(500, 0);
    for (const auto& [x, side] :
        {std::pair(508.0, Right), {491.0, Left}, {508.0, Left}, {509.0, Right}}) {
        updatePointerAttachmentSide(state, x);
        EXPECT_EQ(state.position.pointerAttachmentSide, side) << x;
    }
}

TEST(AdaptiveBarPlacement, AllOfTheBarIsOnItsScreen)
{
    for (const auto& screen : {left, right, AdaptiveBarScreen{1, QRectF(0, 0, 400, 300)}}) {
        const QRect visible = screen.visibleFrame.toRect();
        for (const double x : {0.0, 0.3, 0.5, 1.0})
            for (const double y : {0.0, 0.4, 0.5, 1.0})
                for (const QSize size : {small, folded, card, QSize(520, 2000)}) {
                    const QPointF place = locationOf({x, y}, screen.visibleFrame);
                    const auto frames = framesAt(place, size, Strip::Shown, screen.visibleFrame);
                    EXPECT_TRUE(visible.contains(frames.card)) << x << ' ' << y;
                    EXPECT_TRUE(visible.contains(frames.strip)) << x << ' ' << y;
                    EXPECT_TRUE(visible.contains(frames.sideControls)) << x << ' ' << y;
                    EXPECT_EQ(frames.strip.bottom() + 9, frames.card.top());
                }
    }
}

TEST(AdaptiveBarPlacement, AGrowingCardKeepsTheEdgeThatIsNearerToTheScreens)
{
    const auto frame = [](double y, int height) {
        return framesAt({640, y}, {520, height}, Strip::Shown, left.visibleFrame);
    };
    EXPECT_EQ(frame(100, 200).card.topLeft(), frame(100, 300).card.topLeft());
    EXPECT_EQ(frame(700, 200).card.bottomLeft(), frame(700, 300).card.bottomLeft());
}

TEST(AdaptiveBarPlacement, WhatWasClickedStaysBelowThePointer)
{
    const QRectF& screen = left.visibleFrame;
    const auto at = [&](std::size_t anchor, QSize size, Strip strip) {
        return framesAt(anchorPlaces(screen)[anchor], size, strip, screen);
    };
    for (const std::size_t anchor : {0, 1, 4, 7, 8}) {
        const auto closed = at(anchor, small, Strip::Hidden);
        const auto open = at(anchor, card, Strip::Shown);
        const auto held = heldBelow(
            closed.sideControls.center(), closed, open, Strip::Shown, Unfolding::Downwards, screen);
        if (anchor != 0) // there is no room to the left
            EXPECT_EQ(held.sideControls, closed.sideControls) << anchor;
        EXPECT_TRUE(screen.toRect().contains(held.card | held.strip | held.sideControls));
        const auto closedAgain = heldBelow(
            open.sideControls.center(), open, closed, Strip::Hidden, Unfolding::Downwards, screen);
        EXPECT_EQ(closedAgain.sideControls, open.sideControls) << anchor;

        const auto foldedBar = heldBelow(closed.card.topLeft() + QPoint(20, 20), closed,
            at(anchor, folded, Strip::Hidden), Strip::Hidden, Unfolding::Downwards, screen);
        EXPECT_EQ(foldedBar.card.topLeft(), closed.card.topLeft()) << anchor;

        // The small bar with its menu
        const bool isLow = anchor > 5;
        const QPoint more = closed.card.bottomRight() - QPoint(20, 20);
        const auto menu = heldBelow(more, closed, at(anchor, {300, 260}, Strip::Hidden),
            Strip::Hidden, isLow ? Unfolding::Upwards : Unfolding::Downwards, screen);
        EXPECT_EQ(isLow ? menu.card.bottomLeft() : menu.card.topLeft(),
            isLow ? closed.card.bottomLeft() : closed.card.topLeft())
            << anchor;
    }
}

TEST(AdaptiveBarPlacement, AFoldedBarOpensAndFoldsWhereItStands)
{
    const QRectF& screen = left.visibleFrame;
    const auto at = [&](QSize size) { return framesAt({500, 600}, size, Strip::Hidden, screen); };
    const QPoint corner = at(folded).card.topLeft();
    for (const QSize open : {small, QSize(360, 94)}) // with a field below its line
        for (const auto unfolding : {Unfolding::Downwards, Unfolding::Upwards})
            for (const int x : {4, 24, 44}) {
                const QPoint pointer = corner + QPoint(x, 24);
                const auto opened =
                    heldBelow(pointer, at(folded), at(open), Strip::Hidden, unfolding, screen);
                EXPECT_EQ(opened.card.topLeft(), corner) << open.width() << ' ' << x;
                const auto closed =
                    heldBelow(pointer, opened, at(folded), Strip::Hidden, unfolding, screen);
                EXPECT_EQ(closed.card, at(folded).card) << open.width() << ' ' << x;
            }
}

TEST(AdaptiveBarPlacement, TheQuestionAfterEndTakesThePlaceOfTheStrip)
{
    const QRectF& screen = left.visibleFrame;
    for (const QPointF place : anchorPlaces(screen)) {
        const auto open = framesAt(place, card, Strip::Shown, screen);
        const auto question = framesAt(place, {520, 140}, Strip::Hidden, screen);
        const QPoint end = open.strip.topRight() + QPoint(-30, 20);
        EXPECT_EQ(heldBelow(end, open, question, Strip::Hidden, Unfolding::Downwards, screen)
                      .card.topLeft(),
            open.strip.topLeft());
    }
}

TEST(AdaptiveBarPlacement, AReleasedBarStaysInEveryForm)
{
    for (const auto& [size, strip] : {std::pair(small, Strip::Hidden), {folded, Strip::Hidden},
             {card, Strip::Shown}, {card, Strip::Hidden}})
        for (const QPoint corner :
            {QPoint(8, 62), QPoint(100, 90), QPoint(415, 300), QPoint(700, 430)}) {
            const QRect released(corner, size);
            const QPointF stored = normalizedPositionOf(
                placeOf(released, strip, left.visibleFrame), left.visibleFrame);
            const auto frames =
                framesAt(locationOf(stored, left.visibleFrame), size, strip, left.visibleFrame);
            EXPECT_EQ(frames.card.topLeft(), corner) << size.width();
        }
}

TEST(AdaptiveBarPlacement, SnapsToNinePlaces)
{
    const auto cornerAt = [](std::size_t anchor, QSize size) {
        return framesAt(
            anchorPlaces(left.visibleFrame)[anchor], size, Strip::Hidden, left.visibleFrame)
            .card.topLeft();
    };
    EXPECT_EQ(cornerAt(0, folded), QPoint(8, 8));
    EXPECT_EQ(cornerAt(4, small), QPoint(490, 376));
    EXPECT_EQ(cornerAt(8, card), QPoint(1280 - 8 - 36 - 520, 800 - 8 - 294));

    const auto near = [](double x, double y) { return anchorNear({x, y}, left.visibleFrame); };
    EXPECT_EQ(near(190, 50), AdaptiveBarAnchor::TopLeft);
    EXPECT_EQ(near(640, 740), AdaptiveBarAnchor::BottomCenter);
    EXPECT_EQ(near(400, 200), std::nullopt);
}
