#pragma once

#include "app/QuillfernAppearanceSettings.h"

#include <QLabel>
#include <QPainter>
#include <QProxyStyle>
#include <QStyleOption>

// The desktop's style, with tool tips of paper and ink and a delay of our own before they show.
class ToolTipStyle : public QProxyStyle {
public:
    ToolTipStyle(int delay, const QuillfernPalette& colors) : m_delay(delay), m_colors(colors) { }

    int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
        QStyleHintReturn* result) const override
    {
        if (hint == SH_ToolTip_WakeUpDelay) return m_delay;
        if (hint == SH_ToolTipLabel_Opacity) return 255;
        return QProxyStyle::styleHint(hint, option, widget, result);
    }

    int pixelMetric(
        PixelMetric metric, const QStyleOption* option, const QWidget* widget) const override
    {
        if (metric == PM_ToolTipLabelFrameWidth) return 5;
        return QProxyStyle::pixelMetric(metric, option, widget);
    }

    void polish(QWidget* widget) override
    {
        QProxyStyle::polish(widget);
        if (!widget->inherits("QTipLabel")) return;
        QPalette colors = widget->palette();
        colors.setColor(QPalette::ToolTipBase, m_colors.background());
        colors.setColor(QPalette::ToolTipText, m_colors.primaryText());
        widget->setPalette(colors);
        QFont font = widget->font();
        font.setFamilies({"Lato", "Carlito", "Noto Sans", "Noto Sans CJK TC", "sans-serif"});
        font.setPixelSize(12);
        widget->setFont(font);
    }
    using QProxyStyle::polish;

    void drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
        const QWidget* widget) const override
    {
        if (element != PE_PanelTipLabel)
            return QProxyStyle::drawPrimitive(element, option, painter, widget);
        painter->fillRect(option->rect, m_colors.background());
        painter->setPen(m_colors.border());
        painter->drawRect(option->rect.adjusted(0, 0, -1, -1));
    }

private:
    const int m_delay; // milliseconds
    const QuillfernPalette& m_colors;
};
