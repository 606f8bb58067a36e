#include "AdaptiveBarWindow.h"

#include "AdaptiveBarDisplays.h"
#include "bar/control/AdaptiveBarAnswers.h"

#include <QGuiApplication>
#include <QScreen>

using Handle = AdaptiveBarWebDragOverlay::Handle;

AdaptiveBarWindow::AdaptiveBarWindow(const Services& services)
    : m_manager(services.manager)
    , m_textHeight(pageTextHeight())
    , m_drag({.begin = [this] { beginDrag(); },
          .move = [this](QPoint offset) { drag(offset); },
          .end = [this] { endDrag(); }})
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
    cardOverlay().onClick = [this] { m_manager.change(setMinimizedTextCollapsed, false); };
    m_glide.setDuration(280);
    m_glide.setEasingCurve(QEasingCurve::OutCubic);
    QObject::connect(&m_glide, &QVariantAnimation::valueChanged, &m_context,
        [this](const QVariant& corner) { moveCardTo(corner.toPoint()); });
    watchScreens();

    m_observations = {services.engine.compositor().isRunning.observe(
                          [this](bool isRunning) { m_sideControls.setHasRim(isRunning); }),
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
    if (state.position.isVisible != last.isVisible) return last.isVisible ? hide() : show();
    const bool isMoved = state.position.normalizedPosition != last.normalizedPosition
        || state.position.screenID != last.screenID;
    if (isMoved && last.isVisible)
        settle(state.position.shouldAnimatePositionChange ? Glide::Allowed : Glide::Never);
}

void AdaptiveBarWindow::show()
{
    // What changed meanwhile must not be seen to change.
    applyShape(panelSize(m_manager.state(), m_textHeight));
    m_content.page().sendNow();
    m_card.show();
    showCompanions();
}

void AdaptiveBarWindow::hide()
{
    m_drag.cancel();
    m_glide.stop();
    m_card.hide();
    showCompanions();
}

void AdaptiveBarWindow::applyShape(QSize cardSize)
{
    const AdaptiveBarState& state = m_manager.state();
    const bool isExpanded =
        state.content.mode != AdaptiveBarMode::Minimized && !shouldShowSessionEndSurface(state);
    const Shape shape{.cardSize = cardSize,
        .strip = isExpanded ? Strip::Shown : Strip::Hidden,
        .hasSideControls = showsSideControls(state),
        .isFolded = isCollapsedMinimizedBar(state) && !shouldShowSessionEndSurface(state)};
    if (shape == m_shape) return;
    m_shape = shape;
    settle();
    showCompanions();
    cardOverlay().setHandle(shape.isFolded ? Handle::Everything : Handle::UpperEdge);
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
void AdaptiveBarWindow::settle(Glide glide)
{
    const AdaptiveBarPositionModel& position = m_manager.state().position;
    const auto screen = barScreen(position, m_screens);
    if (!screen) return;
    const QPointF place = locationOf(position.normalizedPosition, screen->visibleFrame);
    const AdaptiveBarFrames frames =
        framesAt(place, m_shape.cardSize, m_shape.strip, screen->visibleFrame);

    // The pointer holds the card by its upper edge.
    if (m_drag.isMoving()) return arrange(movedTo(frames, m_frames.card.topLeft()));
    m_glide.stop();
    if (glide == Glide::Never) return arrange(frames);
    m_glide.setStartValue(m_frames.card.topLeft());
    m_glide.setEndValue(frames.card.topLeft());
    m_glide.start();
}

void AdaptiveBarWindow::arrange(const AdaptiveBarFrames& frames)
{
    m_frames = frames;
    m_strip.setPanelGeometry(frames.strip);
    m_sideControls.setPanelGeometry(frames.sideControls);
    // Takes the small bar's place before the card leaves it.
    if (m_card.isVisible() && m_shape.strip == Strip::Shown) showStrip();
    m_card.setPanelGeometry(frames.card);
}

void AdaptiveBarWindow::moveCardTo(QPoint corner) { arrange(movedTo(m_frames, corner)); }

void AdaptiveBarWindow::watchScreens()
{
    // In a later turn: Qt and the window manager move the windows of a screen that goes, too.
    const auto changed = [this] {
        later(&m_context, [this] {
            m_screens = connectedBarScreens();
            settle();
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
    m_draggedFrom = m_frames.card.topLeft();
    m_manager.change([](AdaptiveBarState& state) { state.content.isDragging = true; });
    showSnapGuide();
}

void AdaptiveBarWindow::drag(QPoint offset)
{
    moveCardTo(m_draggedFrom + offset);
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
    settle(); // also where that is the place it came from
}

// On the screen that the bar has come to.
void AdaptiveBarWindow::showSnapGuide()
{
    const auto screen = screenBelow(m_frames.card, m_screens);
    if (!screen || (m_snapGuide.isVisible() && m_snapGuide.geometry() == screen->visibleFrame))
        return;
    m_snapGuide.showOn(screen->visibleFrame);
    m_card.raise();
    m_strip.raise();
    m_sideControls.raise();
}
