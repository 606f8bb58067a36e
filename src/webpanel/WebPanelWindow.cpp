#include "WebPanelWindow.h"

#include "platform/WindowHints.h"

#include <QWindow>

WebPanelWindow::WebPanelWindow(WebPanelEngine& engine, const QString& surface,
    WebPanelActionHandler& actionHandler, std::unique_ptr<WindowDragRegionView> dragOverlay)
    : m_host(engine, surface, actionHandler, std::move(dragOverlay))
{
    setWindowFlags(Qt::Tool | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint);
    setAttribute(Qt::WA_TranslucentBackground);
    m_host.setParent(this);
    m_host.setFocus();
    m_compositorObservation =
        engine.compositor().isRunning.observe([this](bool isRunning) { setHasRim(isRunning); });
    m_host.load();
}

QRect WebPanelWindow::panelGeometry() const { return geometry() - rim(); }

void WebPanelWindow::setPanelGeometry(const QRect& panel) { setGeometry(panel + rim()); }

void WebPanelWindow::paintEvent(QPaintEvent*)
{
    if (std::exchange(m_isSettled, true)) return;
    correctPosition(*windowHandle());
    showOnAllDesktops(*windowHandle());
}

void WebPanelWindow::resizeEvent(QResizeEvent*)
{
    m_host.setGeometry(rect());
    // Clicks on the rim are meant for the windows that show through it.
    acceptClicksWithin(*windowHandle(), rect() - rim());
}

// Without a compositor the rim would be black.
void WebPanelWindow::setHasRim(bool hasRim)
{
    const QRect panel = panelGeometry();
    m_hasRim = hasRim;
    m_host.setHasRim(hasRim);
    setPanelGeometry(panel);
}

QMargins WebPanelWindow::rim() const
{
    constexpr int width = 16; // --margin of the pages' theme
    return m_hasRim ? QMargins(width, width, width, width) : QMargins();
}
