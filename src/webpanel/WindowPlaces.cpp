#include "WindowPlaces.h"

#include "PanelWindow.h"

#include <QEvent>

void WindowPlaces::addPanel(PanelWindow& window)
{
    std::erase(m_panels, nullptr);
    m_panels.emplace_back(&window);
    window.installEventFilter(this);
}

bool WindowPlaces::eventFilter(QObject* watched, QEvent* event)
{
    const QEvent::Type type = event->type();
    if (type != QEvent::Show && type != QEvent::Hide && type != QEvent::Move
        && type != QEvent::Resize)
        return false;
    m_shown.clear();
    for (const auto& panel : m_panels)
        if (panel && panel->isVisible() && (type != QEvent::Hide || panel != watched))
            m_shown.push_back(static_cast<const PanelWindow&>(*panel).panelGeometry());
    publish();
    return false;
}

void WindowPlaces::publish()
{
    std::vector<QRect> all = m_shown;
    all.insert(all.end(), m_inFront.areas().begin(), m_inFront.areas().end());
    if (all != panels()) panels.set(std::move(all));
}
