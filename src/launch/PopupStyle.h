#pragma once

#include "app/QuillfernAppearanceSettings.h"

#include <QLabel>
#include <QMenu>
#include <QPainter>
#include <QProxyStyle>
#include <QStyleOption>

// The desktop's style, with tool tips and menus of paper and ink, and a delay of our own before a
// tip shows.
class PopupStyle : public QProxyStyle {
public:
    PopupStyle(int delay, const QuillfernPalette& colors) : m_delay(delay), m_colors(colors) { }

    int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
        QStyleHintReturn* result) const override
    {
        if (hint == SH_ToolTip_WakeUpDelay) return m_delay;
        if (hint == SH_ToolTipLabel_Opacity) return 255;
        if (hint == SH_EtchDisabledText) return false;
        return QProxyStyle::styleHint(hint, option, widget, result);
    }

    int pixelMetric(
        PixelMetric metric, const QStyleOption* option, const QWidget* widget) const override
    {
        if (metric == PM_ToolTipLabelFrameWidth) return 5;
        return QProxyStyle::pixelMetric(metric, option, widget);
    }

    QSize sizeFromContents(ContentsType type, const QStyleOption* option, const QSize& size,
        const QWidget* widget) const override
    {
        const QSize usual = QProxyStyle::sizeFromContents(type, option, size, widget);
        return type == CT_MenuItem ? usual + QSize(0, 6) : usual;
    }

    void polish(QWidget* widget) override
    {
        QProxyStyle::polish(widget);
        const bool isMenu = qobject_cast<QMenu*>(widget);
        if (!isMenu && !widget->inherits("QTipLabel")) return;
        QPalette colors = widget->palette();
        colors.setColor(QPalette::ToolTipBase, m_colors.background());
        colors.setColor(QPalette::ToolTipText, m_colors.primaryText());
        for (const auto role : {QPalette::Base, QPalette::Window})
            colors.setColor(role, m_colors.background());
        for (const auto role : {QPalette::Text, QPalette::WindowText, QPalette::HighlightedText}) {
            colors.setColor(role, m_colors.primaryText());
            colors.setColor(QPalette::Disabled, role, m_colors.mutedText());
        }
        colors.setColor(QPalette::Highlight, m_colors.surface());
        widget->setPalette(colors);
        QFont font = widget->font();
        font.setFamilies({"Lato", "Carlito", "Noto Sans", "Noto Sans CJK TC", "sans-serif"});
        font.setPixelSize(isMenu ? 14 : 12);
        widget->setFont(font);
    }
    using QProxyStyle::polish;

    void drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
        const QWidget* widget) const override
    {
        if (element == PE_FrameMenu) return; // its panel has one
        if (element != PE_PanelTipLabel && element != PE_PanelMenu)
            return QProxyStyle::drawPrimitive(element, option, painter, widget);
        painter->fillRect(option->rect, m_colors.background());
        painter->setPen(m_colors.border());
        painter->drawRect(option->rect.adjusted(0, 0, -1, -1));
    }

private:
    const int m_delay; // milliseconds
    const QuillfernPalette& m_colors;
};
