#pragma once

#include "app/QuillfernAppearanceSettings.h"
#include "bar/control/AdaptiveBarState.h"
#include "webpanel/BorrowedKeyboard.h"
#include "webpanel/PanelWindow.h"

#include <QAbstractButton>
#include <QPainterPath>

// The two small buttons beside the bar: open or fold it, and close it or end the session.
class AdaptiveBarSideControls : public PanelWindow {
public:
    AdaptiveBarSideControls(const QuillfernPalette& palette, std::function<void()> onToggle,
        std::function<void()> onClose);
    ~AdaptiveBarSideControls() override;

    void follow(const AdaptiveBarState& state);

    BorrowedKeyboard& keyboard() { return m_keyboard; }

private:
    class Button;

    void paintEvent(QPaintEvent*) override;
    void keyPressEvent(QKeyEvent* event) override;
    bool focusNextPrevChild(bool isForwards) override;
    void resizeEvent(QResizeEvent*) override;
    QPainterPath shape() const;

    const QuillfernPalette& m_palette;
    std::unique_ptr<Button> m_toggle;
    std::unique_ptr<Button> m_close;
    BorrowedKeyboard m_keyboard{*this};
};
