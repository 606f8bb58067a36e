#pragma once

#include "AdaptiveBarAnswers.h"
#include "AdaptiveBarManager.h"
#include "AdaptiveBarMeasurements.h"

// No panel can lie above the bar. Where the open panels leave no room for its card, the bar folds
// until one of them closes.
class AdaptiveBarFolding {
public:
    AdaptiveBarFolding(AdaptiveBarManager& manager, const Published<std::vector<QRect>>& panels,
        std::function<AdaptiveBarScreens()> screens, AdaptiveBarTextHeight textHeight);

    // The user has turned to the bar, which may then be open until the next panel comes.
    void noteUse() { m_isPreferred = true; }

private:
    void followPanels(std::size_t count);
    void unfold();
    void follow(const AdaptiveBarState& state);
    void foldIfInTheWay();

    AdaptiveBarManager& m_manager;
    const Published<std::vector<QRect>>& m_panels;
    const std::function<AdaptiveBarScreens()> m_screens;
    const AdaptiveBarTextHeight m_textHeight;
    std::size_t m_panelCount = 0;
    bool m_wasRunning = false;
    bool m_wasCollapsed = false;
    bool m_isPreferred = false;
    bool m_hasFolded = false;
    std::optional<AdaptiveBarAnswer> m_answer; // that was there when it folded
    std::vector<Observation> m_observations;
};
