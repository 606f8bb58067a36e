#include "AdaptiveBarWindow.h"

#include "AdaptiveBarDisplays.h"
#include "bar/control/AdaptiveBarAnswers.h"
#include "platform/WindowHints.h"

#include <QGuiApplication>
#include <QScreen>

using Handle = AdaptiveBarWebDragOverlay::Handle;

static constexpr std::chrono::milliseconds untilLetGo(150);

AdaptiveBarWindow::AdaptiveBarWindow(const Services& services)
    : m_manager(services.manager)
    , m_textHeight(pageTextHeight())
    , m_drag({.begin = [this] { beginDrag(); },
          .move = [this](QPoint offset) { drag(offset); },
          .end = [this] { endDrag(); }})
    , m_letGo(services.clock, [this] { letGo(); })
    , m_content(services.manager, services.engine, m_textHeight, services.appearance,
          services.clock, [this](QSize cardSize) { applyShape(cardSize); })
    , m_menu(services.manager, services.appearance, services.clock)
    , m_snapGuide(services.palette)
    , m_card(services.engine, "adaptive-bar", m_content.page(),
          std::make_unique<AdaptiveBarWebDragOverlay>(m_drag, Handle::UpperEdge))
    , m_strip(services.engine, "adaptive-bar-menu", m_menu.page(),
          std::make_unique<AdaptiveBarWebDragOverlay>(m_drag, Handle::DeclaredRegions))
    , m_sideControls(
          services.palette, [this] { m_manager.toggleExpandOrMinimize(); },
          [this] { m_manager.closeFromSideControl(); })
    , m_keyboards{&m_strip.leaveKeyboardToOthers(), &m_card.leaveKeyboardToOthers(),
          &m_sideControls.keyboard()}
{
    for (std::size_t each = 0; each < m_keyboards.size(); ++each)
        m_keyboards[each]->onLeft = [this, each](auto reason) { passKeyboardOn(each, reason); };
    cardOverlay().onClick = [this](QPoint place) {
        if (m_shape.handle == Handle::Everything)
            m_manager.change(setMinimizedTextCollapsed, false);
        else
            m_card.host().click(place);
    };
    m_glide.setDuration(280);
    m_glide.setEasingCurve(QEasingCurve::OutCubic);
    m_glide.setStartValue(0.0);
    m_glide.setEndValue(1.0);
    QObject::connect(
        &m_glide, &QVariantAnimation::valueChanged, &m_context, [this](const QVariant& progress) {
            arrange(between(m_glidesFrom, m_glidesTo, progress.toDouble()));
        });
    watchScreens();

    m_observations = {services.engine.compositor().isRunning.observe(
                          [this](bool isRunning) { m_sideControls.setHasRim(isRunning); }),
        m_inUse.fullScreen.observe([this](auto window) {
            for (PanelWindow* each :
                std::initializer_list<PanelWindow*>{&m_card, &m_strip, &m_sideControls})
                each->setFullScreenWindow(window);
        }),
        m_inUse.active.observeChanges([this](auto window) {
            for (BorrowedKeyboard* keyboard : m_keyboards)
                keyboard->returnUnasked(window, m_inUse.lastOther());
        }),
        services.appearance.mode.observeChanges([this](auto) { m_sideControls.update(); }),
        m_manager.state.observe([this](const AdaptiveBarState& state) { follow(state); })};
}

void AdaptiveBarWindow::setOpacity(double opacity)
{
    m_card.setOpacity(opacity);
    m_strip.setOpacity(opacity);
    m_sideControls.setOpacity(opacity);
}

void AdaptiveBarWindow::follow(const AdaptiveBarState& state)
{
    const AdaptiveBarPositionModel last = std::exchange(m_position, state.position);
    m_sideControls.follow(state);
    followWaysToStart(state.liveControl.isLiveStartChooserPresented && state.position.isVisible);
    if (state.position.isVisible != last.isVisible) return last.isVisible ? hide() : show();
    const bool isMoved = state.position.normalizedPosition != last.normalizedPosition
        || state.position.screenID != last.screenID;
    if (isMoved && last.isVisible)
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
        m_clicksElsewhere.emplace([this] {
            m_hasKeyboardForWays = false; // it goes where the click went
            later(&m_context, [this] { m_manager.dismissLiveStartChooser(); });
        });
    } else {
        m_clicksElsewhere.reset();
        if (std::exchange(m_hasKeyboardForWays, false)) keyboard.giveBack();
    }
}

