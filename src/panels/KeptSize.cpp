#include "KeptSize.h"

#include "PanelPlacement.h"
#include "platform/Pointer.h"

#include <QGuiApplication>
#include <QScreen>

KeptSize::KeptSize(PanelWindow& window) : m_window(window)
{
    // A moment later: Qt and the window manager move the window, too.
    m_restoring.setInterval(std::chrono::milliseconds(100));
    m_restoring.callOnTimeout([this] { restore(); });
    connect(qGuiApp, &QGuiApplication::screenRemoved, this, [this] { m_restoring.start(); });
    window.installEventFilter(this);
}

void KeptSize::setGeometry(const QRect& panel)
{
    m_size = panel.size();
    m_window.setPanelGeometry(panel);
}

bool KeptSize::eventFilter(QObject*, QEvent* event)
{
    if (event->type() == QEvent::Move || mayTellScale(*event)) {
        const double before = std::exchange(m_scale, m_window.devicePixelRatio());
        // While a window opens, Qt may tell a new scale with a place at which it never was.
        if (before != 0 && before != m_scale && m_window.isSettled()) m_restoring.start();
    } else if (event->type() == QEvent::WindowStateChange && isEnlarged()) {
        m_restoring.start(); // openbox minds no limits
    }
    return false;
}

void KeptSize::restore()
{
    // xfwm4 and KWin miss it while they move the window. openbox tells its place only
    // afterwards, and until then it would be put back to where it was taken.
    if (std::exchange(m_wasMoved, isPointerButtonHeld()) || m_wasMoved) return;
    m_restoring.stop();
    if (!m_window.isVisible()) return;
    if (isEnlarged()) return m_window.setWindowState(Qt::WindowNoState);
    const QRect panel = m_window.panelGeometry();
    QRect screen = screenOf(panel);
    screen.setSize(sizeOn(screen, screen.size())); // its last point may lie half beyond it
    m_window.setPanelGeometry(movedInto(screen, {panel.topLeft(), sizeOn(screen, m_size)}));
}
