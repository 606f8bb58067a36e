#include "QuillfernIcon.h"

#include <QPainter>
#include <QPainterPath>

namespace {

const QColor green("#4d9375");

QPixmap frond(int size)
{
    QPainterPath path({8.4, 21.6});
    path.cubicTo({8.4, 17.5}, {6.2, 14.5}, {6.2, 9.8});
    // Half circles, each within the last.
    path.arcTo(QRectF(6.2, 4.1, 11.4, 11.4), 180, -180);
    path.arcTo(QRectF(9.6, 5.8, 8, 8), 0, -180);
    path.arcTo(QRectF(9.6, 7.5, 4.6, 4.6), 180, -180);

    QPixmap pixmap(size, size);
    pixmap.fill(Qt::transparent);
    QPainter painter(&pixmap);
    painter.setRenderHint(QPainter::Antialiasing);
    constexpr double side = 20.5; // of the square that it fills, with its line
    painter.scale(size / side, size / side);
    painter.translate(side / 2 - 11.9, side / 2 - 12.85);
    painter.setPen(QPen(green, 2.2, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    painter.drawPath(path);
    return pixmap;
}

// The frond makes room for the letter in the upper right corner.
QPixmap frondWithD(int size)
{
    QPixmap pixmap(size, size);
    pixmap.fill(Qt::transparent);
    QPainter painter(&pixmap);
    const QPixmap smaller = frond(size * 18 / 22);
    painter.drawPixmap(0, size - smaller.height(), smaller);
    QFont font;
    font.setPixelSize(size * 8 / 22);
    font.setWeight(QFont::Black);
    painter.setFont(font);
    painter.setPen(green);
    painter.drawText(pixmap.rect(), Qt::AlignTop | Qt::AlignRight, "D");
    return pixmap;
}

QIcon iconOf(QPixmap (*draw)(int size))
{
    QIcon icon;
    for (const int size : {16, 22, 24, 32, 48, 64, 128}) icon.addPixmap(draw(size));
    return icon;
}

}

QIcon quillfernIcon() { return iconOf(frond); }

QIcon developmentIcon() { return iconOf(frondWithD); }
