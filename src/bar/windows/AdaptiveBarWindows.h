#pragma once

#include "AdaptiveBarWindow.h"
#include "bar/control/AdaptiveBarWindowManager.h"

// Makes the bar's window when it is first shown: a web page costs time and memory.
class AdaptiveBarWindows : public AdaptiveBarWindowManager {
public:
    explicit AdaptiveBarWindows(const AdaptiveBarWindow::Services& services);

    void takeKeyboard() override;
    void setOpacity(double opacity) override;
    Task<> fade(
        double toOpacity, std::chrono::milliseconds duration, std::stop_token stop) override;

private:
    const AdaptiveBarWindow::Services m_services;
    AdaptiveBarFolding m_folding; // hears of a change before the window does
    std::unique_ptr<AdaptiveBarWindow> m_window;
    double m_opacity = 1;
    Observation m_barChanges;
};
