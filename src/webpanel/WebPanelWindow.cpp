#include "WebPanelWindow.h"

#include "platform/WindowHints.h"
#include "platform/linux/Xcb.h"

#include <QWindow>

#include <xcb/xfixes.h>

WebPanelWindow::WebPanelWindow(WebPanelEngine& engine, const QString& surface,
    WebPanelActionHandler& actionHandler, std::unique_ptr<WindowDragRegionView> dragOverlay)
    : m_host(engine, surface, actionHandler, std::move(dragOverlay))
{
    setWindowFlags(Qt::Tool | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint);
    setAttribute(Qt::WA_TranslucentBackground);
    m_host.setParent(this);
    m_host.setFocus();
    m_compositorObservation =
        engine.compositor().isRunning().observe([this](bool isRunning) { setHasRim(isRunning); });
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
    letClicksThroughRim();
}

// They are meant for the windows that show through it.
void WebPanelWindow::letClicksThroughRim()
{
    xcb_connection_t* connection = displayConnection();
    if (!connection) return;
    const QRect panel = rect() - rim();
    const auto pixels = [ratio = devicePixelRatio()](int length) { return int(length * ratio); };
    const xcb_rectangle_t area = {int16_t(pixels(panel.x())), int16_t(pixels(panel.y())),
        uint16_t(pixels(panel.width())), uint16_t(pixels(panel.height()))};
    const xcb_xfixes_region_t region = xcb_generate_id(connection);
    xcb_xfixes_create_region(connection, region, 1, &area);
    xcb_xfixes_set_window_shape_region(
        connection, xcb_window_t(winId()), XCB_SHAPE_SK_INPUT, 0, 0, region);
    xcb_xfixes_destroy_region(connection, region);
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
