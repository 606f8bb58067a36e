#include "AdaptiveBarWindows.h"

void AdaptiveBarWindows::show()
{
    if (!m_window) m_window = std::make_unique<AdaptiveBarWindow>(m_services);
    setVisible(true);
}

void AdaptiveBarWindows::hide() { setVisible(false); }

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
    constexpr std::chrono::milliseconds frame(16);
    const double from = m_opacity;
    const QDateTime start = m_services.clock.now();
    for (auto time = frame; time < duration; time = m_services.clock.now() - start) {
        setOpacity(from + (toOpacity - from) * double(time.count()) / double(duration.count()));
        co_await m_services.clock.sleep(frame, stop);
    }
    setOpacity(toOpacity);
}
