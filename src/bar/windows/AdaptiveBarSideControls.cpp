#include "AdaptiveBarSideControls.h"

#include "bar/control/AdaptiveBarAnswers.h"

#include <QApplication>
#include <QKeyEvent>
#include <QPainter>
#include <QToolTip>
#include <QWindow>

namespace {

constexpr double cornerRadius = 10;

// Drawn on 20 × 20, as in the pages
QPainterPath lines(std::initializer_list<std::initializer_list<QPointF>> strokes)
{
    QPainterPath path;
    for (const auto& stroke : strokes) path.addPolygon(QPolygonF(QList<QPointF>(stroke)));
    return path;
}
const QPainterPath& openIcon()
{
    static const auto icon = lines({{{5.5, 12}, {10, 7.5}, {14.5, 12}}});
    return icon;
}
const QPainterPath& minimizeIcon()
{
    static const auto icon = lines({{{5, 10}, {15, 10}}});
    return icon;
}
const QPainterPath& closeIcon()
{
    static const auto icon = lines({{{5.5, 5.5}, {14.5, 14.5}}, {{14.5, 5.5}, {5.5, 14.5}}});
    return icon;
}
const QPainterPath& stopIcon()
{
    static const auto icon = [] {
        QPainterPath path;
        path.addRoundedRect(QRectF(5.5, 5.5, 9, 9), 1.5, 1.5);
        return path;
    }();
    return icon;
}

}

class AdaptiveBarSideControls::Button : public QAbstractButton {
public:
    Button(AdaptiveBarSideControls& controls, const QuillfernPalette& palette,
        std::function<void()> onClick)
        : QAbstractButton(&controls)
        , m_controls(controls)
        , m_palette(palette)
    {
        setFocusPolicy(Qt::TabFocus);
        setAttribute(Qt::WA_Hover);
        connect(this, &QAbstractButton::clicked, this, std::move(onClick));
    }

    void set(const QPainterPath& icon, const QString& title)
    {
        if (m_icon == &icon && toolTip() == title) return;
        m_icon = &icon;
        setToolTip(title);
        setAccessibleName(title);
        update();
    }

private:
    bool event(QEvent* event) override
    {
        if (event->type() != QEvent::ToolTip) return QAbstractButton::event(event);
        showTip();
        return true;
    }
    // Beside both controls: below the pointer it would cover the other one.
    void showTip()
    {
        QToolTip::showText(mapToGlobal(rect().center()), toolTip(), this);
        const QRect controls = m_controls.panelGeometry();
        constexpr int gap = 6;
        for (QWidget* tip : QApplication::topLevelWidgets()) {
            if (!tip->inherits("QTipLabel") || !tip->isVisible()) continue;
            const int right = controls.right() + 1 + gap;
            const bool hasRoom = right + tip->width() <= screen()->geometry().right();
            tip->move(hasRoom ? right : controls.left() - gap - tip->width(),
                mapToGlobal(rect().center()).y() - tip->height() / 2);
        }
    }
    void paintEvent(QPaintEvent*) override
    {
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        const bool isHovered = underMouse() && isEnabled();
        if (isHovered) painter.fillPath(m_controls.shape().translated(-pos()), m_palette.surface());
        painter.setOpacity(isEnabled() ? 1 : 0.5);
        constexpr double size = 18;
        painter.translate(QRectF(rect()).center() - QPointF(size, size) / 2);
        painter.scale(size / 20, size / 20);
        painter.setPen(QPen(isHovered ? m_palette.primaryText() : m_palette.mutedText(), 1.5,
            Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
        painter.drawPath(*m_icon);
        if (!hasFocus()) return;
        painter.resetTransform();
        painter.setPen(QPen(m_palette.blue(), 2));
        painter.drawRoundedRect(QRectF(rect()).adjusted(2, 2, -2, -2), 6, 6);
    }
    void keyPressEvent(QKeyEvent* event) override
    {
        if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter)
            click(); // as in the pages
        else
            QAbstractButton::keyPressEvent(event);
    }

    const AdaptiveBarSideControls& m_controls;
    const QuillfernPalette& m_palette;
    const QPainterPath* m_icon = &closeIcon();
};

AdaptiveBarSideControls::AdaptiveBarSideControls(
    const QuillfernPalette& palette, std::function<void()> onToggle, std::function<void()> onClose)
    : m_palette(palette)
    , m_toggle(std::make_unique<Button>(*this, palette, std::move(onToggle)))
    , m_close(std::make_unique<Button>(*this, palette, std::move(onClose)))
{
    m_keyboard.onEntered = [this](Qt::FocusReason reason) {
        const bool isForwards = reason != Qt::BacktabFocusReason;
        (isForwards && m_toggle->isEnabled() ? m_toggle : m_close)->setFocus(reason);
    };
}

AdaptiveBarSideControls::~AdaptiveBarSideControls() = default;

void AdaptiveBarSideControls::follow(const AdaptiveBarState& state)
{
    const bool isSmall = state.content.mode == AdaptiveBarMode::Minimized;
    m_toggle->set(isSmall ? openIcon() : minimizeIcon(), minimizeToggleTitleText(state));
    m_toggle->setEnabled(isMinimizeToggleEnabled(state));
    m_close->set(
        state.liveControl.isRunning() ? stopIcon() : closeIcon(), closeControlTitleText(state));
}

QPainterPath AdaptiveBarSideControls::shape() const
{
    const double radius = hasRim() ? cornerRadius : 0;
    QPainterPath path;
    path.addRoundedRect(panelArea(), radius, radius);
    return path;
}

void AdaptiveBarSideControls::paintEvent(QPaintEvent*)
{
    settle();
    QPainter painter(this);
    const QRectF edge = panelArea();
    if (!hasRim()) {
        painter.fillRect(edge, m_palette.background());
        painter.setPen(m_palette.border());
        return painter.drawRect(panelArea().adjusted(0, 0, -1, -1));
    }

    // The pages' --shadow: a soft one below, and a thin line around.
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    constexpr int blur = 11;
    painter.setBrush(QColor(0, 0, 0, m_palette.isDark() ? 13 : 4));
    for (int spread = blur; spread > 0; spread -= 1) {
        const double by = spread - blur / 2.0;
        painter.drawRoundedRect(
            edge.adjusted(-by, -by, by, by).translated(0, 5), cornerRadius + by, cornerRadius + by);
    }
    painter.setBrush(m_palette.border());
    painter.drawRoundedRect(edge.adjusted(-1, -1, 1, 1), cornerRadius + 1, cornerRadius + 1);
    painter.fillPath(shape(), m_palette.background());
}

void AdaptiveBarSideControls::resizeEvent(QResizeEvent* event)
{
    const QRect area = panelArea();
    const int height = area.height() / 2;
    m_toggle->setGeometry(area.x(), area.y(), area.width(), height);
    m_close->setGeometry(area.x(), area.y() + height, area.width(), height);
    PanelWindow::resizeEvent(event);
}

void AdaptiveBarSideControls::keyPressEvent(QKeyEvent* event)
{
    if (event->key() == Qt::Key_Escape) m_keyboard.giveBack();
}

bool AdaptiveBarSideControls::focusNextPrevChild(bool isForwards)
{
    const auto reason = isForwards ? Qt::TabFocusReason : Qt::BacktabFocusReason;
    Button& next = isForwards ? *m_close : *m_toggle;
    if (next.hasFocus() || !next.isEnabled())
        m_keyboard.onLeft(reason);
    else
        next.setFocus(reason);
    return true;
}
