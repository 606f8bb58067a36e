#include "LiveOverlayWindow.h"

#include "webpanel/PageRequests.h"

#include <QGuiApplication>
#include <QScreen>

LiveOverlayWindow::LiveOverlayWindow(
    WebPanelEngine& engine, const QString& surface, WebPanelPage& page, Corner corner)
    : m_corner(corner)
    , m_window(engine, surface, page)
{
    m_window.leaveKeyboardToOthers();
    answerTextActions(page, engine);
    page.on("resize", [this](const Json& payload) {
        const auto height = wholeNumberIn(payload, "height");
        if (!height) return;
        m_height = int(std::clamp<qint64>(*height, 48, 600));
        place();
    });
}

void LiveOverlayWindow::setVisible(bool isVisible)
{
    if (isVisible) place();
    m_window.setVisible(isVisible);
}

void LiveOverlayWindow::setScreen(const std::optional<SharedScreen>& screen)
{
    m_screenName = screen ? screen->name : QString();
    place();
}

void LiveOverlayWindow::place()
{
    const auto screens = QGuiApplication::screens();
    const auto shared = std::ranges::find(screens, m_screenName, &QScreen::name);
    const QScreen* screen = shared == screens.end() ? QGuiApplication::primaryScreen() : *shared;
    if (!screen) return;
    constexpr int gap = 16;
    const QRect frame = screen->availableGeometry().adjusted(gap, gap, -gap, -gap);
    QRect panel(QPoint(), QSize(width, std::min(m_height, frame.height())));
    m_corner == Corner::Top ? panel.moveTopRight(frame.topRight())
                            : panel.moveBottomRight(frame.bottomRight());
    m_window.setPanelGeometry(panel);
}
