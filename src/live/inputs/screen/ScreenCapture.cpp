#include "ScreenCapture.h"

#include "JpegEncoder.h"
#include "ScreenComposer.h"
#include "base/Localized.h"

#include <sys/socket.h>

using namespace std::chrono_literals;

namespace {

SharedScreen screenToShare(xcb_connection_t* connection, std::optional<quint32> preferred)
{
    const auto screens = xcb_connection_has_error(connection) ? std::vector<SharedScreen>()
                                                              : connectedScreens(connection);
    if (screens.empty())
        throw GeminiScreenShareStreamerError(
            localized("No display is available for screen sharing."));
    if (const auto found = std::ranges::find(screens, preferred, &SharedScreen::number);
        found != screens.end())
        return *found;
    const XcbReply<xcb_query_pointer_reply_t> pointer(xcb_query_pointer_reply(
        connection, xcb_query_pointer(connection, rootWindow(connection)), nullptr));
    for (const SharedScreen& screen : screens)
        if (pointer && screen.frame.contains(pointer->root_x, pointer->root_y)) return screen;
    return screens.front();
}

// Not when it has gone or changed, nor when the preferred one has come back.
bool isStillToBeShared(
    xcb_connection_t* connection, const SharedScreen& screen, std::optional<quint32> preferred)
{
    if (xcb_connection_has_error(connection)) return false;
    const auto screens = connectedScreens(connection);
    auto found = std::ranges::find(screens, preferred, &SharedScreen::number);
    if (found == screens.end())
        found = std::ranges::find(screens, screen.number, &SharedScreen::number);
    return found != screens.end() && found->frame == screen.frame;
}

}

ScreenCapture::ScreenCapture(const GeminiLiveScreenQualityConfiguration& quality,
    const ScreenCaptureApplicationVisibilitySettings& settings,
    const InstalledApplications& installed, std::optional<quint32> preferredScreen,
    LiveScreen::Listener& listener)
    : m_quality(quality)
    , m_installed(installed)
    , m_preferredScreen(preferredScreen)
    , m_listener(listener)
    , m_visibility(ScreenVisibility::of(settings))
{
    const auto copySettings = [this, &settings](const auto&) {
        {
            const std::lock_guard lock(m_mutex);
            m_visibility = ScreenVisibility::of(settings);
        }
        m_listener.onVisibilityChanged();
    };
    m_settingsChanges = {settings.mode.observeChanges(copySettings),
        settings.selectedBundleIdentifiers.observeChanges(copySettings)};
    m_thread = std::jthread([this](std::stop_token stop) { run(stop); });
}

ScreenCapture::~ScreenCapture()
{
    m_thread.request_stop();
    m_thread.join();
    m_started.fail(Cancelled{});
}

Task<> ScreenCapture::untilRunning(std::stop_token stop) const
{
    const std::stop_token end = m_thread.get_stop_token();
    co_await m_started.result(stop);
    if (end.stop_requested()) throw Cancelled{};
}

ScreenVisibility ScreenCapture::visibility() const
{
    const std::lock_guard lock(m_mutex);
    return m_visibility;
}

void ScreenCapture::run(std::stop_token stop)
{
    try {
        const XcbConnection connection = openXcbConnection();
        // A server that is held up by another program must not hold up whoever stops this.
        const std::stop_callback onStop(
            stop, [&] { shutdown(xcb_get_file_descriptor(connection.get()), SHUT_RDWR); });
        const SharedScreen screen = screenToShare(connection.get(), m_preferredScreen);
        later(this, [this, screen] {
            m_screen = screen;
            m_started.resolve(screen);
        });
        sendFrames(connection.get(), screen, stop);
    } catch (const GeminiScreenShareStreamerError& error) {
        later(this, [this, error] {
            if (!m_screen) return m_started.fail(error);
            qWarning("⚠️ Gemini screen share stream stopped: %s", error.what());
            m_listener.onStoppedWithError(QString::fromUtf8(error.what()));
        });
    }
}

void ScreenCapture::sendFrames(
    xcb_connection_t* connection, const SharedScreen& screen, std::stop_token stop)
{
    ScreenComposer composer(connection, m_installed, screen.frame);
    JpegEncoder encoder(m_quality.jpegCompressionFactor);
    const QSize frameSize = m_quality.framePixelSize(screen.frame.size());
    QImage lastImage;
    auto due = std::chrono::steady_clock::now();
    for (auto earliest = due; waitUntil(due, earliest, stop);) {
        const auto now = std::chrono::steady_clock::now();
        const ScreenVisibility allowed = visibility();
        const QImage image = composer.compose(allowed);
        if (!isStillToBeShared(connection, screen, m_preferredScreen))
            throw GeminiScreenShareStreamerError(
                localized("The display can no longer be captured."));
        if (image.isNull()) { // the windows are changing just now
            due = earliest = now + 100ms;
            continue;
        }
        due = now + 1s;
        if (!m_isFrameRequested.exchange(false) && image == lastImage) continue;
        earliest = due;
        const QByteArray jpeg = encoder.encode(image.size() == frameSize
                ? image
                : image.scaled(frameSize, Qt::IgnoreAspectRatio, Qt::SmoothTransformation));
        if (jpeg.isEmpty()) continue;
        lastImage = image.copy();
        later(this, [this, jpeg, allowed] {
            if (visibility() != allowed)
                return requestFrame(); // the user has just hidden something
            m_listener.onJPEGFrame(jpeg);
        });
    }
}

void ScreenCapture::requestFrame()
{
    const std::lock_guard lock(m_mutex);
    m_isFrameRequested = true;
    m_wakeUp.notify_one();
}

bool ScreenCapture::waitUntil(Time due, Time earliest, std::stop_token stop)
{
    std::unique_lock lock(m_mutex);
    m_wakeUp.wait_until(lock, stop, due,
        [&] { return m_isFrameRequested && std::chrono::steady_clock::now() >= earliest; });
    return !stop.stop_requested();
}
