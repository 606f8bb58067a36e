#include "Panel.h"

#include "PanelPlacement.h"

#include <QGuiApplication>
#include <QScreen>

Panel::Panel(WebPanelEngine& engine, QString surface, WebPanelActionHandler& page)
    : m_engine(engine)
    , m_surface(std::move(surface))
    , m_page(page)
{
    // In a later turn: Qt and the window manager move the windows of a screen that goes, too.
    QObject::connect(qGuiApp, &QGuiApplication::screenRemoved, &m_context,
        [this] { later(&m_context, [this] { moveOntoScreen(); }); });
}

void Panel::moveOntoScreen()
{
    if (isVisible()) m_window->setPanelGeometry(movedInto(screenOf(geometry()), geometry()));
}

void Panel::show(const QRect& geometry)
{
    if (!m_window) m_window = std::make_unique<WebPanelWindow>(m_engine, m_surface, m_page);
    m_window->setPanelGeometry(geometry);
    m_window->show();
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
    retire(std::move(m_window));
}

void Panel::setGeometry(const QRect& geometry)
{
    if (m_window) m_window->setPanelGeometry(geometry);
}
