#include "OnboardingSpotlight.h"

#include "platform/UnmanagedWindows.h"

#include <QApplication>
#include <QPainter>

OnboardingSpotlight::OnboardingSpotlight(const QRect& screen)
{
    UnmanagedWindows::add(*this);
    setWindowFlag(Qt::WindowTransparentForInput);
    setAttribute(Qt::WA_TranslucentBackground);
    setWindowTitle("Quillfern");
    setWindowOpacity(0);
    setGeometry(screen);
    show();
    for (QWidget* window : QApplication::topLevelWidgets()) // the bar stands in the light
        if (window != this && window->windowFlags().testFlag(Qt::BypassWindowManagerHint))
            window->raise();
}

void OnboardingSpotlight::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    const QRectF area = rect();
    painter.fillRect(area, QColor::fromRgbF(0, 0, 0, 0.62));
    QRadialGradient glow(
        area.center(), std::min(360.0, 0.3 * std::max(area.width(), area.height())));
    glow.setColorAt(0, QColor::fromRgbF(0.64, 0.68, 1, 0.42));
    glow.setColorAt(0.5, QColor::fromRgbF(0.64, 0.68, 1, 0.16));
    glow.setColorAt(1, QColor::fromRgbF(0.64, 0.68, 1, 0));
    painter.fillRect(area, glow);
}
