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
    std::vector<QRect> shown;
    for (const auto& panel : m_panels)
        if (panel && panel->isVisible() && (type != QEvent::Hide || panel != watched))
            shown.push_back(panel->panelGeometry());
    if (shown != panels()) panels.set(std::move(shown));
    return false;
}
