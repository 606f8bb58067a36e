#include "LiveVoice.h"

using namespace std::chrono_literals;
using Phase = GeminiLiveInteractionPhase;

namespace {

constexpr auto echoTime = 900ms; // a room's echo outlasts the voice
constexpr auto reportTime = 2s;
constexpr int bytesPerSecond = 24000 * 2;

}

LiveVoice::LiveVoice(
    LiveSessionState& state, Clock& clock, LiveMicrophone& microphone, LivePlayback& playback)
    : m_state(state)
    , m_clock(clock)
    , m_microphone(microphone)
    , m_playback(playback)
    , m_watchdog(clock, [this] { handleMissingEnd(); })
    , m_echo(clock, [this] { updateMicrophoneSuppression(); })
{
}

std::chrono::milliseconds LiveVoice::rest() const
{
    return std::chrono::milliseconds(std::max<qint64>(0, m_clock.now().msecsTo(m_queuedEnd)));
}

void LiveVoice::play(const QByteArray& pcm16)
{
    m_echo.cancel();
    setPlaying(true);
    // Rounded up, or many short chunks would seem to end before they do.
    const std::chrono::milliseconds length(
        (pcm16.size() * 1000 + bytesPerSecond - 1) / bytesPerSecond);
    m_queuedEnd = std::max(m_queuedEnd, m_clock.now()).addDuration(length);
    m_playback.enqueueAudio(pcm16);
    watch();
}

void LiveVoice::stop()
{
    m_playback.stopPlayback();
    m_queuedEnd = {};
    m_watchdog.cancel();
    m_echo.cancel();
    forgetInterruption();
    setPlaying(false);
}

bool LiveVoice::handleActivity(bool isPlaying)
{
    if (m_queuedEnd.isNull()) return false;
    if (isPlaying) {
        m_echo.cancel();
        watch();
    } else {
        m_watchdog.cancel();
        if (m_state.listeningMode() == GeminiLiveListeningMode::HandsFree
            && !m_state.isMicrophoneMuted())
            m_echo.schedule(echoTime);
    }
    setPlaying(isPlaying);
    return true;
}

void LiveVoice::handleFailure()
{
    m_watchdog.cancel();
    setPlaying(false);
}

bool LiveVoice::isInterruptedBy(double level, double seconds)
{
    if (m_state.isActive() && !m_state.isMicrophoneMuted() && isAudible()
        && m_state.listeningMode() == GeminiLiveListeningMode::HandsFree)
        return m_interruption.hears(level, seconds);
    forgetInterruption();
    return false;
}

void LiveVoice::setPlaying(bool isPlaying)
{
    if (isPlaying != this->isPlaying()) m_state.isVoiceHeard.set(isPlaying);
    updateMicrophoneSuppression();
}

void LiveVoice::updateMicrophoneSuppression()
{
    if (m_isMicrophoneSuppressed == isAudible()) return;
    m_isMicrophoneSuppressed = isAudible();
    forgetInterruption(); // a sound at the end of one voice interrupts no other
    m_microphone.setAudioOutputSuppressionActive(m_isMicrophoneSuppressed);
}

// Providers send faster than the voice speaks, so the end of what is queued counts.
void LiveVoice::watch()
{
    m_watchdog.schedule(std::max<std::chrono::milliseconds>(reportTime, rest() + 500ms));
}

// The end of the sound was never reported.
void LiveVoice::handleMissingEnd()
{
    setPlaying(false);
    if (m_state.isConnected() && m_state.interactionPhase() == Phase::Speaking)
        m_state.interactionPhase.set(Phase::Listening);
}
