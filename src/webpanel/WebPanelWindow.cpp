#include "WebPanelWindow.h"

#include "platform/WindowHints.h"

#include <QPainter>
#include <QWindow>

WebPanelWindow::WebPanelWindow(WebPanelEngine& engine, const QString& surface,
    WebPanelActionHandler& actionHandler, std::unique_ptr<WindowDragRegionView> dragOverlay)
    : m_host(engine, surface, actionHandler, std::move(dragOverlay))
{
    m_host.setParent(this);
    m_host.setFocus();
    m_compositorObservation = engine.compositor().isRunning.observe([this](bool isRunning) {
        m_host.setHasRim(isRunning);
        setHasRim(isRunning);
    });
    m_host.load();
}

BorrowedKeyboard& WebPanelWindow::leaveKeyboardToOthers()
{
    m_borrowedKeyboard.emplace(*this);
    m_host.onKeyboardWanted = [this](bool isWanted) {
        isWanted ? m_borrowedKeyboard->take() : leaveKeyboard();
    };
    m_borrowedKeyboard->onEntered = [this](Qt::FocusReason reason) { m_host.takeFocus(reason); };
    return *m_borrowedKeyboard;
}

// The page would take it again for the next field.
void WebPanelWindow::leaveKeyboard()
{
    m_borrowedKeyboard->giveBack();
    m_host.clearFocus();
}

void WebPanelWindow::paintEvent(QPaintEvent*)
{
    // A page needs a moment to fill a window that has grown, which would be a hole until then.
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(m_host.paper());
    const int radius = hasRim() ? 14 : 0; // --radius-panel of the pages' theme
    painter.drawRoundedRect(panelArea(), radius, radius);

    fillUnpainted(*windowHandle(), hasRim() ? QColor(Qt::transparent) : m_host.paper());

    settle();
}

void WebPanelWindow::changeEvent(QEvent* event)
{
    QWidget::changeEvent(event);
    if (event->type() != QEvent::ActivationChange || isActiveWindow() || !m_borrowedKeyboard)
        return;
    if (m_borrowedKeyboard->isTaken()) return; // again, for Qt tells of a loss a moment later
    m_host.clearFocus(); // or the next click on the field would tell nothing
}

// The Tab key has left the page. It begins again at its other end.
bool WebPanelWindow::focusNextPrevChild(bool isForwards)
{
    const auto reason = isForwards ? Qt::TabFocusReason : Qt::BacktabFocusReason;
    m_borrowedKeyboard ? m_borrowedKeyboard->onLeft(reason) : m_host.takeFocus(reason);
    return true;
}

void WebPanelWindow::resizeEvent(QResizeEvent* event)
{
    m_host.setGeometry(rect());
    PanelWindow::resizeEvent(event);
}
