#include "OutgoingSpeech.h"

using namespace std::chrono_literals;

namespace {
// It takes 25 s until a dead line is noticed.
constexpr std::chrono::milliseconds longestUnheard = 30s;
constexpr std::chrono::milliseconds beforeVoice = 2s;
// In pieces of 20 ms
constexpr qsizetype longestKeptSpeech = 6000; // with the talk key
constexpr qsizetype longestKeptStream = 500;
}

void OutgoingSpeech::beginConnection(QuillfernLiveClient* client)
{
    m_line = {.client = client};
    if (client && m_isTalkKeyHeld) client->setTalkKeyHeld(true);
}

void OutgoingSpeech::loseConnection()
{
    if (hasConnection()) {
        forgetSentUntil(m_clock.now() - longestUnheard);
        if (!isPushToTalk()) forgetSilence();
    }
    m_line.isLost = true;
}

// The last of it may be a whisper, which isn't noticed.
void OutgoingSpeech::forgetSilence()
{
    const auto voice = std::ranges::find(m_sent, true, &Piece::isVoice);
    forgetSentUntil((voice == m_sent.end() ? m_clock.now() : voice->sentAt) - beforeVoice);
}

void OutgoingSpeech::sendKept()
{
    QByteArrayList pieces;
    for (const Piece& piece : std::exchange(m_sent, {})) pieces += piece.pcm16;
    pieces += std::exchange(m_kept, {});
    const bool hasEnded = m_hasEnded;
    if (pieces.isEmpty() || m_state.isLivePaused()) return;
    beginActivity();
    for (const QByteArray& piece : pieces) send(piece);
    if (!hasEnded) return;
    endActivity(); // only one of the two belongs to the mode
    endStream();
}

void OutgoingSpeech::forgetSentUntil(const QDateTime& time)
{
    while (!m_sent.empty() && m_sent.front().sentAt <= time) m_sent.pop_front();
}

void OutgoingSpeech::endSession()
{
    m_isTalkKeyHeld = m_hasEnded = false;
    m_sent.clear();
    m_kept.clear();
}

void OutgoingSpeech::holdTalkKey(bool isHeld)
{
    if (!m_state.isActive() || !isPushToTalk()) return;
    m_isTalkKeyHeld = isHeld;
    if (m_line.client) m_line.client->setTalkKeyHeld(isHeld);
}

void OutgoingSpeech::beginActivity()
{
    m_hasEnded = false;
    if (mustKeep() || !m_state.isConnected() || !isPushToTalk()) return;
    m_state.isUserSpeechActive.set(true);
    m_line.client->sendActivityStart();
    m_line.isActivityOpen = true;
    m_actions.begun();
}

void OutgoingSpeech::send(const QByteArray& pcm16)
{
    if (m_state.isLivePaused()) return;
    if (!isPushToTalk()) m_hasEnded = false;
    if (mustKeep()) return keep(pcm16);
    if (!m_state.isConnected()) return;
    if (isPushToTalk() && !m_line.isActivityOpen) return; // began on another connection
    forgetSentUntil(m_clock.now() - longestUnheard);
    m_line.client->sendAudio(pcm16);
    m_state.sentAudioChunkCount.set(m_state.sentAudioChunkCount() + 1);
    const bool isVoice = m_actions.sent(pcm16) || m_line.isUtteranceOpen;
    m_sent.push_back({pcm16, m_clock.now(), isVoice});
}

// Hands-free, silence counts as well, for a quiet voice might be taken for it. Ten seconds weigh no
// more than a picture or two of the screen.
void OutgoingSpeech::keep(const QByteArray& pcm16)
{
    if (isPushToTalk() && m_kept.size() >= longestKeptSpeech) return;
    m_kept += pcm16;
    if (!isPushToTalk() && m_kept.size() > longestKeptStream) m_kept.removeFirst();
}

void OutgoingSpeech::endActivity()
{
    m_hasEnded = true;
    if (mustKeep()) return m_state.isUserSpeechActive.set(false);
    if (!m_state.isConnected() || !isPushToTalk()) return;
    m_state.isUserSpeechActive.set(false);
    if (!std::exchange(m_line.isActivityOpen, false)) return;
    m_line.client->sendActivityEnd();
    m_actions.ended();
}

void OutgoingSpeech::endStream()
{
    m_hasEnded = true;
    if (!m_state.isConnected() || isPushToTalk()) return;
    m_state.isUserSpeechActive.set(false);
    m_line.isUtteranceOpen = false;
    m_line.client->sendAudioStreamEnd();
}
