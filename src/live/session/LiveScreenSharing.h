#pragma once

#include "LiveConversation.h"

// Shows the user's screen to the live model. Where it reads each picture again for each answer, a
// new one waits until somebody speaks or asks. A capture that ends by itself is started once more;
// the session goes on without.
class LiveScreenSharing : private LiveScreen::Listener {
public:
    LiveScreenSharing(LiveSessionState& state, Clock& clock, LiveScreen& screen,
        const LiveConversation& conversation)
        : m_state(state)
        , m_clock(clock)
        , m_screen(screen)
        , m_conversation(conversation)
        , m_waiting(clock, [this] { sendNews(); })
    {
    }

    Task<> start(std::stop_token stop);
    void stop();
    // The user works there now.
    void moveTo(quint32 screenNumber);
    // The model of a new connection has seen nothing yet.
    void beginConnection();
    // Nothing was seen for a while.
    void requestFrame() { m_screen.requestFrame(); }
    // The model is to know the screen as it is: while somebody speaks, as soon as the line has
    // room; before a question, at once.
    void followSpeech();
    void prepareQuestion();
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
    bool isVisible() const;
    void lookAgain();
    void sendNews();
    void sendNewsAtOnce();
    Task<> restart(std::chrono::milliseconds delay, std::stop_token stop);
    void publishDebugInfo(std::optional<qsizetype> frameSize);

    LiveSessionState& m_state;
    Clock& m_clock;
    LiveScreen& m_screen;
    const LiveConversation& m_conversation;
    std::optional<QByteArray> m_latestFrame;
    bool m_isNews = false; // to the model of the present connection
    bool m_isLookingAgain = false;
    DelayedAction m_waiting; // of the latest frame, for the line or for somebody who asks
    TaskSlot m_recovery;
};
