#pragma once

#include "AdaptiveBarMenuWebContentController.h"
#include "AdaptiveBarSideControls.h"
#include "AdaptiveBarSnapGuide.h"
#include "AdaptiveBarWebContentController.h"
#include "AdaptiveBarWebDragOverlay.h"
#include "bar/control/AdaptiveBarFolding.h"
#include "bar/control/AdaptiveBarPlacement.h"
#include "platform/ClicksElsewhere.h"
#include "webpanel/WebPanelWindow.h"

#include <QVariantAnimation>

// The adaptive bar on the screen: its card, the strip above it and the controls beside it. It shows
// what the manager's state says, and tells the manager where the user has put it.
class AdaptiveBarWindow : QObject {
public:
    struct Services {
        AdaptiveBarManager& manager;
        WebPanelEngine& engine;
        const QuillfernAppearanceSettings& appearance;
        const QuillfernPalette& palette;
        const Published<bool>& isScreenLocked;
        Clock& clock;
    };
    AdaptiveBarWindow(const Services& services, AdaptiveBarFolding& folding);

    void setOpacity(double opacity);
    // For somebody who uses the bar by keys. The Tab key leads through all its windows, and Escape
    // gives the keyboard back.
    void takeKeyboard() { m_keyboards[1]->enter(Qt::TabFocusReason); }

private:
    // What the state asks of the windows beyond their pages. It changes together with the page.
    struct Shape {
        QSize cardSize;
        Strip strip = Strip::Hidden;
        bool hasSideControls = false;
        bool isEndOfSession = false; // the question whether to end it, or its summary
        AdaptiveBarWebDragOverlay::Handle handle = AdaptiveBarWebDragOverlay::Handle::UpperEdge;

        bool operator==(const Shape&) const = default;
    };

    bool eventFilter(QObject* watched, QEvent* event) override;
    void follow(const AdaptiveBarState& state);
    void toggleSize();
    void show();
    void hide();
    QSize applyShape(QSize cardSize);
    AdaptiveBarWebDragOverlay& cardOverlay();
    void followWaysToStart(bool isOpen);
    void showCompanions();
    void showStrip();
    void passKeyboardOn(std::size_t from, Qt::FocusReason reason);

    // HeldByPointer: what is below the pointer stays there from a click until it leaves the bar.
    // HomeBelowPointer: the same, unless the bar's own place lies below the pointer.
    enum class Move { AtOnce, Gliding, HeldByPointer, HomeBelowPointer };
    void settle(Move move);
    void followPanels();
    AdaptiveBarFrames framesAtItsPlace(const QRectF& visibleFrame) const;
    void glideTo(const AdaptiveBarFrames& frames);
    void arrange(const AdaptiveBarFrames& frames);
    void tellPlace();
    bool isBelowPointer() const;
    void letGo();
    void watchScreens();
    void followScreens();

    void beginDrag();
    void drag(QPoint offset);
    void endDrag();
    void showSnapGuide();

    AdaptiveBarManager& m_manager;
    AdaptiveBarFolding& m_folding;
    WindowPlaces& m_places;
    const Published<bool>& m_isScreenLocked;
    const AdaptiveBarTextHeight m_textHeight;
    AdaptiveBarScreens m_screens;
    AdaptiveBarPositionModel m_position; // as last followed
    Shape m_shape;
    AdaptiveBarFrames m_frames;

    AdaptiveBarDrag m_drag;
    QPoint m_draggedFrom; // the card's corner, in pixels
    QVariantAnimation m_glide;
    AdaptiveBarFrames m_glidesFrom;
    AdaptiveBarFrames m_glidesTo;
    DelayedAction m_letGo; // pending while the pointer holds the bar
    DelayedAction m_lookAgain; // at the screens
    bool m_awaitsPointer = false; // a question that the click has brought up beside it
    bool m_isPutDownByUser = false; // since the panels changed: it may cover them then
    QRegion m_inFront; // other programs' windows, as last followed

    AdaptiveBarWebContentController m_content;
    AdaptiveBarMenuWebContentController m_menu;
    AdaptiveBarSnapGuide m_snapGuide;
    WebPanelWindow m_card;
    WebPanelWindow m_strip;
    AdaptiveBarSideControls m_sideControls;
    // Of the strip, the card and the side controls, as one reads them
    std::array<BorrowedKeyboard*, 3> m_keyboards;

    std::optional<ClicksElsewhere> m_clicksElsewhere; // while the ways to start are open
    bool m_hasKeyboardForWays = false;

    std::vector<Observation> m_observations;
};
