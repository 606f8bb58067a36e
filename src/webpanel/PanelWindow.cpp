#include "PanelWindow.h"

#include "WholePixels.h"
#include "base/Task.h"
#include "platform/WindowHints.h"

#include <QGuiApplication>
#include <QScreen>
#include <QWindow>

// Qt 6.8 makes a page larger than its window where that begins within a point.
static QRect beginningWithPoint(QRect panel)
{
#if QT_VERSION >= QT_VERSION_CHECK(6, 8, 0)
    if (const QScreen* const screen = QGuiApplication::screenAt(panel.center())) {
        const QPoint origin = screen->geometry().topLeft();
        const QPoint place = panel.topLeft() - origin;
        const double scale = screen->devicePixelRatio();
        panel.moveTopLeft(origin
            + QPoint(wholePixels(place.x(), scale, Rounding::Down),
                wholePixels(place.y(), scale, Rounding::Down)));
    }
#endif
    return panel;
}

PanelWindow::PanelWindow()
{
    setWindowFlags(Qt::Tool | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint);
    setAttribute(Qt::WA_TranslucentBackground);
    setAttribute(Qt::WA_AlwaysShowToolTips); // the keyboard stays with other programs
    setWindowTitle("Quillfern"); // nobody sees it, but screen readers say it
}

void PanelWindow::setPanelGeometry(const QRect& panel)
{
    QRect window = beginningWithPoint(panel) + rim();
    m_place = window.topLeft();
    m_size = window.size();
    window.setSize(fixSize());
    const bool isNoChange = geometry() == window && !std::exchange(m_isMovedPastQt, false);
    setGeometry(window);
    // Window managers move one that grows, so that its rim is on the screen, too.
    if (m_isSettled && !isNoChange) correctPosition(*windowHandle(), m_place);
}

void PanelWindow::movePanel(QPoint corner, const QScreen& screen)
{
    m_place = corner - QPoint(rim().left(), rim().top());
    m_isMovedPastQt = true;
    if (windowHandle()) moveAsOnScreen(*windowHandle(), m_place, screen);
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

// Returns the size in whole pixels. Window managers neither maximize nor tile a window that can
// have no other. Limits of the widget would change its size at once, before its place.
QSize PanelWindow::fixSize()
{
    const QSize size = wholePixels(m_size, devicePixelRatio());
    if (QWindow* handle = windowHandle()) {
        handle->setMinimumSize(size);
        handle->setMaximumSize(size);
        handle->setBaseSize(size); // at 150 % Qt allows only every second pixel, counted from here
        // For the screen that it opens on: KWin shifts a window whose shadow changes later.
        const QScreen* const target = isVisible() && m_isSettled
            ? nullptr
            : QGuiApplication::screenAt(QRect(m_place, size).center());
        const QMargins shadow = rim() * (target ? target : screen())->devicePixelRatio();
        if (std::exchange(m_toldShadow, shadow) != shadow) tellShadow(*handle, shadow);
    }
    return size;
}

void PanelWindow::showEvent(QShowEvent*)
{
    m_isSettled = false;
    if (m_size.isValid()) resize(fixSize());
    showOnAllDesktops(*windowHandle());
    showWhileOthersAreActive(*windowHandle());
}

void PanelWindow::settle()
{
    if (std::exchange(m_isSettled, true)) return;
    askForAllDesktops(*windowHandle());
    correctPosition(*windowHandle(), m_place);
    updateClickArea();
}

bool PanelWindow::event(QEvent* event)
{
    const bool isHandled = QWidget::event(event);
    // On a screen of another scale the window keeps its pixels, which are too few or too many
    // there.
    if (mayTellScale(*event) && std::exchange(m_scale, devicePixelRatio()) != devicePixelRatio()
        && m_size.isValid())
        later(this, [this] {
            const QSize size = fixSize();
            if (this->size() == size)
                windowHandle()->resize(size); // Qt 6.8 has changed only the size of this one
            else
                resize(size);
            m_isMovedPastQt = true; // it asks for a place, too, and may take the wrong scale
        });
    return isHandled;
}

void PanelWindow::resizeEvent(QResizeEvent*) { updateClickArea(); }

// Clicks on the rim are meant for the windows that show through it.
void PanelWindow::updateClickArea()
{
    if (!windowHandle()) return;
    acceptClicksWithin(*windowHandle(), windowOpacity() > 0 ? panelArea() : QRect());
}
