#pragma once

#include "support/LiveSessionFakes.h"
#include "support/ScriptedProvider.h"
#include "support/WaitUntil.h"

#include <gtest/gtest.h>

#include <cmath>

// Plays for as long as the sound lasts.
class TimedPlayback : public LivePlayback {
public:
    explicit TimedPlayback(Clock& clock) : m_clock(clock), m_end(clock, [this] { tell(false); }) { }

    void setListener(Listener* listener) override { m_listener = listener; }
    void enqueueAudio(const QByteArray& pcm16) override
    {
        if (!m_end.isPending()) {
            m_endsAt = m_clock.now();
            tell(true);
        }
        m_endsAt = m_endsAt.addMSecs(pcm16.size() / 48);
        m_end.schedule(std::chrono::milliseconds(m_clock.now().msecsTo(m_endsAt)));
    }
    void stopPlayback() override
    {
        if (m_end.isPending()) tell(false);
        m_end.cancel();
    }
    void shutDown() override { m_end.cancel(); }

private:
    void tell(bool isActive)
    {
        later(&m_owner, [this, isActive] {
            if (m_listener) m_listener->onPlaybackActivityChanged(isActive);
        });
    }

    Clock& m_clock;
    QObject m_owner;
    Listener* m_listener = nullptr;
    QDateTime m_endsAt;
    DelayedAction m_end;
};

// A whole live session with a provider's real client, of which a test plays both other ends: the
// person in a quiet room, and the provider.
class ScriptedTalk {
public:
    ScriptedTalk(QuillfernLiveProvider provider, GeminiLiveListeningMode mode)
        : isOpenAI(provider == QuillfernLiveProvider::OpenAIRealtime)
        , hasTalkKey(mode == GeminiLiveListeningMode::PushToTalk)
    {
        peer.settings.set("geminiLiveListeningMode", mode);
        session = std::make_unique<LiveSessionManager>(
            LiveSessionManager::Services{
                .makeClient = [this](auto which,
                                  auto setup) { return peer.providers.makeClient(which, setup); },
                .challenges = m_challenges,
                .clientContext = peer.context,
                .settings = peer.settings,
                .clock = peer.clock,
                .standardProvider = provider},
            LiveSessionInputs{.microphone = m_microphone,
                .playback = m_playback,
                .screen = m_screen,
                .sounds = m_sounds,
                .currentApplicationContextText = [](const auto&) { return "Editor"; },
                .screenVisibilityNote = [] { return std::nullopt; },
                .preferredLanguages = [] { return QStringList{"en-GB"}; }},
            display, companion);
        companion.takesWork = true;
        session->start();
        acceptConnection(1);
    }

    void acceptConnection(std::size_t number)
    {
        EXPECT_TRUE(waitUntil([&] {
            return std::ranges::count_if(peer.received, [](const Json& message) {
                return message.contains("setup") || message.contains("session");
            }) == std::ptrdiff_t(number);
        }));
        peer.confirmSetup();
        EXPECT_TRUE(waitUntil([this] { return session->state().isConnected(); }));
        settle();
    }

    void send(const Json& message)
    {
        if (isOpenAI) {
            peer.say(message);
        } else {
            for (const Json& frame : {Json::object(), message, {{"serverContent", Json::object()}}})
                peer.sockets.back()->sendBinaryMessage(jsonText(frame));
        }
        settle();
    }

    void wait(std::chrono::milliseconds time)
    {
        for (; time.count() > 0; time -= tick) {
            peer.clock.advance(tick);
            listen();
            look();
        }
        settle();
    }

    // Until both sides have read what the other has sent.
    void settle()
    {
        peer.clock.advance({});
        QWebSocket& socket = *peer.sockets.back();
        bool isThrough = false;
        const auto pong = QObject::connect(&socket, &QWebSocket::pong, [&] { isThrough = true; });
        socket.ping();
        EXPECT_TRUE(waitUntil([&] { return isThrough || !socket.isValid(); }));
        QObject::disconnect(pong);
        peer.clock.advance({});
        look();
    }

