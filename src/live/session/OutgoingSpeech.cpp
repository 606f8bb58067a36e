#include "OutgoingSpeech.h"

namespace {
constexpr qsizetype longestKeptSpeech = 6000; // pieces of 20 ms
}

void OutgoingSpeech::sendKept()
{
    const auto speech = std::exchange(m_kept, std::nullopt);
    if (!speech || speech->pieces.isEmpty() || !isPushToTalk()) return;
    beginActivity();
    for (const QByteArray& piece : speech->pieces) send(piece);
    if (speech->hasEnded) endActivity();
}

void OutgoingSpeech::holdTalkKey(bool isHeld)
{
    if (!m_state.isConnected() || !isPushToTalk()) return;
    m_line.isTalkKeyHeld = isHeld;
    m_line.client->setTalkKeyHeld(isHeld);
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

bool OutgoingSpeech::send(const QByteArray& pcm16)
{
    if (mustKeep()) {
        if (!m_kept) m_kept = Kept{}; // it began before the connection was lost
        if (m_kept->pieces.size() < longestKeptSpeech) m_kept->pieces += pcm16;
        return false;
    }
    if (!m_state.isConnected() || m_state.isLivePaused()) return false;
    if (isPushToTalk() && !m_line.isActivityOpen) return false; // began on another connection
    m_line.client->sendAudio(pcm16);
    m_state.sentAudioChunkCount.set(m_state.sentAudioChunkCount() + 1);
    return true;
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
    if (!m_state.isConnected() || isPushToTalk()) return;
    m_state.isUserSpeechActive.set(false);
    m_line.isUtteranceOpen = false;
    m_line.client->sendAudioStreamEnd();
}
