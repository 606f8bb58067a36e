#pragma once

#include <QProxyStyle>

// The desktop's style, with a delay of our own before a tool tip shows.
class ToolTipStyle : public QProxyStyle {
public:
    explicit ToolTipStyle(int delay) : m_delay(delay) { }

    int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
        QStyleHintReturn* result) const override
    {
        if (hint == SH_ToolTip_WakeUpDelay) return m_delay;
        return QProxyStyle::styleHint(hint, option, widget, result);
    }

private:
    const int m_delay; // milliseconds
};
