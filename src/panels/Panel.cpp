#include "Panel.h"

#include "PanelPlacement.h"
#include "bar/control/AdaptiveBarPlacement.h"
#include "base/FreePlace.h"

Panel::Panel(WebPanelEngine& engine, QString surface, WebPanelActionHandler& page)
    : m_engine(engine)
    , m_surface(std::move(surface))
    , m_page(page)
{
}

void Panel::show(const QRect& geometry)
{
    const QRect screen = screenOf(geometry);
    const AdaptiveBarFrames smallBar = framesAt({}, {360, 48}, Strip::Hidden, screen);
    QRect otherwise = geometry;
    // The bar would go to the lower right corner, and cover the buttons of a panel in the middle.
    if (!clearOf({geometry}, smallBar, Strip::Hidden, screen)) otherwise.moveLeft(screen.left());
    showExactlyAt(freePlaceNear(geometry, {m_engine.places().bar}, screen).value_or(otherwise));
}

void Panel::showExactlyAt(const QRect& geometry)
{
    if (!m_window) {
        m_window = std::make_unique<WebPanelWindow>(m_engine, m_surface, m_page);
        m_size.emplace(*m_window);
        m_engine.places().addPanel(*m_window);
    }
    setGeometry(geometry);
    m_window->showNormal();
    m_window->raise();
    m_window->activateWindow();
}

void Panel::hide()
{
    if (m_window) m_window->hide();
}

void Panel::close()
{
    if (!m_window) return;
    m_window->host().tearDown();
    m_window->hide();
    m_size.reset();
    retire(std::move(m_window));
}

void Panel::setGeometry(const QRect& geometry)
{
    if (m_size) m_size->setGeometry(geometry);
}
