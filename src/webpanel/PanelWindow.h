#pragma once

#include "StillPointer.h"

#include <QWidget>

// Whether a window may have another scale from now on. Qt 6.8 tells that after the new size.
template <typename Event>
bool mayTellScale(const Event& event)
{
    if constexpr (requires { Event::DevicePixelRatioChange; })
        if (event.type() == Event::DevicePixelRatioChange) return true;
    return event.type() == Event::Resize;
}

// The window of a panel: without a frame, above other windows and on every desktop. Around the
// panel it has a transparent rim, which leaves room for the shadow.
class PanelWindow : public QWidget {
public:
    PanelWindow();

    // The panel as the user sees it, without the rim.
    QRect panelGeometry() const { return geometry() - rim(); }
    // Its size is rounded up to whole pixels, and the user can't change it.
    void setPanelGeometry(const QRect& panel);
    // Without a change of its size, to a place beside that screen, too.
    void movePanel(QPoint corner, const QScreen& screen);

    // From 0 to 1. A window that can't be seen takes no clicks.
    void setOpacity(double opacity);
    // Shown, and where it was put.
    bool isSettled() const { return m_isSettled; }
    // Without a compositor the rim would be black.
    void setHasRim(bool hasRim);

protected:
    bool hasRim() const { return m_hasRim; }
    // The panel in the coordinates of the window.
    QRect panelArea() const { return rect() - rim(); }
    // For paintEvent(): what the window manager has to manage the window for.
    void settle();

    bool event(QEvent* event) override;
    void showEvent(QShowEvent*) override;
    void resizeEvent(QResizeEvent*) override;

private:
    QMargins rim() const;
    QSize fixSize();
    void updateClickArea();

    StillPointer m_stillPointer{*this};
    bool m_hasRim = true;
    QPoint m_place; // where it was put last
    bool m_isMovedPastQt = false; // which may not know yet
    QSize m_size; // that it was given last
    double m_scale = 0; // of the screen on which it got it
    std::optional<QMargins> m_toldShadow; // in pixels
    bool m_isSettled = false;
};
