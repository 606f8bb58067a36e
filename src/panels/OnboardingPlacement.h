#pragma once

#include "OnboardingStep.h"

#include <QRect>

// The onboarding panel's size and place. Screens are given without their task bars.

int minimumOnboardingHeight(OnboardingStep step);
// Never higher than the screen: the page then scrolls.
QSize onboardingPanelSize(OnboardingStep step, int contentHeight, const QRect& screen);

// What stays where it is when the panel changes its size. Its height grows both ways in any case.
enum class OnboardingAnchor { Center, RightEdge };

// At the right edge of the screen, beside what the user has to look at.
QRect onboardingPanelAside(const QRect& screen, const QRect& panel, QSize size);
QRect resizedOnboardingPanel(
    const QRect& screen, const QRect& panel, QSize size, OnboardingAnchor anchor);
