#include "SessionTest.h"

#include <random>

namespace {

// Whatever happens in whatever order, and whatever those do who hear of it: once stopped, a session
// leaves nothing running, and each one that went live ends once.
TEST_F(SessionTest, AnySequenceOfEventsCanBeStopped)
{
    std::mt19937 random(20260301);
    const auto chance = [&random](int outOf) { return int(random() % unsigned(outOf)) == 0; };
    session->settings().setCanSelectProvider(true);
    const QuillfernLiveClientError loss("Connection lost");
    const std::vector<std::function<void()>> commands{[&] { session->start(); },
        [&] { session->start(); }, [&] { session->restartSession(); }, [&] { session->stop(); },
        [&] { session->endSessionWithSummary(); }, [&] { session->discardSession(); },
        [&] { session->clearSessionSummary(); }, [&] { session->setLivePaused(chance(2)); },
        [&] { session->setMicrophoneMuted(chance(2)); },
        [&] {
            session->settings().selectLiveProvider(
                chance(2) ? Provider::Gemini : Provider::OpenAIRealtime);
        },
        [&] { session->requests().sendTypedPrompt("text"); },
        [&] {
            session->requests().sendAdaptiveBarQuickAction(
                GeminiLiveAdaptiveBarQuickActionID::Next, "Next");
        },
        [&] { session->requests().requestNextStep(); },
        [&] { session->debugForceReconnect("test"); }, [&] { instruct(chance(2) ? "Text" : ""); }};
    const std::vector<std::function<void()>> events{[&] { commands[random() % commands.size()](); },
        [&] { commands[random() % commands.size()](); }, [&] { screen.isFailing = chance(4); },
        [&] { microphone.failures = chance(4) ? 2 : 0; },
        [&] { screen.isSlow = chance(2), screen.opened = {}; },
        [&] { microphone.isSlow = chance(2), microphone.opened = {}; },
        [&] { screen.opened.resolve(true); }, [&] { microphone.opened.resolve(true); },
        [&] { confirmsAtOnce = chance(2); },
        [&] { run(std::chrono::milliseconds(random() % 5000)); },
        [&] { run(std::chrono::seconds(random() % 1000)); },
        [&] {
            if (screen.listener) screen.listener->onStoppedWithError("gone");
        },
        [&] {
            if (playback.listener) playback.listener->onPlaybackActivityChanged(chance(2));
        },
        [&] {
            if (microphone.listener) microphone.listener->onAudioSuppressed(0.5, 0.3);
        },
        [&] {
            if (microphone.listener) microphone.listener->onAudioActivityStart();
        }};
    const std::vector<std::function<void()>> modelEvents{[&] { modelSays("words"); },
        [&] { userSays("words"); }, [&] { model().onInterrupted(); },
        [&] { model().onModelTurnComplete(); }, [&] { model().onError(loss); },
        [&] { model().onUtteranceStarted(); }, [&] { model().onUtteranceEnded("id"); },
        [&] { model().onUtteranceTranscript("id", chance(2) ? "words" : ""); },
        [&] { model().onModelTurnEmpty(); }, [&] { model().onModelWorkGoesOn(); },
        [&] { model().onGoAway(double(random() % 70)); },
        [&] { model().onSessionResumptionHandle("handle"); },
        [&] { model().onToolCall(GeminiLiveSessionContextSupplement{}); },
        [&] {
            model().onToolCall(
                GeminiLiveDeepThinkingRequest{.id = QUuid::createUuid(), .questionText = "?"});
        },
        [&] { model().onUsageSnapshot({}); },
        [&] { model().onToolCall(GeminiLiveTodoPlanDirective{}); },
        [&] { client->confirmation.resolve(true); }, [&] { client->confirmation.fail(loss); },
        [&] { canonicalSummary.resolve({.summaryText = "text"}), canonicalSummary = {}; }};

    bool isObserving = false;
    const auto answer = [&](const auto&...) {
        if (isObserving && chance(10)) commands[random() % commands.size()]();
    };
    companion.takesWork = true;
    companion.onAnything = answer;
    const LiveSessionState& state = session->state();
    const Observation observations[] = {state.status.observeChanges(answer),
        state.interactionPhase.observeChanges(answer), state.lastNotice.observeChanges(answer),
        state.isMicrophoneMuted.observeChanges(answer),
        state.sessionSummaryState.observeChanges(answer), state.sharedScreen.observeChanges(answer),
        state.conversationTranscriptEntries.observeChanges(answer)};

    int sessionsLive = 0;
    for (int round = 0; round < 2000; ++round) {
        isObserving = true;
        for (int event = 0; event < 25; ++event) {
            const bool isModelThere = client && openClients > 0;
            const auto& list = isModelThere && chance(2) ? modelEvents : events;
            list[random() % list.size()]();
            if (chance(3)) run();
        }
        isObserving = false;
        session->stop();
        ASSERT_EQ(status(), Status::Disconnected) << "round " << round;
        run(30s);
        ASSERT_EQ(status(), Status::Disconnected) << "round " << round;
        expectAllClosed();
        ASSERT_FALSE(HasFailure()) << "round " << round;
        client = nullptr;
        ASSERT_EQ(
            usage.count("gemini_live_session_started"), usage.count("gemini_live_session_ended"));
        sessionsLive += int(usage.count("gemini_live_session_started"));
        ASSERT_LE(qsizetype(history.size()), usage.count("gemini_live_session_ended"));
        usage.clear();
        history.clear();
        clock.advance(1s);
    }
    EXPECT_GT(sessionsLive, 300);
}

}