void AdaptiveBarWindow::show()
{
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

void AdaptiveBarWindow::applyShape(QSize cardSize)
{
    const AdaptiveBarState& state = m_manager.state();
    const bool isExpanded =
        state.content.mode != AdaptiveBarMode::Minimized && !shouldShowSessionEndSurface(state);
    const Shape shape{.cardSize = cardSize,
        .strip = isExpanded ? Strip::Shown : Strip::Hidden,
        .hasSideControls = showsSideControls(state),
        .handle = handleOf(state)};
    if (shape == m_shape) return;
    m_shape = shape;
    settle(Move::HeldByPointer);
    showCompanions();
    cardOverlay().setHandle(shape.handle);
    if (shouldShowSessionEndSurface(state)) raise(); // a panel may not hide one of the answers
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
            card->enter(Qt::OtherFocusReason, keyboard); // has what comes next
    hasStrip ? showStrip() : m_strip.hide();
    m_sideControls.setVisible(hasSideControls);
}

// To the next window that can be seen, which may be the same.
void AdaptiveBarWindow::passKeyboardOn(std::size_t from, Qt::FocusReason reason)
{
    const std::size_t count = m_keyboards.size();
    const std::size_t step = reason == Qt::BacktabFocusReason ? count - 1 : 1;
    std::size_t next = from;
    do next = (next + step) % count;
    while (next != from && !m_keyboards[next]->isVisible());
    m_keyboards[next]->enter(reason, m_keyboards[from]);
}

void AdaptiveBarWindow::showStrip()
{
    if (m_strip.isVisible()) return;
    m_menu.page().sendNow();
    m_strip.showBelow(m_card);
}

// To where the state has the bar.
void AdaptiveBarWindow::settle(Move move)
{
    const AdaptiveBarPositionModel& position = m_manager.state().position;
    const auto screen = barScreen(position, m_screens);
    if (!screen) return;
    const QPointF place = locationOf(position.normalizedPosition, screen->visibleFrame);
    AdaptiveBarFrames frames =
        framesAt(place, m_shape.cardSize, m_shape.strip, screen->visibleFrame);
    if (isMenuAboveLine(m_manager.state())) frames.sideControls.moveBottom(frames.card.bottom());

    // The pointer holds the card by its upper edge.
    if (m_drag.isMoving()) return arrange(movedTo(frames, m_frames.card.topLeft()));
    m_glide.stop();
    m_letGo.cancel();
    if (move == Move::Gliding) return glideTo(frames);
    if (move == Move::AtOnce || !isBelowPointer()) return arrange(frames);
    const bool isSmall = m_manager.state().content.mode == AdaptiveBarMode::Minimized;
    const AdaptiveBarFrames held = heldBelow(QCursor::pos(), m_frames, frames, m_shape.strip,
        isSmall ? smallBarUnfolding(position) : Unfolding::Downwards, screen->visibleFrame);
    arrange(held);
    if (held != frames) m_letGo.schedule(untilLetGo);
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
    if (isBelowPointer())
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
}

void AdaptiveBarWindow::watchScreens()
{
    // In a later turn: Qt and the window manager move the windows of a screen that goes, too.
    const auto changed = [this] {
        later(&m_context, [this] {
            m_screens = connectedBarScreens();
            settle(Move::AtOnce);
        });
    };
    const auto watch = [this, changed](QScreen* screen) {
        QObject::connect(screen, &QScreen::availableGeometryChanged, &m_context, changed);
    };
    m_screens = connectedBarScreens();
    for (QScreen* screen : QGuiApplication::screens()) watch(screen);
    QObject::connect(qGuiApp, &QGuiApplication::screenAdded, &m_context, [=](QScreen* screen) {
        watch(screen);
        changed();
    });
    QObject::connect(qGuiApp, &QGuiApplication::screenRemoved, &m_context, changed);
    QObject::connect(qGuiApp, &QGuiApplication::primaryScreenChanged, &m_context, changed);
}

void AdaptiveBarWindow::beginDrag()
{
    m_glide.stop();
    m_letGo.cancel();
    m_draggedFrom = pixelsOf(m_frames.card.topLeft(), *m_card.screen());
    m_manager.change([](AdaptiveBarState& state) { state.content.isDragging = true; });
    showSnapGuide();
}

static const QScreen& screenWith(QPoint pixel, const QScreen& otherwise)
{
    for (const QScreen* screen : QGuiApplication::screens()) {
        const QRect area = screen->geometry();
        if (QRect(area.topLeft(), area.size() * screen->devicePixelRatio()).contains(pixel))
            return *screen;
    }
    return otherwise;
}

void AdaptiveBarWindow::drag(QPoint offset)
{
    const QPoint corner = m_draggedFrom + offset;
    const QSize size = m_frames.card.size() * m_card.devicePixelRatio();
    const QScreen& screen = screenWith(QRect(corner, size).center(), *m_card.screen());
    m_frames = movedTo(m_frames, pointOf(corner, screen));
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
    m_manager.updatePositionFromWindowFrame(place, *screen);
    settle(Move::AtOnce); // also where that is the place it came from
}

// On the screen that the bar has come to.
void AdaptiveBarWindow::showSnapGuide()
{
    const auto screen = screenBelow(m_frames.card, m_screens);
    if (!screen || (m_snapGuide.isVisible() && m_snapGuide.geometry() == screen->visibleFrame))
        return;
    m_snapGuide.showOn(screen->visibleFrame);
    raise();
}

void AdaptiveBarWindow::raise()
{
    m_card.raise();
    m_strip.raise();
    m_sideControls.raise();
}
