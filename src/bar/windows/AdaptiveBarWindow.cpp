#include "AdaptiveBarWindow.h"

#include "AdaptiveBarDisplays.h"
#include "bar/control/AdaptiveBarAnswers.h"
#include "platform/WindowHints.h"
#include "webpanel/WholePixels.h"

#include <QGuiApplication>
#include <QScreen>
#include <QWindow>

using Handle = AdaptiveBarWebDragOverlay::Handle;

static constexpr std::chrono::milliseconds untilLetGo(150);
// Some task bars follow their screen a moment later, and nobody tells.
static constexpr std::chrono::seconds untilTaskBarsSettle(2);

AdaptiveBarWindow::AdaptiveBarWindow(const Services& services, AdaptiveBarFolding& folding)
    : m_manager(services.manager)
    , m_folding(folding)
    , m_places(services.engine.places())
    , m_isScreenLocked(services.isScreenLocked)
    , m_textHeight(pageTextHeight())
    , m_drag({.begin = [this] { beginDrag(); },
          .move = [this](QPoint offset) { drag(offset); },
          .end = [this] { endDrag(); }})
    , m_letGo(services.clock, [this] { letGo(); })
    , m_lookAgain(services.clock,
          [this] {
              if (m_screens != connectedBarScreens()) followScreens();
          })
    , m_content(services.manager, services.engine, m_textHeight, services.appearance,
          services.clock, [this](QSize cardSize) { return applyShape(cardSize); })
    , m_menu(services.manager, services.appearance, services.clock)
    , m_snapGuide(services.palette)
    , m_card(services.engine, "adaptive-bar", m_content.page(),
          std::make_unique<AdaptiveBarWebDragOverlay>(m_drag, Handle::UpperEdge))
    , m_strip(services.engine, "adaptive-bar-menu", m_menu.page(),
          std::make_unique<AdaptiveBarWebDragOverlay>(m_drag, Handle::DeclaredRegions))
    , m_sideControls(
          services.palette, [this] { toggleSize(); }, [this] { m_manager.closeFromSideControl(); })
    , m_keyboards{&m_strip.leaveKeyboardToOthers(), &m_card.leaveKeyboardToOthers(),
          &m_sideControls.keyboard()}
{
    for (std::size_t each = 0; each < m_keyboards.size(); ++each)
        m_keyboards[each]->onLeft = [this, each](auto reason) { passKeyboardOn(each, reason); };
    for (QWidget* window : std::initializer_list<QWidget*>{&m_strip, &m_card, &m_sideControls}) {
        window->winId(); // in this order the card lies above the shadow of the strip
        window->windowHandle()->installEventFilter(this);
    }
    cardOverlay().onClick = [this](QPoint place) {
        if (m_shape.handle != Handle::Everything) return m_card.host().click(place);
        m_manager.change(setMinimizedTextCollapsed, false);
        // Who has folded the bar over a question types on.
        if (m_manager.state().content.isMinimizedTextPromptVisible) m_keyboards[1]->take();
    };
    m_glide.setDuration(280);
    m_glide.setEasingCurve(QEasingCurve::OutCubic);
    m_glide.setStartValue(0.0);
    m_glide.setEndValue(1.0);
    connect(&m_glide, &QVariantAnimation::valueChanged, this, [this](const QVariant& progress) {
        arrange(between(m_glidesFrom, m_glidesTo, progress.toDouble()));
    });
    watchScreens();

    m_observations = {services.engine.compositor().isRunning.observe(
                          [this](bool isRunning) { m_sideControls.setHasRim(isRunning); }),
        m_places.panels.observeChanges([this](const auto&) { followPanels(); }),
        m_isScreenLocked.observeChanges([this](bool) { follow(m_manager.state()); }),
        services.appearance.mode.observeChanges([this](auto) { m_sideControls.update(); }),
        m_manager.state.observe([this](const AdaptiveBarState& state) { follow(state); })};
}

void AdaptiveBarWindow::setOpacity(double opacity)
{
    m_card.setOpacity(opacity);
    m_strip.setOpacity(opacity);
    m_sideControls.setOpacity(opacity);
}

bool AdaptiveBarWindow::eventFilter(QObject* window, QEvent* event)
{
    const bool isClick = event->type() == QEvent::MouseButtonPress
        || event->type() == QEvent::TouchBegin || event->type() == QEvent::TabletPress;
    if (isClick || event->type() == QEvent::KeyPress) m_folding.noteUse();
    if (isClick) m_letGo.schedule(untilLetGo);
    if (isClick && window == m_strip.windowHandle()) m_card.host().deselect();
    return false;
}

