#pragma once

#include "LiveConversation.h"

// Shows the user's screen to the live model. A capture that ends by itself is started once more;
// the session goes on without.
class LiveScreenSharing : private LiveScreen::Listener {
public:
    LiveScreenSharing(LiveSessionState& state, Clock& clock, LiveScreen& screen,
        const LiveConversation& conversation)
        : m_state(state)
        , m_clock(clock)
        , m_screen(screen)
        , m_conversation(conversation)
        , m_waiting(clock, [this] { sendLatestFrame(); })
    {
    }

    Task<> start(std::stop_token stop);
    void stop();
    // The user works there now.
    void moveTo(quint32 screenNumber);
    // The model has seen nothing yet, or not for a while.
    void requestFrame() { m_screen.requestFrame(); }
    // What was seen is not to be read any more.
    void forgetFrame();

    // The newest frame, for a careful reading.
    const std::optional<QByteArray>& latestScreenAnalysisJPEGFrameData() const
    {
        return m_latestFrame;
    }

private:
    void onJPEGFrame(const QByteArray& jpeg) override;
    void onVisibilityChanged() override;
    void onStoppedWithError(const QString& message) override;
    bool isShown() const; // to the model
    void sendLatestFrame();
    Task<> restart(std::chrono::milliseconds delay, std::stop_token stop);
    void publishDebugInfo(std::optional<qsizetype> frameSize);

    LiveSessionState& m_state;
    Clock& m_clock;
    LiveScreen& m_screen;
    const LiveConversation& m_conversation;
    std::optional<QByteArray> m_latestFrame;
    DelayedAction m_waiting; // of the latest frame, until the line has room for it
    TaskSlot m_recovery;
};
