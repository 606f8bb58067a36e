#include "PanelPlacement.h"

#include <QCursor>
#include <QGuiApplication>
#include <QScreen>

#include <algorithm>

static QRect screenAt(QPoint point)
{
    const QScreen* screen = QGuiApplication::screenAt(point);
    if (!screen) screen = QGuiApplication::primaryScreen();
    return screen->availableGeometry();
}

QRect screenUnderPointer() { return screenAt(QCursor::pos()); }

QRect screenOf(const QRect& panel)
{
    return QGuiApplication::screenAt(panel.center()) ? screenAt(panel.center())
                                                     : screenUnderPointer();
}

QRect centeredIn(const QRect& screen, QSize size)
{
    QRect panel({}, size);
    panel.moveCenter(screen.center());
    return panel;
}

QRect movedInto(const QRect& screen, QRect panel)
{
    panel.moveRight(std::min(panel.right(), screen.right()));
    panel.moveBottom(std::min(panel.bottom(), screen.bottom()));
    panel.moveLeft(std::max(panel.left(), screen.left()));
    panel.moveTop(std::max(panel.top(), screen.top()));
    return panel;
}
