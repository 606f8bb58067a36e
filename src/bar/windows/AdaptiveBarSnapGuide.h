#pragma once

#include "app/QuillfernAppearanceSettings.h"

#include <QWidget>

// Nine faint marks on the screen, where the bar snaps to while it is dragged.
class AdaptiveBarSnapGuide : public QWidget {
public:
    explicit AdaptiveBarSnapGuide(const QuillfernPalette& palette);

    // But not over the bar. GNOME draws unmanaged windows in the order in which they have come.
    void showOn(const QRectF& visibleFrame, const QRect& bar);

private:
    void paintEvent(QPaintEvent*) override;

    const QuillfernPalette& m_palette;
};
