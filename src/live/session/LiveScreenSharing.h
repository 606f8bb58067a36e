#pragma once

#include "LiveSessionInputs.h"
#include "LiveSessionState.h"
#include "base/DelayedAction.h"

// Shows the user's screen to the live model. A capture that ends by itself is started once more;
// the session goes on without.
class LiveScreenSharing : private LiveScreen::Listener {
public:
    // Frames go to `sendFrame` while the session is connected and not paused.
    LiveScreenSharing(LiveSessionState& state, Clock& clock, LiveScreen& screen,
        std::function<void(const QByteArray& jpeg)> sendFrame);

    Task<> start(std::stop_token stop);
    void stop();
    // The model has seen nothing yet, or not for a while.
    void requestFrame() { m_screen.requestFrame(); }
    // What was seen is not to be read any more.
    void forgetFrame();

    std::optional<SharedScreen> selectedScreen() const { return m_screen.selectedScreen(); }
    // The newest frame, for a careful reading.
    const std::optional<QByteArray>& latestScreenAnalysisJPEGFrameData() const
    {
        return m_latestFrame;
    }

private:
    void onJPEGFrame(const QByteArray& jpeg) override;
    void onStoppedWithError(const QString& message) override;
    Task<> restart(std::stop_token stop);
    void publishDebugInfo(std::optional<qsizetype> frameSize);

    LiveSessionState& m_state;
    Clock& m_clock;
    LiveScreen& m_screen;
    const std::function<void(const QByteArray&)> m_sendFrame;
    std::optional<QByteArray> m_latestFrame;
    TaskSlot m_recovery;
};
