#include "OutgoingSpeech.h"

namespace {
// In pieces of 20 ms
constexpr qsizetype longestKeptSpeech = 6000; // with the talk key
constexpr qsizetype longestKeptStream = 500;
}

void OutgoingSpeech::beginConnection(QuillfernLiveClient* client)
{
    m_line = {.client = client};
    if (client && m_isTalkKeyHeld) client->setTalkKeyHeld(true);
}

void OutgoingSpeech::sendKept()
{
    const auto speech = std::exchange(m_kept, std::nullopt);
    if (!speech || speech->pieces.isEmpty() || m_state.isLivePaused()) return;
    beginActivity();
    for (const QByteArray& piece : speech->pieces) send(piece);
    if (!speech->hasEnded) return;
    endActivity(); // only one of the two belongs to the mode
    endStream();
}

void OutgoingSpeech::endSession()
{
    m_isTalkKeyHeld = false;
    m_kept = std::nullopt;
}

void OutgoingSpeech::holdTalkKey(bool isHeld)
{
    if (!m_state.isActive() || !isPushToTalk()) return;
    m_isTalkKeyHeld = isHeld;
    if (m_line.client) m_line.client->setTalkKeyHeld(isHeld);
}

void OutgoingSpeech::beginActivity()
{
    if (mustKeep()) {
        if (!m_kept) m_kept = Kept{};
        m_kept->hasEnded = false;
        return;
    }
    if (!m_state.isConnected() || !isPushToTalk()) return;
    m_state.isUserSpeechActive.set(true);
    m_line.client->sendActivityStart();
    m_line.isActivityOpen = true;
    m_actions.begun();
}

void OutgoingSpeech::send(const QByteArray& pcm16)
{
    if (m_state.isLivePaused()) return;
    if (mustKeep()) return keep(pcm16);
    if (!m_state.isConnected()) return;
    if (isPushToTalk() && !m_line.isActivityOpen) return; // began on another connection
    m_line.client->sendAudio(pcm16);
    m_state.sentAudioChunkCount.set(m_state.sentAudioChunkCount() + 1);
    m_actions.sent(pcm16);
}

// Hands-free, silence counts as well, for a quiet voice might be taken for it. Ten seconds weigh no
// more than a picture or two of the screen.
void OutgoingSpeech::keep(const QByteArray& pcm16)
{
    if (!m_kept) m_kept = Kept{}; // it began before the connection was lost
    if (isPushToTalk()) {
        if (m_kept->pieces.size() < longestKeptSpeech) m_kept->pieces += pcm16;
        return;
    }
    m_kept->hasEnded = false;
    m_kept->pieces += pcm16;
    if (m_kept->pieces.size() > longestKeptStream) m_kept->pieces.removeFirst();
}

void OutgoingSpeech::endActivity()
{
    if (mustKeep()) {
        m_state.isUserSpeechActive.set(false);
        if (m_kept) m_kept->hasEnded = true;
        return;
    }
    if (!m_state.isConnected() || !isPushToTalk()) return;
    m_state.isUserSpeechActive.set(false);
    if (!std::exchange(m_line.isActivityOpen, false)) return;
    m_line.client->sendActivityEnd();
    m_actions.ended();
}

void OutgoingSpeech::endStream()
{
    if (m_kept) m_kept->hasEnded = true;
    if (!m_state.isConnected() || isPushToTalk()) return;
    m_state.isUserSpeechActive.set(false);
    m_line.isUtteranceOpen = false;
    m_line.client->sendAudioStreamEnd();
}