void AdaptiveBarWindow::follow(const AdaptiveBarState& state)
{
    const AdaptiveBarPositionModel last = std::exchange(m_position, state.position);
    // Some desktops would draw it over their lock screen.
    m_position.isVisible &= !m_isScreenLocked();
    m_sideControls.follow(state);
    if (m_position.isVisible != last.isVisible) last.isVisible ? hide() : show();
    followWaysToStart(state.liveControl.isLiveStartChooserPresented && m_position.isVisible);
    const bool isMoved = state.position.normalizedPosition != last.normalizedPosition
        || state.position.screenID != last.screenID;
    if (isMoved && last.isVisible && m_position.isVisible)
        settle(state.position.shouldAnimatePositionChange ? Move::Gliding : Move::AtOnce);
}

// They close like any menu, by Escape and by a click elsewhere.
void AdaptiveBarWindow::followWaysToStart(bool isOpen)
{
    if (isOpen == m_clicksElsewhere.has_value()) return;
    BorrowedKeyboard& keyboard = *m_keyboards[1];
    if (isOpen) {
        m_hasKeyboardForWays = !keyboard.isTaken();
        keyboard.take();
        m_clicksElsewhere.emplace([this, &keyboard] {
            if (std::exchange(m_hasKeyboardForWays, false)) keyboard.giveBackAfterClick();
            later(this, [this] { m_manager.dismissLiveStartChooser(); });
        });
    } else {
        m_clicksElsewhere.reset();
        if (std::exchange(m_hasKeyboardForWays, false)) keyboard.giveBack();
    }
}

// Who makes it small in the middle of typing goes on in the window behind.
void AdaptiveBarWindow::toggleSize()
{
    if (m_manager.state().content.mode != AdaptiveBarMode::Minimized) m_card.leaveKeyboard();
    m_manager.toggleExpandOrMinimize();
}

void AdaptiveBarWindow::show()
{
    m_screens = connectedBarScreens(); // not each task bar that has come meanwhile was told of
    // What changed meanwhile must not be seen to change.
    applyShape(panelSize(m_manager.state(), m_textHeight));
    settle(Move::AtOnce); // it may have been moved, too
    m_content.page().sendNow();
    m_card.show();
    showCompanions();
}

void AdaptiveBarWindow::hide()
{
    m_drag.cancel();
    m_glide.stop();
    m_letGo.cancel();
    m_card.hide();
    showCompanions();
}

static Handle handleOf(const AdaptiveBarState& state)
{
    if (state.content.mode != AdaptiveBarMode::Minimized || shouldShowSessionEndSurface(state))
        return Handle::UpperEdge;
    return isCollapsedMinimizedBar(state) ? Handle::Everything : Handle::SmallBar;
}

QSize AdaptiveBarWindow::applyShape(QSize cardSize)
{
    const AdaptiveBarState& state = m_manager.state();
    const Strip strip = isOpenCard(state) ? Strip::Shown : Strip::Hidden;
    const double scale = m_card.devicePixelRatio();
    cardSize = wholePixels(cardSize, scale);
    if (const auto screen = barScreen(state.position, m_screens))
        cardSize = cardSize.boundedTo(
            wholePixels(largestCard(strip, screen->visibleFrame), scale, Rounding::Down));
    const Shape shape{.cardSize = cardSize,
        .strip = strip,
        .hasSideControls = showsSideControls(state),
        .isEndOfSession = shouldShowSessionEndSurface(state),
        .handle = handleOf(state)};
    if (shape == m_shape) return cardSize;
    // Of a question that is answered nothing has to stay below the pointer.
    const bool isAnswered = std::exchange(m_shape, shape).isEndOfSession && !shape.isEndOfSession;
    settle(isAnswered ? Move::HomeBelowPointer : Move::HeldByPointer);
    showCompanions();
    cardOverlay().setHandle(shape.handle);
    return cardSize;
}

AdaptiveBarWebDragOverlay& AdaptiveBarWindow::cardOverlay()
{
    return static_cast<AdaptiveBarWebDragOverlay&>(m_card.host().dragOverlay());
}

