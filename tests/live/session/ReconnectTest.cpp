#include "SessionTest.h"

namespace {

TEST_F(SessionTest, LostConnectionIsReplacedWithWhatWasSaid)
{
    goLive();
    userSays("Where were we?");
    model().onToolCall(
        GeminiLiveTodoPlanDirective{.plan = GeminiLiveTodoPlan{"Plan", "a",
                                        {{"a", "Write", {}, GeminiLiveTodoTaskStatus::Active}}}});
    loseConnection();
    EXPECT_EQ(session->state().lastErrorMessage(),
        "Live connection interrupted. Reconnecting automatically.");
    run(2s);
    loseConnection(); // absorbed
    EXPECT_EQ(clientCount, 1);
    run(1s);
    EXPECT_EQ(clientCount, 2);
    EXPECT_EQ(status(), Status::Connected);
    EXPECT_EQ(openClients, 1);
    EXPECT_EQ(connectedSounds, 1);
    EXPECT_EQ(session->state().lastErrorMessage(), std::nullopt);
    const QString context = client->setup.sessionContextText;
    EXPECT_TRUE(context.startsWith("Live session reconnect continuity context:\n"));
    EXPECT_TRUE(context.contains("1. id=a [active current] Write"));
    EXPECT_TRUE(context.endsWith("Recent conversation transcript:\nYou: Where were we?"));
    session->stop();
    EXPECT_EQ(history.size(), 1u);
    EXPECT_EQ(lastUsage["reconnect_count"], 1);
}

TEST_F(SessionTest, LossAfterAGoAwayDoesNotWaitForItsEnd)
{
    goLive();
    for (int notice = 0; notice < 3; ++notice) model().onGoAway(60);
    run(2s);
    EXPECT_EQ(status(), Status::Connected) << "it is one end";
    loseConnection();
    run(3s);
    EXPECT_EQ(clientCount, 2);
    run(60s);
    EXPECT_EQ(clientCount, 2);
}

TEST_F(SessionTest, AnAnnouncedEndWaitsForAnAnswerWhileThereMayBeOne)
{
    const auto answer = [this] {
        modelSays("The second step");
        model().onModelTurnComplete();
    };
    const struct {
        std::function<void()> afterSixSeconds;
        std::chrono::milliseconds wait;
    } cases[] = {{[] {}, 10s}, {[this] { loseConnection(); }, 6s}, {answer, 7s}};
    for (const auto& [happen, wait] : cases) {
        SCOPED_TRACE(wait.count());
        goLive();
        const int clients = clientCount;
        model().onGoAway(60);
        run(44500ms);
        userSays("What should I do next?");
        run(500ms + 5950ms);
        happen();
        run(wait - 6s);
        EXPECT_EQ(clientCount, clients);
        run(100ms);
        EXPECT_EQ(clientCount, clients + 1);
        EXPECT_EQ(status(), Status::Connected);
        session->stop();
    }
}

TEST_F(SessionTest, TimeLeftDecidesWhenToReconnect)
{
    for (const auto& [secondsLeft, delay] :
        std::vector<std::pair<std::optional<double>, std::chrono::milliseconds>>{{60, 45s},
            {16.5, 1500ms}, {16, 1s}, {-5, 1s}, {std::nullopt, 3s}, {std::nan(""), 3s},
            {1e300, 86385s}}) {
        goLive();
        const int clients = clientCount;
        model().onGoAway(secondsLeft);
        if (delay < 900s) {
            run(delay - 1ms);
            EXPECT_EQ(clientCount, clients) << secondsLeft.value_or(0);
            run(1ms);
            EXPECT_EQ(clientCount, clients + 1) << secondsLeft.value_or(0);
        }
        session->stop();
    }
}

TEST_F(SessionTest, ThirdLossInARowEndsTheSessionWithItsMemory)
{
    goLive();
    userSays("Important");
    for (int loss = 0; loss < 2; ++loss) {
        loseConnection();
        run(3s);
        EXPECT_EQ(status(), Status::Connected);
    }
    loseConnection("The end");
    run();
    EXPECT_EQ(status(), Status::Stopping);
    run(12s);
    EXPECT_EQ(status(), Status::Disconnected);
    ASSERT_EQ(history.size(), 1u);
    EXPECT_EQ(history[0].endReason, "reconnect_exhausted_local_summary_timeout");
    EXPECT_TRUE(history[0].summary->summaryText.contains("Important"));
    EXPECT_EQ(session->state().lastErrorMessage(), "The connection was lost. Everything is saved.");
    EXPECT_TRUE(session->state().isConnectionLost());
    expectAllClosed();
}

TEST_F(SessionTest, StableConnectionForgetsEarlierLosses)
{
    goLive();
    for (int loss = 0; loss < 4; ++loss) {
        loseConnection();
        run(3s);
        EXPECT_EQ(status(), Status::Connected) << loss;
        run(45s);
    }
}

TEST_F(SessionTest, FirstAnswerAfterAReconnectIsHeard)
{
    goLive();
    userSays("Hello");
    modelSays("A long story", 10s);
    microphone.listener->onAudioSuppressed(0.5, 0.3); // the user speaks over it
    EXPECT_EQ(phase(), Phase::Listening);
    EXPECT_EQ(playback.queued, 0);
    modelSays("that goes on");
    EXPECT_EQ(playback.queued, 0);
    loseConnection();
    run(3s);
    modelSays("Yes?");
    EXPECT_GT(playback.queued, 0);
}

TEST_F(SessionTest, TellsOfAQuestionThatALostConnectionLeavesUnanswered)
{
    const auto types = [this](const char* text) {
        EXPECT_TRUE(session->requests().sendTypedPrompt(text));
    };
    const auto answer = [this] {
        modelSays("Four.");
        model().onModelTurnComplete();
    };
    const auto think = [this] { model().onModelProgress(GeminiLiveModelProgressKind::ModelTurn); };
    const struct {
        const char* name;
        std::function<void()> happen;
        bool isTold;
    } cases[] = {{"typed", [&] { types("Two and two?"); }, true},
        {"spoken", [this] { userSays("Two and two?"); }, true},
        {"typed after a murmur",
            [&] {
                microphone.listener->onAudioData(voice(200ms));
                types("Two and two?");
            },
            true},
        {"thought about",
            [&] {
                types("Two and two?");
                think();
            },
            true},
        {"typed into an answer",
            [&] {
                modelSays("A story", 10s);
                types("Two and two?");
            },
            true},
        {"answered",
            [&] {
                types("Two and two?");
                answer();
            },
            false},
        {"half answered",
            [&] {
                types("A story");
                modelSays("Once", 10s);
            },
            false},
        {"on a line whose end was announced",
            [&] {
                model().onGoAway(60);
                types("Two and two?");
            },
            false},
        {"while work goes on elsewhere",
            [&] {
                companion.takesWork = true;
                types("Think");
                model().onToolCall(GeminiLiveDeepThinkingRequest{.questionText = "Why?"});
            },
            false},
        {"nothing but the invitation", [this] { run(4s); }, false}};
    for (const auto& [name, happen, isTold] : cases) {
        goLive();
        happen();
        loseConnection();
        run(3s);
        EXPECT_EQ(status(), Status::Connected) << name;
        EXPECT_EQ(session->state().lastErrorMessage().value_or("-"),
            isTold ? "No answer came. Try again." : "-")
            << name;
        loseConnection();
        run(3s);
        EXPECT_EQ(session->state().lastErrorMessage(), std::nullopt) << name << ", once";
        session->stop();
    }
}

TEST_F(SessionTest, WhoAsksAgainMissesNoAnswer)
{
    for (const bool isReconnected : {false, true}) {
        goLive();
        session->requests().sendTypedPrompt("Two and two?");
        loseConnection();
        if (isReconnected) run(3s);
        EXPECT_EQ(
            session->state().lastErrorMessage() == "No answer came. Try again.", isReconnected);
        microphone.listener->onAudioData(voice(200ms));
        if (!isReconnected) run(3s);
        EXPECT_EQ(session->state().lastErrorMessage(), std::nullopt);
        session->stop();
    }
}

// As where a key turns out not to search the web.
TEST_F(SessionTest, BeginsAgainWhereItsConnectionWasOnlySetUpWrongly)
{
    using Next = QuillfernLiveClientError::Next;
    const auto refuse = [this] {
        model().onError(QuillfernLiveClientError("No quota", Next::OtherSetup));
    };
    for (const char* opening : {"[quillfern starter nudge]", "[quillfern guide start request]"}) {
        for (const bool isAsked : {false, true}) {
            screen.isSlow = !isAsked;
            screen.opened = {};
            session->start();
            run(isAsked ? 4s : 0s);
            refuse();
            screen.opened.resolve(true);
            run(3s);
            EXPECT_EQ(status(), Status::Connected);
            EXPECT_TRUE(client->texts.isEmpty());
            run(4s);
            EXPECT_TRUE(client->lastText().startsWith(opening)) << opening << isAsked;
            session->stop();
        }
        companion.sessionInstructions = {
            .text = "Guide text", .guide = SessionInstructions::Guide{.name = "Blog"}};
    }
}

TEST_F(SessionTest, AFreshConnectionKnowsTheEndOfTheWholeTalk)
{
    goLive();
    for (int line = 0; line < 300; ++line) {
        session->requests().sendTypedPrompt("Line " + QString::number(line) + " of a long talk");
        modelSays("Yes");
        model().onModelTurnComplete();
        run(2s);
    }
    loseConnection();
    run(3s);
    const QString context = client->setup.sessionContextText;
    EXPECT_TRUE(context.contains("Line 200 ") && context.contains("Line 299 "));
    EXPECT_FALSE(context.contains("Line 100 "));
    EXPECT_LE(context.section("Recent conversation transcript:\n", 1).size(), 6000);
}

TEST_F(PushToTalkTest, ResumesWhereTheProviderCan)
{
    goLive();
    EXPECT_TRUE(microphone.isMuted);
    model().onSessionResumptionHandle("handle");
    loseConnection();
    run(3s);
    EXPECT_EQ(client->handle, "handle");
    EXPECT_EQ(client->setup.sessionContextText, "") << "the provider knows it all";

    loseConnection("Closed (code: 1007)"); // it doesn't like the handle
    run(3s);
    EXPECT_EQ(client->handle, std::nullopt);
    EXPECT_EQ(status(), Status::Connected);

    model().onSessionResumptionHandle("of this talk");
    session->stop();
    goLive();
    loseConnection();
    run(3s);
    EXPECT_EQ(client->handle, std::nullopt);
}

// It would go on with the plan that it knows.
TEST_F(PushToTalkTest, ResumesNoModelWhosePlanHasChangedElsewhere)
{
    goLive();
    model().onSessionResumptionHandle("handle");
    companion.onLookForNews = [this] {
        display.plan = GeminiLiveTodoPlan{"Move", "a", {{"a", "Pack"}}};
    };
    loseConnection();
    run(3s);
    EXPECT_EQ(client->handle, std::nullopt);
    EXPECT_TRUE(client->setup.sessionContextText.contains("Pack"));
    loseConnection(); // before the new talk has a handle
    run(3s);
    EXPECT_EQ(clientCount, 3);
    EXPECT_EQ(client->handle, std::nullopt);
}

TEST_F(PushToTalkTest, FailedResumptionFallsBackOnceAndLeavesNothingOpen)
{
    goLive();
    userSays("Hello");
    model().onSessionResumptionHandle("handle");
    confirmsAtOnce = false;
    loseConnection();
    run(3s);
    client->confirmation.fail(QuillfernLiveClientError("refused"));
    run();
    EXPECT_EQ(clientCount, 3);
    EXPECT_EQ(openClients, 1);
    EXPECT_EQ(client->handle, std::nullopt);
    EXPECT_EQ(session->state().lastErrorMessage(),
        "Gemini Live resume failed. Starting a fresh Live connection.");
    client->confirmation.fail(QuillfernLiveClientError("refused again"));
    run();
    EXPECT_EQ(clientCount, 3);
    EXPECT_EQ(openClients, 0);
    run(12s);
    EXPECT_EQ(status(), Status::Disconnected);
    expectAllClosed();
}

TEST_F(PushToTalkTest, WithoutACredentialThereIsNoFreshConnectionEither)
{
    goLive();
    model().onSessionResumptionHandle("handle");
    confirmsAtOnce = false;
    loseConnection();
    run(3s);
    client->confirmation.fail(LiveSessionTokenProviderError("Signed out", 401));
    run();
    EXPECT_EQ(clientCount, 2);
    EXPECT_EQ(status(), Status::failed("Signed out")) << "nothing was said, so nothing is saved";
}

TEST_F(PushToTalkTest, SpeechThatBeganOnAnotherConnectionIsNotEndedThere)
{
    goLive();
    session->setMicrophoneMuted(false);
    microphone.listener->onAudioActivityStart();
    microphone.listener->onAudioData("voice");
    EXPECT_EQ(client->log, QStringList({"start", "audio"}));
    run(30s); // too long ago to be said again
    loseConnection();
    run(3s);
    client->log.clear();
    microphone.listener->onAudioData("voice");
    microphone.listener->onAudioActivityEnd();
    EXPECT_TRUE(client->log.isEmpty());
    microphone.listener->onAudioActivityStart();
    microphone.listener->onAudioActivityEnd();
    EXPECT_EQ(client->log, QStringList({"start", "end"}));
}

TEST_F(PushToTalkTest, WhatIsSaidDuringAReconnectReachesTheNewConnection)
{
    for (const bool isKeyHeld : {true, false}) {
        goLive();
        confirmsAtOnce = false;
        loseConnection();
        session->setMicrophoneMuted(false);
        microphone.listener->onAudioActivityStart();
        microphone.listener->onAudioData("one");
        session->deepThinking().sendResult("The plan is written");
        run(4s); // the old connection is gone, the new one not yet there
        microphone.listener->onAudioData("two");
        if (!isKeyHeld) {
            microphone.listener->onAudioActivityEnd();
            session->setLivePaused(true); // as the talk key does meanwhile
        }
        client->confirmation.resolve(true);
        run();
        EXPECT_FALSE(session->state().isLivePaused());
        EXPECT_EQ(microphone.isMuted, !isKeyHeld);
        QStringList expected{"frame", "start", "audio", "audio"};
        if (!isKeyHeld) expected << "end";
        EXPECT_EQ(client->log, expected);
        EXPECT_EQ(client->textsBeforeSpeech, QStringList("The plan is written"))
            << "which would cut off the answer to the speech";
        session->stop();
        confirmsAtOnce = true;
    }
}

TEST_F(SessionTest, TheLastTenSecondsOfAReconnectAreHeardUnlessPaused)
{
    const auto say = [this](const char* sound) { microphone.listener->onAudioData(sound); };
    const struct {
        const char* name;
        std::function<void()> happen;
        QByteArray heard;
        bool hasEnded = false;
    } cases[] = {{"nothing", [] {}, "one two"},
        {"ten seconds",
            [&] {
                for (int piece = 0; piece < 499; ++piece) say("-");
            },
            QByteArray(499, '-') + " two"},
        {"a pause", [&] { session->setLivePaused(true); }, ""},
        {"a short pause",
            [&] {
                session->setLivePaused(true);
                say("secret");
                session->setLivePaused(false);
            },
            "one two"},
        {"no more sound",
            [&] {
                say(" two");
                microphone.listener->onAudioStreamEnd();
                microphone.listener = nullptr;
            },
            "one two", true},
        {"another session",
            [&] {
                session->stop();
                confirmsAtOnce = true;
                goLive();
            },
            " two"}};
    for (const auto& [name, happen, heard, hasEnded] : cases)
        for (const auto when : {0s, 3s}) { // still lost, already connecting
            SCOPED_TRACE(name);
            goLive();
            confirmsAtOnce = false;
            loseConnection();
            say("one");
            run(when);
            happen();
            run(4s); // the old connection is gone, the new one not yet there
            if (microphone.listener) say(" two");
            client->confirmation.resolve(true);
            run();
            EXPECT_EQ(client->sound, heard);
            EXPECT_EQ(client->log.contains("stream end"), hasEnded);
            session->stop();
            confirmsAtOnce = true;
        }
}

TEST_F(SessionTest, WhatNobodyHasHeardIsSaidAgain)
{
    const auto say = [this](const QByteArray& sound) {
        run(20ms);
        microphone.listener->onAudioData(sound);
    };
    const QByteArray one = voice(100ms);
    companion.takesWork = true;
    const struct {
        const char* name;
        std::function<void()> happen;
        QByteArray heardNext;
    } cases[] = {{"nothing", [] {}, one + " two"},
        {"25 seconds", [this] { run(25s); }, one + " two"},
        {"half a minute", [this] { run(30s); }, " two"},
        {"a thought", [this] { model().onModelProgress(GeminiLiveModelProgressKind::ModelTurn); },
            one + " two"},
        {"an answer", [this] { modelSays("Yes?"); }, " two"},
        {"a card", [this] { model().onToolCall(GeminiQuillfernDirective{.titleText = "One"}); },
            " two"},
        {"work", [this] { model().onToolCall(GeminiLiveDeepThinkingRequest{}); }, " two"},
        {"work, while they go on",
            [&] {
                model().onUtteranceEnded("1");
                model().onUtteranceStarted();
                say(" and a half");
                model().onToolCall(GeminiLiveDeepThinkingRequest{});
            },
            " and a half two"},
        {"work that can't begin",
            [this] {
                companion.takesWork = false;
                model().onToolCall(GeminiLiveDeepThinkingRequest{});
            },
            one + " two"},
        {"a challenge", [this] { model().onToolCall(ChallengeRecord{.title = "One"}); }, " two"},
        {"a step of it", [this] { model().onToolCall(ChallengeProgressUpdate{}); }, " two"},
        {"its words", [this] { userSays("One"); }, " two"},
        {"its words, while they go on",
            [&] {
                model().onUtteranceEnded("1");
                say(" and a half");
                model().onUtteranceTranscript("1", "One");
            },
            " and a half two"},
        {"a pause",
            [this] {
                session->setLivePaused(true);
                session->setLivePaused(false);
            },
            " two"},
        {"a locked screen",
            [this] {
                session->setScreenLocked(true);
                session->setScreenLocked(false);
            },
            " two"},
        {"another session",
            [this] {
                session->stop();
                goLive();
            },
            " two"}};
    for (const auto& [name, happen, heardNext] : cases) {
        SCOPED_TRACE(name);
        goLive();
        say(one);
        happen();
        loseConnection();
        say(" two");
        run(3s);
        EXPECT_EQ(client->sound, heardNext);
        userSays("Two");
        loseConnection();
        run(3s);
        EXPECT_EQ(client->sound, "") << "it was heard";
        session->stop();
    }
}

TEST_F(SessionTest, OfSilenceOnlyTheEndIsSaidAgain)
{
    const QByteArray aloud = voice(100ms);
    const struct {
        const char* name;
        QByteArray sixthSecond;
        bool doesProviderNotice;
        QByteArray heardAgain;
    } cases[] = {{"silence", "5", false, "8"}, {"a voice", aloud, false, "4" + aloud + "678"},
        {"a whisper", "5", true, "45678"}};
    for (const auto& [name, sixthSecond, doesProviderNotice, heardAgain] : cases) {
        SCOPED_TRACE(name);
        goLive();
        for (int second = 0; second < 9; ++second) {
            if (second == 5 && doesProviderNotice) model().onUtteranceStarted();
            microphone.listener->onAudioData(
                second == 5 ? sixthSecond : QByteArray::number(second));
            run(1s);
        }
        loseConnection();
        run(3s);
        EXPECT_EQ(client->sound, heardAgain);
        session->stop();
    }
}

TEST_F(PushToTalkTest, ASentenceThatAReplacementCutsInTwoIsSaidAsOne)
{
    const auto letGo = [this] {
        session->setMicrophoneMuted(true);
        microphone.listener->onAudioActivityEnd();
    };
    const QStringList whole{"frame", "start", "audio", "audio", "end"};
    const struct {
        const char* name;
        std::function<void()> beforeTheLoss;
        std::function<void()> afterIt;
        QStringList heardNext;
    } cases[] = {{"the key is held", [] {}, letGo, whole},
        {"half of it has words", [this] { userSays("One"); }, letGo, whole},
        {"it has ended", letGo, [] {}, whole},
        {"it has ended and has words",
            [&] {
                letGo();
                userSays("One two");
            },
            [] {}, {"frame"}},
        {"it has ended and got a card",
            [&] {
                letGo();
                model().onToolCall(GeminiQuillfernDirective{.titleText = "One two"});
            },
            [] {}, {"frame"}}};
    for (const auto& [name, beforeTheLoss, afterIt, heardNext] : cases) {
        SCOPED_TRACE(name);
        goLive();
        model().onSessionResumptionHandle("handle");
        run(20ms);
        session->setMicrophoneMuted(false);
        microphone.listener->onAudioActivityStart();
        microphone.listener->onAudioData("one");
        run(5s); // somebody who thinks, or whispers
        microphone.listener->onAudioData(" two");
        beforeTheLoss();
        loseConnection();
        run(3s);
        EXPECT_EQ(client->handle, "handle");
        afterIt();
        EXPECT_EQ(client->log, heardNext);
        session->stop();
    }
}

// The model may have thought about the sentence before.
TEST_F(PushToTalkTest, ASentenceInWhichWorkBeginsIsSaidAgainFromItsBeginning)
{
    const auto begins = [this](const char* sound) {
        session->setMicrophoneMuted(false);
        microphone.listener->onAudioActivityStart();
        microphone.listener->onAudioData(sound);
        run(1s);
    };
    const auto letGo = [this] {
        session->setMicrophoneMuted(true);
        microphone.listener->onAudioActivityEnd();
        run(1s);
    };
    const auto ask = [this] { userSays("One"); };
    const auto work = [this] { model().onToolCall(GeminiLiveDeepThinkingRequest{}); };
    companion.takesWork = true;
    const struct {
        const char* name;
        std::function<void()> beforeIt;
        std::function<void()> withinIt;
        QByteArray heardNext = "two and a half";
    } cases[] = {{"work", ask, work},
        {"work, then the words that asked for it", [] {},
            [&] {
                work();
                ask();
            }},
        {"a card", [] {},
            [this] { model().onToolCall(GeminiQuillfernDirective{.titleText = "One"}); }},
        {"nothing", [] {}, [] {}, "onetwo and a half"}};
    for (const auto& [name, beforeIt, withinIt, heardNext] : cases) {
        SCOPED_TRACE(name);
        goLive();
        begins("one");
        letGo();
        beforeIt();
        begins("two");
        withinIt();
        microphone.listener->onAudioData(" and a half");
        loseConnection();
        run(3s);
        letGo();
        EXPECT_EQ(client->sound, heardNext);
        session->stop();
    }
}

TEST_F(SessionTest, OneCanSpeakOverTheOldVoiceWhileConnecting)
{
    goLive();
    modelSays("A long story", 60s);
    confirmsAtOnce = false;
    loseConnection();
    run(3s);
    EXPECT_GT(playback.queued, 0);
    microphone.listener->onAudioSuppressed(0.5, 0.3);
    EXPECT_EQ(playback.queued, 0);
    EXPECT_FALSE(microphone.isSuppressed);
    EXPECT_EQ(phase(), Phase::Connecting);
}

TEST_F(SessionTest, WhatIsSaidWhileTheNextConnectionLooksForNewsWaitsForIt)
{
    goLive();
    companion.onLookForNews = [this] { microphone.listener->onAudioData("one"); };
    model().onGoAway(16);
    run(2s);
    EXPECT_EQ(clientCount, 2);
    EXPECT_EQ(client->sound, "one");
}

TEST_F(SessionTest, WhatCameOfWorkIsToldInNoOtherTalk)
{
    for (DelegatedWork* work : {&session->screenAnalysis(), &session->deepThinking()}) {
        EXPECT_FALSE(work->sendResult("Before the talk"));
        goLive();
        confirmsAtOnce = false;
        loseConnection();
        run(3s);
        EXPECT_TRUE(work->sendResult("While the line is lost"));
        session->stop();
        confirmsAtOnce = true;
        session->start();
        run();
        EXPECT_EQ(client->texts, QStringList());
        session->stop();
    }
}

TEST_F(SessionTest, APauseDuringAReconnectStopsTheVoiceAndForgetsThePicture)
{
    for (const auto when : {0s, 3s}) { // still lost, already connecting
        goLive();
        modelSays("A long story", 60s);
        confirmsAtOnce = false;
        loseConnection();
        run(when);
        EXPECT_GT(playback.queued, 0);
        EXPECT_TRUE(session->latestScreenAnalysisJPEGFrameData());
        session->setLivePaused(true);
        EXPECT_EQ(playback.queued, 0);
        run(3s - when);
        client->confirmation.resolve(true);
        run();
        EXPECT_FALSE(session->latestScreenAnalysisJPEGFrameData());
        session->setLivePaused(false);
        EXPECT_TRUE(session->latestScreenAnalysisJPEGFrameData());
        session->stop();
        confirmsAtOnce = true;
    }
}

TEST_F(PushToTalkTest, TheTalkKeyStopsTheVoiceAlsoDuringAReconnect)
{
    goLive();
    modelSays("A long story", 60s);
    confirmsAtOnce = false;
    loseConnection();
    run(3s);
    EXPECT_GT(playback.queued, 0);
    session->setMicrophoneMuted(false);
    EXPECT_EQ(playback.queued, 0);
}

TEST_F(SessionTest, WhatCameOfWorkMeanwhileIsToldOnTheNewConnection)
{
    for (const auto& when : {0s, 3s}) { // still lost, already connecting
        goLive();
        const GeminiLiveDeepThinkingRequest request{.id = QUuid::createUuid()};
        companion.takesWork = true;
        model().onToolCall(request);
        confirmsAtOnce = false;
        loseConnection();
        run(when);
        EXPECT_TRUE(session->deepThinking().finish(request.id));
        EXPECT_TRUE(session->deepThinking().sendResult("The plan is written"));
        run(3s - when);
        EXPECT_TRUE(client->texts.isEmpty());
        client->confirmation.resolve(true);
        run();
        EXPECT_EQ(client->texts, QStringList("The plan is written"));
        EXPECT_EQ(phase(), Phase::Thinking);
        session->stop();
        confirmsAtOnce = true;
    }
}

TEST_F(SessionTest, StopReachesAReconnectThatWaits)
{
    goLive();
    userSays("Hello");
    for (const bool isConnecting : {false, true}) {
        if (status() != Status::Connected) goLive();
        confirmsAtOnce = false;
        loseConnection();
        run(isConnecting ? 3s : 1s);
        EXPECT_EQ(status(), isConnecting ? Status::Connecting : Status::Connected);
        EXPECT_EQ(session->state().lastErrorMessage(),
            "Live connection interrupted. Reconnecting automatically.");
        session->stop();
        EXPECT_EQ(session->state().lastErrorMessage(), std::nullopt);
        expectAllClosed();
        client->confirmation.resolve(true);
        run(60s);
        EXPECT_EQ(status(), Status::Disconnected);
        expectAllClosed();
        confirmsAtOnce = true;
    }
}

TEST_F(SessionTest, DeveloperForcesAReconnect)
{
    goLive();
    session->debugForceReconnect("test");
    session->debugForceReconnect("test"); // one is enough
    run();
    EXPECT_EQ(clientCount, 2);
    EXPECT_EQ(status(), Status::Connected);
    run(10s);
    EXPECT_TRUE(client->texts.isEmpty()) << "the invitation was for the first connection";
}

TEST_F(PushToTalkTest, CredentialThatNobodyWaitsForEndsTheReconnect)
{
    goLive();
    userSays("Hello");
    model().onSessionResumptionHandle("handle");
    confirmsAtOnce = false;
    loseConnection();
    run(3s);
    client->confirmation.fail(Cancelled{});
    run();
    EXPECT_EQ(clientCount, 3);
    client->confirmation.fail(Cancelled{});
    run(12s);
    EXPECT_EQ(status(), Status::Disconnected);
    EXPECT_EQ(history.size(), 1u);
    expectAllClosed();
}

}
