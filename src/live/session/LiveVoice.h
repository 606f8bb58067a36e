#pragma once

#include "LiveSessionState.h"
#include "base/DelayedAction.h"
#include "live/inputs/audio/BargeInDetector.h"
#include "live/inputs/audio/LiveMicrophone.h"
#include "live/inputs/audio/LivePlayback.h"

// The model's voice, from its first chunk until the room is silent again. As long as it may be
// heard, the microphone must not take it for the user's.
class LiveVoice {
public:
    LiveVoice(
        LiveSessionState& state, Clock& clock, LiveMicrophone& microphone, LivePlayback& playback);

    bool isPlaying() const { return m_state.isVoiceHeard(); }
    bool isAudible() const { return isPlaying() || m_echo.isPending(); }

    // How much of what it was given is still to be played.
    std::chrono::milliseconds rest() const;

    void play(const QByteArray& pcm16);
    // Drops what is queued, too.
    void stop();

    // What the playback reports. False for a report about sound that was stopped.
    bool handleActivity(bool isPlaying);
    void handleFailure();

    // Whether what the microphone heard meanwhile is the user, who speaks over the model.
    bool isInterruptedBy(double level, double seconds);
    void forgetInterruption() { m_interruption.forget(); }

private:
    void setPlaying(bool isPlaying);
    void updateMicrophoneSuppression();
    void watch();
    void handleMissingEnd();

    LiveSessionState& m_state;
    Clock& m_clock;
    LiveMicrophone& m_microphone;
    LivePlayback& m_playback;

    bool m_isMicrophoneSuppressed = false;
    QDateTime m_queuedEnd; // null once it was stopped: reports of that don't count
    BargeInDetector m_interruption;
    DelayedAction m_watchdog;
    DelayedAction m_echo; // pending while the room still sounds
};