void AdaptiveBarWindow::showCompanions()
{
    const bool isVisible = m_card.isVisible();
    const bool hasStrip = isVisible && m_shape.strip == Strip::Shown;
    const bool hasSideControls = isVisible && m_shape.hasSideControls;
    const auto& [strip, card, sideControls] = m_keyboards;
    for (const auto& [keyboard, stays] :
        {std::pair(strip, hasStrip), {sideControls, hasSideControls}})
        if (isVisible && !stays && keyboard->isTaken())
            card->enter(Qt::OtherFocusReason); // has what comes next
    hasStrip ? showStrip() : m_strip.hide();
    m_sideControls.setVisible(hasSideControls);
    tellPlace();
}

// To the next window that can be seen, which may be the same.
void AdaptiveBarWindow::passKeyboardOn(std::size_t from, Qt::FocusReason reason)
{
    const std::size_t count = m_keyboards.size();
    const std::size_t step = reason == Qt::BacktabFocusReason ? count - 1 : 1;
    std::size_t next = from;
    do next = (next + step) % count;
    while (next != from && !m_keyboards[next]->isVisible());
    m_keyboards[next]->enter(reason);
}

void AdaptiveBarWindow::showStrip()
{
    if (m_strip.isVisible()) return;
    m_menu.page().sendNow();
    m_strip.show();
}

// To where the state has the bar.
void AdaptiveBarWindow::settle(Move move)
{
    const AdaptiveBarPositionModel& position = m_manager.state().position;
    const auto screen = barScreen(position, m_screens);
    if (!screen) return;
    const AdaptiveBarFrames frames = framesAtItsPlace(screen->visibleFrame);

    // The pointer holds the card by its upper edge.
    if (m_drag.isMoving()) return arrange(movedTo(frames, m_frames.card.topLeft()));
    m_glide.stop();
    const QPoint pointer = QCursor::pos();
    const bool isHeld = move == Move::HeldByPointer
        || (move == Move::HomeBelowPointer && !isOver(frames, m_shape.strip, pointer));
    if (isHeld && m_letGo.isPending() && isBelowPointer()) {
        const bool isSmall = m_manager.state().content.mode == AdaptiveBarMode::Minimized;
        arrange(heldBelow(pointer, m_frames, frames, m_shape.strip,
            isSmall ? smallBarUnfolding(position) : Unfolding::Downwards, screen->visibleFrame));
        m_awaitsPointer =
            shouldShowSessionEndSurface(m_manager.state()) && !m_frames.card.contains(pointer);
        return;
    }
    m_letGo.cancel();
    m_awaitsPointer = false;
    const bool glides = move == Move::Gliding && frames != m_frames && m_card.windowOpacity() > 0
        && !WebPanelEngine::isMotionReduced();
    glides ? glideTo(frames) : arrange(frames);
}

// A panel that a click on the bar has opened would get the second click: it waits until the pointer
// leaves. What another program has newly put below the bar doesn't.
void AdaptiveBarWindow::followPanels()
{
    m_isPutDownByUser = false;
    const QRegion last = std::exchange(m_inFront, m_places.inFront());
    const bool isNewlyInTheWay =
        m_inFront.intersects(m_places.bar) && !last.intersects(m_places.bar);
    if (m_card.isVisible() && (isNewlyInTheWay || !m_letGo.isPending())) settle(Move::Gliding);
}

// Or as near to it as the panels let it.
AdaptiveBarFrames AdaptiveBarWindow::framesAtItsPlace(const QRectF& visibleFrame) const
{
    const AdaptiveBarState& state = m_manager.state();
    const auto at = [&](QPointF place) {
        AdaptiveBarFrames frames = framesAt(
            locationOf(place, visibleFrame), m_shape.cardSize, m_shape.strip, visibleFrame);
        if (isMenuAboveLine(state)) frames.sideControls.moveBottom(frames.card.bottom());
        return frames;
    };
    const AdaptiveBarFrames frames = at(state.position.normalizedPosition);
    if (m_isPutDownByUser) return frames;
    if (const auto clear = clearOf(m_places.panels(), frames, m_shape.strip, visibleFrame))
        return *clear;
    // An open card folds. In the lower right corner the others cover neither a panel's head nor its
    // buttons.
    return m_shape.strip == Strip::Shown ? frames : at({1, 0});
}

void AdaptiveBarWindow::glideTo(const AdaptiveBarFrames& frames)
{
    m_glidesFrom = m_frames;
    m_glidesTo = frames;
    m_glide.start();
}

bool AdaptiveBarWindow::isBelowPointer() const
{
    return m_card.isVisible()
        && isOver(m_frames, m_strip.isVisible() ? Strip::Shown : Strip::Hidden, QCursor::pos());
}

