#include "OnboardingSpotlight.h"

#include "platform/WindowHints.h"

#include <QPainter>
#include <QWindow>

OnboardingSpotlight::OnboardingSpotlight(const QRect& screen)
{
    // Not among the windows that stay on top, for those are the panels and the bar.
    setWindowFlags(Qt::Tool | Qt::FramelessWindowHint | Qt::WindowDoesNotAcceptFocus);
    setAttribute(Qt::WA_TranslucentBackground);
    setAttribute(Qt::WA_ShowWithoutActivating);
    setWindowTitle("Quillfern");
    setWindowOpacity(0);
    setGeometry(screen);
    create();
    refuseKeyboard(*windowHandle());
    show();
    raise();
}

void OnboardingSpotlight::paintEvent(QPaintEvent*)
{
    acceptClicksWithin(*windowHandle(), {}); // the window manager has to know the window already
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
