#include "AdaptiveBarWindows.h"

#include "AdaptiveBarDisplays.h"

AdaptiveBarWindows::AdaptiveBarWindows(const AdaptiveBarWindow::Services& services)
    : m_services(services)
    , m_folding(
          services.manager, services.engine.places().panels, connectedBarScreens, pageTextHeight())
    , m_barChanges(services.manager.state.observe([this](const AdaptiveBarState& state) {
        if (state.position.isVisible && !m_window)
            m_window = std::make_unique<AdaptiveBarWindow>(m_services, m_folding);
    }))
{
}

void AdaptiveBarWindows::takeKeyboard()
{
    m_services.manager.change([](AdaptiveBarState& state) { state.position.isVisible = true; });
    m_window->takeKeyboard();
}

void AdaptiveBarWindows::setOpacity(double opacity)
{
    if (!m_window) return;
    m_opacity = opacity;
    m_window->setOpacity(opacity);
}

Task<> AdaptiveBarWindows::fade(
    double toOpacity, std::chrono::milliseconds duration, std::stop_token stop)
{
    if (!m_window) co_return;
    const auto show = [this, from = m_opacity, toOpacity](
                          double progress) { setOpacity(from + (toOpacity - from) * progress); };
    co_await m_services.clock.animate(duration, show, stop);
}
