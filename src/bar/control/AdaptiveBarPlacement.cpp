#include "AdaptiveBarPlacement.h"

#include "app/UserDefaultsKeyCatalog.h"
#include "base/FreePlace.h"

#include <QLineF>

namespace {

constexpr double screenMargin = 8;
constexpr double gap = 8; // between the bar's windows
constexpr QSizeF smallBar(300, 48);
constexpr QSizeF sideControls(28, 48);
constexpr double stripHeight = 46;
constexpr double besideCard = gap + sideControls.width();

// Where the whole bar may stand.
QRectF roomIn(const QRectF& visibleFrame)
{
    return visibleFrame.adjusted(screenMargin, screenMargin, -screenMargin, -screenMargin);
}

double aboveCard(Strip strip) { return strip == Strip::Shown ? stripHeight + gap : 0; }

double fraction(double value)
{
    return value > 0 ? std::min(value, 1.0) : 0; // also for what is no number
}

std::optional<double> storedNumber(const Json& position, const char* key)
{
    const auto found = position.find(key);
    if (found == position.end()) return std::nullopt;
    if (found->is_number()) return found->get<double>();
    if (!found->is_string()) return std::nullopt;
    const auto text = fromJson<QString>(*found);
    bool isNumber = false;
    const double number = text.toDouble(&isNumber);
    return isNumber && text == text.trimmed() ? std::optional(number) : std::nullopt;
}

const AdaptiveBarScreen* screenNumbered(
    std::optional<quint32> number, const AdaptiveBarScreens& screens)
{
    const auto found = std::ranges::find(screens, number, &AdaptiveBarScreen::number);
    return found == screens.end() ? nullptr : &*found;
}

bool isAlreadyPositioned(const AdaptiveBarPositionModel& position,
    const std::optional<AdaptiveBarScreen>& screen, QPointF wanted)
{
    if (screen && position.screenID && position.screenID != screen->number) return false;
    const auto distance = [](QPointF from, QPointF to) { return QLineF(from, to).length(); };
    if (!screen || screen->visibleFrame.isEmpty())
        return distance(position.normalizedPosition, wanted) < 0.01;
    return distance(locationOf(position.normalizedPosition, screen->visibleFrame),
               locationOf(wanted, screen->visibleFrame))
        < 8;
}

}

QPointF locationOf(QPointF normalizedPosition, const QRectF& visibleFrame)
{
    return {visibleFrame.left() + normalizedPosition.x() * visibleFrame.width(),
        visibleFrame.bottom() - normalizedPosition.y() * visibleFrame.height()};
}

QPointF normalizedPositionOf(QPointF location, const QRectF& visibleFrame)
{
    return {fraction((location.x() - visibleFrame.left()) / visibleFrame.width()),
        fraction((visibleFrame.bottom() - location.y()) / visibleFrame.height())};
}

std::optional<AdaptiveBarScreen> barScreen(
    const AdaptiveBarPositionModel& position, const AdaptiveBarScreens& screens)
{
    if (const auto* screen = screenNumbered(position.screenID, screens)) return *screen;
    return screens.empty() ? std::nullopt : std::optional(screens.front());
}

std::optional<AdaptiveBarScreen> screenBelow(const QRect& card, const AdaptiveBarScreens& screens)
{
    const auto distance = [center = QRectF(card).center()](const AdaptiveBarScreen& screen) {
        const QRectF& frame = screen.visibleFrame;
        const QPointF nearest(std::clamp(center.x(), frame.left(), frame.right()),
            std::clamp(center.y(), frame.top(), frame.bottom()));
        return QLineF(center, nearest).length();
    };
    const auto found = std::ranges::min_element(screens, {}, distance);
    return found == screens.end() ? std::nullopt : std::optional(*found);
}

void restoreSavedBarPosition(
    AdaptiveBarPositionModel& position, const Settings& settings, const AdaptiveBarScreens& screens)
{
    if (const auto stored =
            settings.value<Json>(UserDefaultsKeyCatalog::AdaptiveBarNormalizedPosition);
        stored && stored->is_object()) {
        const auto x = storedNumber(*stored, "x");
        const auto y = storedNumber(*stored, "y");
        if (x && y) position.normalizedPosition = {fraction(*x), fraction(*y)};
    }
    position.screenID = settings.value<quint32>(UserDefaultsKeyCatalog::AdaptiveBarScreenID);
    const auto screen = barScreen(position, screens);
    position.screenID = screen ? std::optional(screen->number) : std::nullopt;
}

