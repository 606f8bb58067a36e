#pragma once

#include <QWidget>

// Darkens a screen around the middle, where the bar appears for the first time. It needs a
// compositor, and clicks go through it.
class OnboardingSpotlight : public QWidget {
public:
    // Shows it at once, though still transparent.
    explicit OnboardingSpotlight(const QRect& screen);

private:
    void paintEvent(QPaintEvent*) override;
};
