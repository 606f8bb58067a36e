#pragma once

#include "webpanel/PanelWindow.h"

#include <QTimer>

// Gives a panel its size back, wholly on one screen, when the desktop has taken it: on the way to a
// screen of another scale, when its screen goes, and where it is maximized in spite of its limits.
class KeptSize : public QObject {
public:
    explicit KeptSize(PanelWindow& window);

    void setGeometry(const QRect& panel);

private:
    bool eventFilter(QObject*, QEvent* event) override;
    bool isEnlarged() const { return m_window.isMaximized() || m_window.isFullScreen(); }
    void restore();

    PanelWindow& m_window;
    QSize m_size;
    double m_scale = 0; // of the screen on which the window was seen last
    QTimer m_restoring;
    bool m_wasMoved = false; // or may have been, when it was last tried
};