void persistBarPosition(const AdaptiveBarPositionModel& position, Settings& settings)
{
    settings.set(UserDefaultsKeyCatalog::AdaptiveBarNormalizedPosition,
        Json{{"x", position.normalizedPosition.x()}, {"y", position.normalizedPosition.y()}});
    if (position.screenID)
        settings.set(UserDefaultsKeyCatalog::AdaptiveBarScreenID, *position.screenID);
}

void centerOnScreen(
    AdaptiveBarState& state, const std::optional<AdaptiveBarScreen>& screen, Movement movement)
{
    constexpr QPointF center(0.5, 0.5);
    state.hasUserPlacedPanel = false;
    if (isAlreadyPositioned(state.position, screen, center)) return;
    state.position.shouldAnimatePositionChange = movement == Movement::Animated;
    state.position.normalizedPosition = center;
    state.position.screenID = screen ? std::optional(screen->number) : std::nullopt;
}

void updatePositionFromWindowFrame(
    AdaptiveBarState& state, QPointF place, const AdaptiveBarScreen& screen)
{
    state.position.shouldAnimatePositionChange = false; // it is there already
    state.hasUserPlacedPanel = true;
    state.position.screenID = screen.number;
    state.position.normalizedPosition = normalizedPositionOf(place, screen.visibleFrame);
    updatePointerAttachmentSide(state, place.x());
}

void updatePointerAttachmentSide(AdaptiveBarState& state, double placeX)
{
    const auto& target = state.position.dockedPointerTargetLocation;
    if (!target || state.content.mode == AdaptiveBarMode::Pointer) return;
    const double distance = target->x() - placeX;
    if (std::abs(distance) <= 8) return;
    state.position.pointerAttachmentSide = distance < 0 ? AdaptiveBarPointerAttachmentSide::Right
                                                        : AdaptiveBarPointerAttachmentSide::Left;
}

QRect wholeBar(const AdaptiveBarFrames& frames, Strip strip)
{
    const QRect bar = frames.card | frames.sideControls;
    return strip == Strip::Shown ? bar | frames.strip : bar;
}

QSize largestCard(Strip strip, const QRectF& visibleFrame)
{
    const QSizeF room = roomIn(visibleFrame).size() - QSizeF(besideCard, aboveCard(strip));
    return room.toSize().expandedTo({1, 1});
}

// Sideways the bar keeps its share of the free room on either side, whatever its width: at an edge
// it stays at the edge, and in the middle it stays in the middle.
AdaptiveBarFrames framesAt(QPointF place, QSize cardSize, Strip strip, const QRectF& visibleFrame)
{
    const QRectF room = roomIn(visibleFrame);
    const double above = aboveCard(strip);
    const QSizeF card = cardSize.boundedTo(largestCard(strip, visibleFrame));

    const double freeBesideSmallBar = room.width() - smallBar.width() - besideCard;
    const double share =
        fraction((place.x() - smallBar.width() / 2 - room.left()) / freeBesideSmallBar);
    const double left = room.left() + share * (room.width() - card.width() - besideCard);

    const double height = above + card.height();
    const double wantedTop = place.y() <= room.center().y()
        ? place.y() - smallBar.height() / 2
        : place.y() + smallBar.height() / 2 - height;
    const double top = std::max(std::min(wantedTop, room.bottom() - height), room.top());

    const QPointF corner(left, top + above);
    return {.card = QRect(corner.toPoint(), card.toSize()),
        .strip = QRect(QPointF(left, top).toPoint(), QSizeF(card.width(), stripHeight).toSize()),
        .sideControls =
            QRect(QPointF(left + card.width() + gap, corner.y()).toPoint(), sideControls.toSize())};
}

AdaptiveBarFrames movedTo(const AdaptiveBarFrames& frames, QPoint cardCorner)
{
    const QPoint offset = cardCorner - frames.card.topLeft();
    return {frames.card.translated(offset), frames.strip.translated(offset),
        frames.sideControls.translated(offset)};
}

std::optional<AdaptiveBarFrames> clearOf(const std::vector<QRect>& panels,
    const AdaptiveBarFrames& frames, Strip strip, const QRectF& visibleFrame)
{
    const QRect bar = wholeBar(frames, strip);
    const auto place = freePlaceNear(bar, panels, roomIn(visibleFrame).toRect());
    if (!place) return std::nullopt;
    return movedTo(frames, frames.card.topLeft() + place->topLeft() - bar.topLeft());
}

AdaptiveBarFrames between(
    const AdaptiveBarFrames& from, const AdaptiveBarFrames& to, double progress)
{
    const auto moved = [progress](const QRect& start, const QRect& end) {
        return QRect(start.topLeft() + (end.topLeft() - start.topLeft()) * progress, end.size());
    };
    return {moved(from.card, to.card), moved(from.strip, to.strip),
        moved(from.sideControls, to.sideControls)};
}

