#include "AdaptiveBarWindows.h"

void AdaptiveBarWindows::show()
{
    if (!m_window) m_window = std::make_unique<AdaptiveBarWindow>(m_services);
    setVisible(true);
}

void AdaptiveBarWindows::hide() { setVisible(false); }

void AdaptiveBarWindows::takeKeyboard()
{
    show();
    m_window->takeKeyboard();
}

void AdaptiveBarWindows::setVisible(bool isVisible)
{
    if (m_services.manager.state().position.isVisible == isVisible) return;
    m_services.manager.change(
        [isVisible](AdaptiveBarState& state) { state.position.isVisible = isVisible; });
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
