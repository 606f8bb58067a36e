#include "AdaptiveBarSnapGuide.h"

#include "bar/control/AdaptiveBarPlacement.h"
#include "platform/UnmanagedWindows.h"

#include <QPainter>

AdaptiveBarSnapGuide::AdaptiveBarSnapGuide(const QuillfernPalette& palette) : m_palette(palette)
{
    UnmanagedWindows::add(*this);
    setWindowOpacity(0.4);
}

// The window is cut to the marks, so that nothing else needs a compositor to be see-through.
void AdaptiveBarSnapGuide::showOn(const QRectF& visibleFrame, const QRect& bar)
{
    setGeometry(visibleFrame.toRect());
    QRegion marks;
    constexpr QSize size(64, 12);
    for (const QPointF place : anchorPlaces(visibleFrame)) {
        QRect mark({}, size);
        mark.moveCenter(place.toPoint() - pos());
        marks += mark.adjusted(1, 0, -1, 0);
        marks += mark.adjusted(0, 1, 0, -1);
    }
    setMask(marks - bar.translated(-pos()));
    show();
}

void AdaptiveBarSnapGuide::paintEvent(QPaintEvent*)
{
    QPainter(this).fillRect(rect(), m_palette.mutedText());
}
