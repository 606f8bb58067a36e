#pragma once

#include "AdaptiveBarScreen.h"
#include "AdaptiveBarState.h"
#include "base/Settings.h"

#include <QRect>

// Where the bar is. Its place is the centre of the small bar, stored as a fraction of the screen's
// visible frame. A larger form of the bar keeps the edge that is nearer to the screen's edge, so
// that a growing card stays where it is read, and the small bar returns to where it was.

QPointF locationOf(QPointF normalizedPosition, const QRectF& visibleFrame);
QPointF normalizedPositionOf(QPointF location, const QRectF& visibleFrame);

// The screen the bar belongs to; none when there are no screens.
std::optional<AdaptiveBarScreen> barScreen(
    const AdaptiveBarPositionModel& position, const AdaptiveBarScreens& screens);

// The screen that somebody has dragged the card to.
std::optional<AdaptiveBarScreen> screenBelow(const QRect& card, const AdaptiveBarScreens& screens);

// What an earlier run has stored, as far as it can be read.
void restoreSavedBarPosition(AdaptiveBarPositionModel& position, const Settings& settings,
    const AdaptiveBarScreens& screens);
void persistBarPosition(const AdaptiveBarPositionModel& position, Settings& settings);

enum class Movement { Animated, AtOnce };
void centerOnScreen(
    AdaptiveBarState& state, const std::optional<AdaptiveBarScreen>& screen, Movement movement);
// The user has moved the bar.
void updatePositionFromWindowFrame(
    AdaptiveBarState& state, QPointF place, const AdaptiveBarScreen& screen);
void updatePointerAttachmentSide(AdaptiveBarState& state, double placeX);

// The windows. The strip stands above the card, the side controls beside it.
struct AdaptiveBarFrames {
    QRect card;
    QRect strip;
    QRect sideControls;

    bool operator==(const AdaptiveBarFrames&) const = default;
};

enum class Strip { Shown, Hidden };

QRect wholeBar(const AdaptiveBarFrames& frames, Strip strip);
QSize largestCard(Strip strip, const QRectF& visibleFrame);
// All of the bar lies in the visible frame, and a card that is too large for it is made smaller.
AdaptiveBarFrames framesAt(QPointF place, QSize cardSize, Strip strip, const QRectF& visibleFrame);
// The same with the card's upper left corner elsewhere.
AdaptiveBarFrames movedTo(const AdaptiveBarFrames& frames, QPoint cardCorner);
// The same as near as can be where it covers none of the panels; none where there is no such room.
std::optional<AdaptiveBarFrames> clearOf(const std::vector<QRect>& panels,
    const AdaptiveBarFrames& frames, Strip strip, const QRectF& visibleFrame);
// On the way from one place to another, of the same sizes
AdaptiveBarFrames between(
    const AdaptiveBarFrames& from, const AdaptiveBarFrames& to, double progress);
// To which side of its line the small bar unfolds
enum class Unfolding { Downwards, Upwards };
Unfolding smallBarUnfolding(const AdaptiveBarPositionModel& position);
// Whether the ways to start stand above the line
bool isMenuAboveLine(const AdaptiveBarState& state);
// The bar that is to stand at `next`, while somebody has the pointer over it at `last`: what is
// below the pointer stays there, as far as the bar then lies in the visible frame.
AdaptiveBarFrames heldBelow(QPoint pointer, const AdaptiveBarFrames& last,
    const AdaptiveBarFrames& next, Strip strip, Unfolding unfolding, const QRectF& visibleFrame);
// Whether the pointer is over the bar or between its windows.
bool isOver(const AdaptiveBarFrames& frames, Strip strip, QPoint pointer);
// The place at which a bar that was moved to this card's frame would stand by itself.
QPointF placeOf(const QRect& card, Strip strip, const QRectF& visibleFrame);

// The nine places to which the bar snaps, in the order of AdaptiveBarAnchor.
std::array<QPointF, 9> anchorPlaces(const QRectF& visibleFrame);
std::optional<AdaptiveBarAnchor> anchorNear(QPointF place, const QRectF& visibleFrame);
