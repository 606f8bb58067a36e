#pragma once

#include "app/QuillfernAppearanceSettings.h"
#include "bar/control/AdaptiveBarState.h"
#include "webpanel/BorrowedKeyboard.h"

#include <QAbstractButton>
#include <QPainterPath>

// The two small buttons beside the bar: open or fold it, and close it or end the session.
class AdaptiveBarSideControls : public QWidget {
public:
    AdaptiveBarSideControls(const QuillfernPalette& palette, std::function<void()> onToggle,
        std::function<void()> onClose);
    ~AdaptiveBarSideControls() override;

    void follow(const AdaptiveBarState& state);

    void setPanelGeometry(const QRect& panel);
    // The rim has room for the shadow. Without a compositor it would be black.
    void setHasRim(bool hasRim);
    // As WebPanelWindow does it.
    void setOpacity(double opacity);
    BorrowedKeyboard& keyboard() { return m_keyboard; }

private:
    class Button;

    void showEvent(QShowEvent*) override;
    void paintEvent(QPaintEvent*) override;
    void keyPressEvent(QKeyEvent* event) override;
    bool focusNextPrevChild(bool isForwards) override;
    void resizeEvent(QResizeEvent*) override;
    QRect panel() const;
    void updateClickArea();
    QPainterPath shape() const;

    const QuillfernPalette& m_palette;
    std::unique_ptr<Button> m_toggle;
    std::unique_ptr<Button> m_close;
    bool m_hasRim = true;
    QPoint m_place; // where it was put last
    bool m_isSettled = false;
    BorrowedKeyboard m_keyboard{*this};
};
