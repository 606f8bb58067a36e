#pragma once

#include "webpanel/WebPanelWindow.h"

#include <QApplication>

// The window whose page is the surface's, where the program under test keeps it to itself.
inline WebPanelWindow& shownPanel(const QString& surface)
{
    for (QWidget* window : QApplication::topLevelWidgets()) {
        auto* panel = dynamic_cast<WebPanelWindow*>(window);
        if (panel && panel->host().webView().page()->requestedUrl().query() == "surface=" + surface)
            return *panel;
    }
    throw std::runtime_error("no such panel");
}
