#include "AdaptiveBarFolding.h"

AdaptiveBarFolding::AdaptiveBarFolding(AdaptiveBarManager& manager,
    const Published<std::vector<QRect>>& panels, std::function<AdaptiveBarScreens()> screens,
    AdaptiveBarTextHeight textHeight)
    : m_manager(manager)
    , m_panels(panels)
    , m_screens(std::move(screens))
    , m_textHeight(std::move(textHeight))
{
    m_observations = {panels.observe([this](const auto& shown) { followPanels(shown.size()); }),
        manager.state.observe([this](const AdaptiveBarState& state) { follow(state); })};
}

void AdaptiveBarFolding::followPanels(std::size_t count)
{
    const std::size_t last = std::exchange(m_panelCount, count);
    if (count > last) m_isPreferred = false;
    if (count < last && std::exchange(m_hasFolded, false)) unfold();
    foldIfInTheWay();
}

// As it was, or with an answer that has begun meanwhile: that is read in the small bar.
void AdaptiveBarFolding::unfold()
{
    const auto answer = newestAnswer(m_manager.state());
    const bool isNew = answer && !(m_answer && answer->text.startsWith(m_answer->text));
    m_manager.change(isNew ? expand : reopen);
}

void AdaptiveBarFolding::follow(const AdaptiveBarState& state)
{
    const bool isRunning = state.liveControl.isRunning();
    const bool hasSessionEnded = std::exchange(m_wasRunning, isRunning) && !isRunning;
    const bool isCollapsed = state.content.isMinimizedTextCollapsed;
    const bool hasCollapsed = !std::exchange(m_wasCollapsed, isCollapsed) && isCollapsed;
    if (hasSessionEnded || hasCollapsed || !state.position.isVisible
        || state.content.mode != AdaptiveBarMode::Minimized)
        m_hasFolded = false; // there is nothing to open again
    foldIfInTheWay();
}

void AdaptiveBarFolding::foldIfInTheWay()
{
    const AdaptiveBarState& state = m_manager.state();
    if (m_panels().empty() || m_isPreferred || !state.position.isVisible || !isOpenCard(state))
        return;
    const auto screen = barScreen(state.position, m_screens());
    if (!screen) return;
    const QRectF& area = screen->visibleFrame;
    const AdaptiveBarFrames frames = framesAt(locationOf(state.position.normalizedPosition, area),
        panelSize(state, m_textHeight), Strip::Shown, area);
    if (clearOf(m_panels(), frames, Strip::Shown, area)) return;
    m_answer = newestAnswer(state);
    m_manager.change(
        [](AdaptiveBarState& next) { next.content.mode = AdaptiveBarMode::Minimized; });
    m_hasFolded = true;
}
