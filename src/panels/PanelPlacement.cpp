#include "PanelPlacement.h"

#include "platform/DesktopHabits.h"
#include "webpanel/WholePixels.h"

#include <QCursor>
#include <QGuiApplication>
#include <QScreen>

#include <algorithm>

static const QScreen& screenAt(QPoint point)
{
    const QScreen* screen = QGuiApplication::screenAt(point);
    return screen ? *screen : *QGuiApplication::primaryScreen();
}

QRect screenUnderPointer() { return workAreaOf(screenAt(QCursor::pos())); }

QRect screenOf(const QRect& panel)
{
    const QScreen* screen = QGuiApplication::screenAt(panel.center());
    return screen ? workAreaOf(*screen) : screenUnderPointer();
}

QSize sizeOn(const QRect& screen, QSize wanted)
{
    const double scale = screenAt(screen.center()).devicePixelRatio();
    return wholePixels(wanted, scale).boundedTo(wholePixels(screen.size(), scale, Rounding::Down));
}

QRect centeredIn(const QRect& screen, QSize size)
{
    size = sizeOn(screen, size);
    const QSize free = screen.size() - size;
    return {screen.topLeft() + QPoint(free.width() / 2, free.height() / 2), size};
}

QRect movedInto(const QRect& screen, QRect panel)
{
    panel.moveRight(std::min(panel.right(), screen.right()));
    panel.moveBottom(std::min(panel.bottom(), screen.bottom()));
    panel.moveLeft(std::max(panel.left(), screen.left()));
    panel.moveTop(std::max(panel.top(), screen.top()));
    return panel;
}