    // How often the provider has received a message with this in it.
    int received(const char* text) const
    {
        return int(std::ranges::count_if(peer.received,
            [text](const Json& message) { return jsonText(message).contains(text); }));
    }
    // Beside the one answer that each speech gets.
    int answersAskedFor() const
    {
        if (isOpenAI) return received("response.create") - (hasTalkKey ? utteranceCount : 0);
        int count = 0;
        bool isSpeaking = false; // then a text only comes along
        for (const Json& message : peer.received) {
            const Json input = message.value("realtimeInput", Json::object());
            if (input.contains("activityStart")) isSpeaking = true;
            if (input.contains("activityEnd")) isSpeaking = false;
            count += !isSpeaking && input.contains("text");
        }
        return count;
    }
    std::string transcript() const
    {
        const auto entries = session->state().fullSessionTranscript().entries();
        EXPECT_TRUE(std::ranges::is_sorted(entries, {}, &GeminiLiveTranscriptEntry::id));
        EXPECT_EQ(entries, session->state().conversationTranscriptEntries());
        return transcriptText(entries).replace('\n', " | ").toStdString();
    }

    const bool isOpenAI;
    const bool hasTalkKey;
    ScriptedProvider peer;
    FakeDisplay display;
    FakeCompanion companion;
    bool isPersonSpeaking = false;
    int utteranceCount = 0; // that have ended
    int responseCount = 0;
    QStringList phases; // as the person saw them

private:
    static constexpr std::chrono::milliseconds tick{20};

    // As the real microphone does.
    void listen()
    {
        LiveMicrophone::Listener* const listener = m_microphone.listener;
        if (!listener) return;
        if (m_microphone.isMuted || m_microphone.isSuppressed) {
            if (m_isSending && !hasTalkKey) listener->onAudioStreamEnd();
            if (m_isSending && hasTalkKey && m_microphone.isMuted) listener->onAudioActivityEnd();
            m_isSending &= hasTalkKey && !m_microphone.isMuted;
            if (!m_microphone.isMuted) listener->onAudioSuppressed(isPersonSpeaking, 0.02);
        } else if (!hasTalkKey || isPersonSpeaking || m_isSending) {
            if (!std::exchange(m_isSending, true) && hasTalkKey) listener->onAudioActivityStart();
            listener->onAudioData(sound());
        }
    }

    // A hum with syllables, or next to nothing.
    QByteArray sound()
    {
        const int rate = m_microphone.setup.sampleRate;
        std::vector<qint16> samples(std::size_t(rate / 50));
        for (qint16& sample : samples) {
            m_seconds += 1.0 / rate;
            const double loudness =
                isPersonSpeaking ? 3000 * std::pow(std::sin(m_seconds * 3 * M_PI), 2) : 0;
            sample = qint16((10 + loudness) * std::sin(m_seconds * 200 * 2 * M_PI));
        }
        return {reinterpret_cast<const char*>(samples.data()), qsizetype(samples.size() * 2)};
    }

    void look()
    {
        const LiveSessionState& state = session->state();
        const QString phase = titleText(
            state.isVoiceHeard() ? GeminiLiveInteractionPhase::Speaking : state.interactionPhase());
        if (!phases.endsWith(phase)) phases += phase;
    }

    ChallengeMilestoneManager m_challenges{peer.clock};
    int m_soundCount = 0;
    GeminiLiveSessionSounds m_sounds{peer.settings, std::make_unique<FakeSound>(m_soundCount),
        std::make_unique<FakeSound>(m_soundCount)};
    FakeMicrophone m_microphone;
    TimedPlayback m_playback{peer.clock};
    FakeScreen m_screen;
    bool m_isSending = false;
    double m_seconds = 0;

public:
    std::unique_ptr<LiveSessionManager> session; // the first to go
};
