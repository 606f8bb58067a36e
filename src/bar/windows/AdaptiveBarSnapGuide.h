#pragma once

#include "app/QuillfernAppearanceSettings.h"

#include <QWidget>

// Nine faint marks on the screen, where the bar snaps to while it is dragged.
class AdaptiveBarSnapGuide : public QWidget {
public:
    explicit AdaptiveBarSnapGuide(const QuillfernPalette& palette);

    void showOn(const QRectF& visibleFrame);

private:
    void paintEvent(QPaintEvent*) override;

    const QuillfernPalette& m_palette;
};
