#include "PanelWindow.h"

#include "platform/WindowHints.h"

#include <QWindow>

PanelWindow::PanelWindow()
{
    setWindowFlags(Qt::Tool | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint);
    setAttribute(Qt::WA_TranslucentBackground);
    setAttribute(Qt::WA_AlwaysShowToolTips); // the keyboard stays with other programs
    setWindowTitle("Quillfern"); // nobody sees it, but screen readers say it
}

void PanelWindow::setPanelGeometry(const QRect& panel)
{
    const QRect window = panel + rim();
    m_place = window.topLeft();
    setGeometry(window);
}

void PanelWindow::setOpacity(double opacity)
{
    setWindowOpacity(opacity);
    updateClickArea();
}

void PanelWindow::setHasRim(bool hasRim)
{
    const QRect panel = panelGeometry();
    m_hasRim = hasRim;
    setPanelGeometry(panel);
    update();
}

QMargins PanelWindow::rim() const
{
    constexpr int width = 16; // --margin of the pages' theme
    return m_hasRim ? QMargins(width, width, width, width) : QMargins();
}

void PanelWindow::showEvent(QShowEvent*)
{
    m_isSettled = false;
    showOnAllDesktops(*windowHandle());
}

bool PanelWindow::settle()
{
    if (std::exchange(m_isSettled, true)) return false;
    correctPosition(*windowHandle(), m_place);
    updateClickArea();
    return true;
}

// Clicks on the rim are meant for the windows that show through it.
void PanelWindow::updateClickArea()
{
    if (!windowHandle()) return;
    acceptClicksWithin(*windowHandle(), windowOpacity() > 0 ? panelArea() : QRect());
}
