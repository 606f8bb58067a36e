#pragma once

#include "LiveSessionState.h"
#include "base/Clock.h"
#include "live/providers/QuillfernLiveClient.h"

// The user's speech on its way from the microphone to the provider, and whether it still goes on.
// What is said while there is no connection waits for the next one: hands-free, the last 10 s.
// There it comes behind what was sent on the last one since words or an answer came, up to 30 s:
// nobody may have heard it. Hands-free, that begins shortly before the first voice.
class OutgoingSpeech {
public:
    struct Actions {
        // Of speech with the talk key, when the provider has been told.
        std::function<void()> begun;
        std::function<void()> ended;
        std::function<bool(const QByteArray& pcm16)> sent; // tells whether it is a voice
    };
    OutgoingSpeech(LiveSessionState& state, Clock& clock, Actions actions)
        : m_state(state)
        , m_clock(clock)
        , m_actions(std::move(actions))
    {
    }

    // None between connections.
    void beginConnection(QuillfernLiveClient* client);
    void loseConnection();
    bool hasConnection() const { return m_line.client && !m_line.isLost; }
    void sendKept();
    // It was heard, or is not to be answered any more.
    void forgetSent() { m_sent.clear(); }
    void forgetSentUntil(const QDateTime& time);
    void endSession();

    bool isUnderWay() const
    {
        return m_isTalkKeyHeld || m_line.isActivityOpen || m_line.isUtteranceOpen;
    }
    bool isTalkKeyHeld() const { return m_isTalkKeyHeld; }
    bool isActivityOpen() const { return m_line.isActivityOpen; }
    void holdTalkKey(bool isHeld);
    // Hands-free, where the provider tells.
    void setUtteranceOpen(bool isOpen) { m_line.isUtteranceOpen = isOpen; }

    // From the microphone. An activity is speech with the talk key, the stream is hands-free.
    void beginActivity();
    void send(const QByteArray& pcm16);
    void endActivity();
    void endStream();

private:
    // What dies with a connection
    struct Line {
        QuillfernLiveClient* client = nullptr;
        bool isLost = false;
        bool isActivityOpen = false;
        bool isUtteranceOpen = false;
    };
    struct Piece {
        QByteArray pcm16;
        QDateTime sentAt;
        bool isVoice;
    };

    bool isPushToTalk() const
    {
        return m_state.listeningMode() == GeminiLiveListeningMode::PushToTalk;
    }
    bool mustKeep() const { return m_state.isActive() && !hasConnection(); }
    void forgetSilence();
    void keep(const QByteArray& pcm16);

    LiveSessionState& m_state;
    Clock& m_clock;
    const Actions m_actions;
    Line m_line;
    bool m_isTalkKeyHeld = false;
    // Both are of one press of the talk key or of several, or of the stream.
    std::deque<Piece> m_sent;
    QByteArrayList m_kept;
    bool m_hasEnded = false; // the last of them
};