void AdaptiveBarWindow::letGo()
{
    if (m_frames.card.contains(QCursor::pos())) m_awaitsPointer = false;
    if (m_awaitsPointer || isBelowPointer())
        m_letGo.schedule(untilLetGo);
    else
        settle(Move::Gliding);
}

void AdaptiveBarWindow::arrange(const AdaptiveBarFrames& frames)
{
    m_frames = frames;
    // A strip that is about to hide stays where it is.
    if (m_shape.strip == Strip::Shown) m_strip.setPanelGeometry(frames.strip);
    m_sideControls.setPanelGeometry(frames.sideControls);
    // Takes the small bar's place before the card leaves it.
    if (m_card.isVisible() && m_shape.strip == Strip::Shown) showStrip();
    m_card.setPanelGeometry(frames.card);
    tellPlace();
}

void AdaptiveBarWindow::tellPlace()
{
    m_places.bar = m_card.isVisible() ? wholeBar(m_frames, m_shape.strip) : QRect();
}

void AdaptiveBarWindow::watchScreens()
{
    // In a later turn: Qt moves the windows of a screen that goes, too.
    const auto changed = [this] {
        later(this, [this] { followScreens(); });
        m_lookAgain.schedule(untilTaskBarsSettle);
    };
    const auto watch = [this, changed](QScreen* screen) {
        connect(screen, &QScreen::availableGeometryChanged, this, changed);
        connect(screen, &QScreen::logicalDotsPerInchChanged, this, changed);
    };
    m_screens = connectedBarScreens();
    for (QScreen* screen : QGuiApplication::screens()) watch(screen);
    connect(qGuiApp, &QGuiApplication::screenAdded, this, [=](QScreen* screen) {
        watch(screen);
        changed();
    });
    connect(qGuiApp, &QGuiApplication::screenRemoved, this, changed);
    connect(qGuiApp, &QGuiApplication::primaryScreenChanged, this, changed);
}

void AdaptiveBarWindow::followScreens()
{
    m_screens = connectedBarScreens();
    settle(Move::AtOnce);
    m_content.page().stateChanged(); // the card may have more room, or less
}

void AdaptiveBarWindow::beginDrag()
{
    m_glide.stop();
    m_letGo.cancel();
    m_draggedFrom = pixelsOf(m_frames.card.topLeft(), *m_card.screen());
    m_manager.change([](AdaptiveBarState& state) { state.content.isDragging = true; });
    showSnapGuide();
}

void AdaptiveBarWindow::drag(QPoint offset)
{
    const QPoint corner = m_draggedFrom + offset;
    const QSize size = m_frames.card.size() * m_card.devicePixelRatio();
    const QScreen& screen = screenWith(QRect(corner, size).center(), *m_card.screen());
    m_frames = movedTo(m_frames, pointOf(corner, screen));
    if (const auto below = screenBelow(m_frames.card, m_screens)) {
        const int tooHigh =
            int(below->visibleFrame.top()) - wholeBar(m_frames, m_shape.strip).top();
        m_frames = movedTo(m_frames, m_frames.card.topLeft() + QPoint(0, std::max(tooHigh, 0)));
    }
    m_card.movePanel(m_frames.card.topLeft(), screen);
    m_strip.movePanel(m_frames.strip.topLeft(), screen);
    m_sideControls.movePanel(m_frames.sideControls.topLeft(), screen);
    showSnapGuide();
}

void AdaptiveBarWindow::endDrag()
{
    m_snapGuide.hide();
    m_manager.change([](AdaptiveBarState& state) { state.content.isDragging = false; });
    const auto screen = screenBelow(m_frames.card, m_screens);
    if (!screen) return;
    QPointF place = placeOf(m_frames.card, m_shape.strip, screen->visibleFrame);
    if (const auto anchor = anchorNear(place, screen->visibleFrame))
        place = anchorPlaces(screen->visibleFrame)[std::size_t(*anchor)];
    m_isPutDownByUser = true;
    m_manager.updatePositionFromWindowFrame(place, *screen);
    settle(Move::AtOnce); // also where that is the place it came from
    m_content.page().stateChanged(); // on another screen the card may have more room, or less
}

// On the screen that the bar has come to.
void AdaptiveBarWindow::showSnapGuide()
{
    if (const auto screen = screenBelow(m_frames.card, m_screens))
        m_snapGuide.showOn(screen->visibleFrame, wholeBar(m_frames, m_shape.strip));
}