Unfolding smallBarUnfolding(const AdaptiveBarPositionModel& position)
{
    return position.normalizedPosition.y() < 0.5 ? Unfolding::Upwards : Unfolding::Downwards;
}

bool isMenuAboveLine(const AdaptiveBarState& state)
{
    return state.liveControl.isLiveStartChooserPresented
        && smallBarUnfolding(state.position) == Unfolding::Upwards;
}

AdaptiveBarFrames heldBelow(QPoint pointer, const AdaptiveBarFrames& last,
    const AdaptiveBarFrames& next, Strip strip, Unfolding unfolding, const QRectF& visibleFrame)
{
    const bool isOnControls = last.sideControls.contains(pointer);
    // What a folded bar consists of stands at the left end of the small bar's line.
    const bool isFolding = std::min(last.card.width(), next.card.width()) < smallBar.width();
    const int upperPart = std::max(last.card.height() / 2, int(smallBar.height()));
    const bool isOnUpperPart = (isFolding || unfolding == Unfolding::Downwards)
        && pointer.y() < last.card.top() + upperPart;
    const bool keepsLeftEdge = !isOnControls && (isFolding || pointer.x() < last.card.center().x());
    const QRect& from = isOnControls ? last.sideControls : last.card;
    const QRect& to = isOnControls ? next.sideControls : next.card;
    QPoint offset(keepsLeftEdge ? from.left() - to.left() : from.right() - to.right(),
        isOnControls || isOnUpperPart ? from.top() - to.top() : from.bottom() - to.bottom());
    // The card takes the place of a strip that goes.
    if (strip == Strip::Hidden && !isOnControls && pointer.y() < last.card.top())
        offset.setY(last.strip.top() - to.top());

    const QRect room = roomIn(visibleFrame).toRect();
    QRect bar = wholeBar(next, strip);
    const QPoint corner = bar.topLeft();
    bar.translate(offset);
    bar.moveRight(std::min(bar.right(), room.right()));
    bar.moveBottom(std::min(bar.bottom(), room.bottom()));
    bar.moveLeft(std::max(bar.left(), room.left()));
    bar.moveTop(std::max(bar.top(), room.top()));
    AdaptiveBarFrames held = movedTo(next, next.card.topLeft() + bar.topLeft() - corner);
    // These fit anywhere beside the bar.
    if (isOnControls)
        held.sideControls.moveTop(std::clamp(last.sideControls.top(), bar.top(),
            std::max(bar.top(), bar.bottom() + 1 - held.sideControls.height())));
    return held;
}

bool isOver(const AdaptiveBarFrames& frames, Strip strip, QPoint pointer)
{
    return wholeBar(frames, strip).contains(pointer);
}

QPointF placeOf(const QRect& card, Strip strip, const QRectF& visibleFrame)
{
    const QRectF room = roomIn(visibleFrame);
    const double share =
        fraction((card.x() - room.left()) / (room.width() - card.width() - besideCard));
    const double x =
        room.left() + smallBar.width() / 2 + share * (room.width() - smallBar.width() - besideCard);

    const double top = card.y() - aboveCard(strip);
    const double bottom = card.y() + card.height();
    const bool isNearerToTop = top - room.top() <= room.bottom() - bottom;
    const double y = isNearerToTop ? top + smallBar.height() / 2 : bottom - smallBar.height() / 2;
    const double edge = smallBar.height() / 2;
    return {x, std::max(std::min(y, room.bottom() - edge), room.top() + edge)};
}

std::array<QPointF, 9> anchorPlaces(const QRectF& visibleFrame)
{
    const QRectF room = roomIn(visibleFrame);
    const QSizeF half = smallBar / 2;
    const double columns[] = {
        room.left() + half.width(), room.center().x(), room.right() - besideCard - half.width()};
    const double rows[] = {
        room.top() + half.height(), room.center().y(), room.bottom() - half.height()};
    std::array<QPointF, 9> places;
    for (std::size_t index = 0; index < places.size(); ++index)
        places[index] = {columns[index % 3], rows[index / 3]};
    return places;
}

std::optional<AdaptiveBarAnchor> anchorNear(QPointF place, const QRectF& visibleFrame)
{
    constexpr double reach = 56;
    const auto places = anchorPlaces(visibleFrame);
    const auto distance = [place](QPointF anchor) { return QLineF(place, anchor).length(); };
    const auto nearest = std::ranges::min_element(places, {}, distance);
    if (distance(*nearest) > reach) return std::nullopt;
    return AdaptiveBarAnchor(nearest - places.begin());
}
