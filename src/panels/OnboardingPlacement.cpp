#include "OnboardingPlacement.h"

#include "PanelPlacement.h"

int minimumOnboardingHeight(OnboardingStep step)
{
    return step == OnboardingStep::SignIn ? 232 : 330;
}

QSize onboardingPanelSize(OnboardingStep step, int contentHeight, const QRect& screen)
{
    const int width = step == OnboardingStep::FirstSession ? 560 : 380;
    const int height = std::max(contentHeight, minimumOnboardingHeight(step));
    return sizeOn(screen, {width, height});
}

static QRect aroundMiddleOf(const QRect& panel, QSize size)
{
    QRect resized({}, size);
    resized.moveCenter(panel.center());
    return resized;
}

QRect onboardingPanelAside(const QRect& screen, const QRect& panel, QSize size)
{
    constexpr int margin = 24;
    QRect aside = aroundMiddleOf(panel, size);
    aside.moveRight(screen.right() - margin);
    aside.moveLeft(std::max(aside.left(), screen.left() + margin));
    return movedInto(screen, aside);
}

QRect resizedOnboardingPanel(
    const QRect& screen, const QRect& panel, QSize size, OnboardingAnchor anchor)
{
    QRect resized = aroundMiddleOf(panel, size);
    resized.moveBottom(panel.bottom()); // where the buttons are that lead on
    return anchor == OnboardingAnchor::RightEdge ? onboardingPanelAside(screen, resized, size)
                                                 : movedInto(screen, resized);
}
