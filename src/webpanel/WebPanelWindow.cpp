#include "WebPanelWindow.h"

#include "platform/TaskBarPresence.h"
#include "platform/WindowHints.h"

#include <QPainter>
#include <QWindow>

WebPanelWindow::WebPanelWindow(WebPanelEngine& engine, const QString& surface,
    WebPanelActionHandler& actionHandler, std::unique_ptr<WindowDragRegionView> dragOverlay)
    : m_host(engine, surface, actionHandler, std::move(dragOverlay))
{
    setWindowFlags(Qt::Tool | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint);
    setAttribute(Qt::WA_TranslucentBackground);
    setWindowTitle("Quillfern"); // nobody sees it, but screen readers say it
    m_host.setParent(this);
    m_host.setFocus();
    m_compositorObservation =
        engine.compositor().isRunning.observe([this](bool isRunning) { setHasRim(isRunning); });
    m_host.load();
}

BorrowedKeyboard& WebPanelWindow::leaveKeyboardToOthers()
{
    m_borrowedKeyboard.emplace(*this);
    m_host.onKeyboardWanted = [this](bool isWanted) {
        if (isWanted) return m_borrowedKeyboard->take();
        m_borrowedKeyboard->giveBack();
        m_host.clearFocus();
    };
    m_borrowedKeyboard->onEntered = [this](Qt::FocusReason reason) { m_host.takeFocus(reason); };
    return *m_borrowedKeyboard;
}

QRect WebPanelWindow::panelGeometry() const { return geometry() - rim(); }

void WebPanelWindow::setPanelGeometry(const QRect& panel)
{
    const QRect window = panel + rim();
    m_place = window.topLeft();
    setGeometry(window);
}

void WebPanelWindow::showBelow(const QWidget& other)
{
    m_above = &other;
    show();
}

void WebPanelWindow::setOpacity(double opacity)
{
    setWindowOpacity(opacity);
    updateClickArea();
}

void WebPanelWindow::showEvent(QShowEvent*)
{
    m_isSettled = false;
    showOnAllDesktops(*windowHandle());
    if (m_above) TaskBarPresence::leaveOut(*windowHandle());
}

void WebPanelWindow::paintEvent(QPaintEvent*)
{
    // A page needs a moment to fill a window that has grown, which would be a hole until then.
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(m_host.paper());
    const int radius = m_hasRim ? 14 : 0; // --radius-panel of the pages' theme
    painter.drawRoundedRect(rect() - rim(), radius, radius);

    fillUnpainted(*windowHandle(), m_hasRim ? QColor(Qt::transparent) : m_host.paper());

    if (std::exchange(m_isSettled, true)) return;
    correctPosition(*windowHandle(), m_place);
    if (m_above) stackBelow(*windowHandle(), *m_above->windowHandle());
    updateClickArea();
}

void WebPanelWindow::changeEvent(QEvent* event)
{
    QWidget::changeEvent(event);
    if (event->type() != QEvent::ActivationChange || isActiveWindow() || !m_borrowedKeyboard)
        return;
    m_host.clearFocus(); // or the next click on the field would tell nothing
}

// The Tab key has left the page. It begins again at its other end.
bool WebPanelWindow::focusNextPrevChild(bool isForwards)
{
    const auto reason = isForwards ? Qt::TabFocusReason : Qt::BacktabFocusReason;
    m_borrowedKeyboard ? m_borrowedKeyboard->onLeft(reason) : m_host.takeFocus(reason);
    return true;
}

void WebPanelWindow::resizeEvent(QResizeEvent*)
{
    m_host.setGeometry(rect());
    updateClickArea();
}

// Clicks on the rim are meant for the windows that show through it.
void WebPanelWindow::updateClickArea()
{
    if (!windowHandle()) return;
    acceptClicksWithin(*windowHandle(), windowOpacity() > 0 ? rect() - rim() : QRect());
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
