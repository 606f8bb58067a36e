#include "LiveScreenSharing.h"

#include "base/Failure.h"
#include "base/Localized.h"

using namespace std::chrono_literals;

static constexpr auto longestWait = 30s; // hands-free, for a whisper goes unnoticed

Task<> LiveScreenSharing::start(std::stop_token stop)
{
    co_await m_screen.start(*this, stop);
    publishDebugInfo(std::nullopt);
    const auto screen = m_screen.selectedScreen();
    // It stays the one to be seen when the screens are arranged anew.
    if (screen && !m_state.sharedScreen()) m_screen.preferScreen(screen->number);
    m_state.sharedScreen.set(screen);
}

void LiveScreenSharing::stop()
{
    m_recovery.cancel();
    m_screen.stop();
    m_screen.preferScreen(std::nullopt);
    m_state.sharedScreen.set(std::nullopt);
    forgetFrame();
}

void LiveScreenSharing::moveTo(quint32 screenNumber)
{
    const auto& shared = m_state.sharedScreen();
    if (!m_state.isActive() || !shared) return;
    m_screen.preferScreen(screenNumber); // it may be seen already, in place of an unplugged one
    if (shared->number == screenNumber) return;
    m_screen.stop(); // nothing more of the other one
    forgetFrame();
    m_recovery.start([this](std::stop_token stop) { return restart(0s, stop); });
}

void LiveScreenSharing::forgetFrame()
{
    m_waiting.cancel();
    m_isNews = m_isLookingAgain = false;
    m_latestFrame = std::nullopt;
    if (m_conversation.client()) m_conversation.client()->forgetScreen();
    m_state.sharedScreenDebugInfo.set(std::nullopt);
    m_state.hasCurrentScreenAnalysisFrame.set(false);
}

void LiveScreenSharing::onJPEGFrame(const QByteArray& jpeg)
{
    if (!isVisible()) return;
    const bool isDue = std::exchange(m_isLookingAgain, false) || !m_latestFrame
        || !traitsOf(m_state.liveProvider()).sendsEachPicture;
    m_isNews |= jpeg != m_latestFrame;
    m_latestFrame = jpeg;
    m_state.hasCurrentScreenAnalysisFrame.set(true);
    publishDebugInfo(jpeg.size());
    if (isDue) return sendNews();
    if (m_isNews && m_state.listeningMode() == GeminiLiveListeningMode::HandsFree)
        m_waiting.scheduleNoLaterThan(longestWait);
}

void LiveScreenSharing::onVisibilityChanged()
{
    forgetFrame();
    requestFrame();
}

// Between two connections, too: the next one begins with what was seen last.
bool LiveScreenSharing::isVisible() const
{
    return m_state.isActive() && !m_state.isLivePaused() && !m_conversation.isScreenLocked();
}

void LiveScreenSharing::beginConnection()
{
    m_isNews = m_latestFrame.has_value();
    if (m_isNews)
        sendNewsAtOnce();
    else
        requestFrame();
}

void LiveScreenSharing::followSpeech()
{
    sendNews();
    lookAgain();
}

void LiveScreenSharing::prepareQuestion()
{
    sendNewsAtOnce();
    lookAgain();
}

// The newest picture may be a second old: "Done!" is said at once.
void LiveScreenSharing::lookAgain()
{
    if (!std::exchange(m_isLookingAgain, true)) requestFrame();
}

void LiveScreenSharing::sendNews()
{
    if (m_isNews && m_state.isConnected() && !m_conversation.client()->isReadyForVideoFrame())
        return m_waiting.schedule(100ms);
    sendNewsAtOnce();
}

void LiveScreenSharing::sendNewsAtOnce()
{
    if (!m_isNews || !m_state.isConnected() || !isVisible()) return;
    m_waiting.cancel();
    m_isNews = false;
    m_conversation.client()->sendVideoFrame(*m_latestFrame);
}

void LiveScreenSharing::onStoppedWithError(const QString& message)
{
    if (!m_state.isActive() || m_recovery.isRunning()) return;
    forgetFrame();
    m_state.showMessage(localizedFormat(
        "Screen sharing paused: %@. Reconnecting screen sharing automatically.", {message}));
    m_recovery.start([this](std::stop_token stop) { return restart(1s, stop); });
}

Task<> LiveScreenSharing::restart(std::chrono::milliseconds delay, std::stop_token stop)
{
    co_await m_clock.sleep(delay, stop);
    m_screen.stop();
    std::optional<QString> message;
    try {
        co_await start(stop);
    } catch (const std::exception& error) {
        m_state.sharedScreenDebugInfo.set(std::nullopt);
        message = localizedFormat("Screen sharing paused: %@", {failureText(error)});
    }
    if (m_state.isActive()) m_state.showMessage(message);
}

void LiveScreenSharing::publishDebugInfo(std::optional<qsizetype> frameSize)
{
    const auto screen = m_screen.selectedScreen();
    if (!screen) return m_state.sharedScreenDebugInfo.set(std::nullopt);
    auto info = m_state.sharedScreenDebugInfo().value_or(GeminiLiveSharedScreenDebugInfo());
    info.displayName = screen->name;
    info.displayID = screen->number;
    info.screenFrame = screen->frame;
    info.visibleFrame = screen->visibleFrame;
    info.capturePixelSize = m_screen.selectedCapturePixelSize();
    if (frameSize) {
        info.lastFrameDate = m_clock.now();
        info.lastFrameByteCount = frameSize;
    }
    m_state.sharedScreenDebugInfo.set(info);
}
