#include "SessionTest.h"
#include "support/WrittenLog.h"

namespace {

TEST_F(SessionTest, OnlyALastingLoudVoiceInterruptsTheModel)
{
    struct Buffer {
        double level;
        double seconds;
    };
    struct Case {
        std::vector<Buffer> buffers;
        bool isInterrupted;
    };
    for (const Case& c : {Case{{{0.5, 0.2}, {0.5, 0.05}}, true}, {{{0.17, 1}}, false},
             {{{1, 0.05}, {0, 0.1}, {1, 0.05}, {0, 0.05}}, false},
             {{{0.5, 0.05}, {0.1, 0.02}, {0.5, 0.06}}, true}}) {
        goLive();
        modelSays("Listen", 5s);
        EXPECT_TRUE(microphone.isSuppressed);
        for (const Buffer& buffer : c.buffers)
            microphone.listener->onAudioSuppressed(buffer.level, buffer.seconds);
        EXPECT_EQ(playback.queued == 0, c.isInterrupted);
        EXPECT_EQ(microphone.isSuppressed, !c.isInterrupted);
        EXPECT_EQ(session->state().suppressedEchoAudioChunkCount(), qint64(c.buffers.size()));
        session->stop();
    }
}

TEST_F(SessionTest, LogsOnceThatItsVoiceCannotBePlayed)
{
    goLive();
    const WrittenLog log;
    for (int chunk = 0; chunk < 3; ++chunk) playback.listener->onPlaybackError("No such device");
    EXPECT_EQ(log.count("No such device"), 1);
}

TEST_F(SessionTest, ASoundAtTheEndOfOneVoiceInterruptsNoOther)
{
    goLive();
    modelSays("Hello");
    model().onModelTurnComplete();
    playback.listener->onPlaybackActivityChanged(false);
    microphone.listener->onAudioSuppressed(0.5, 0.11);
    run(900ms);
    modelSays("Listen", 5s);
    microphone.listener->onAudioSuppressed(0, 0.02);
    EXPECT_GT(playback.queued, 0);
}

TEST_F(SessionTest, MicrophoneStaysSuppressedWhileQueuedSpeechPlays)
{
    goLive();
    modelSays("Twenty seconds, sent at once", 20s);
    run(19s);
    EXPECT_TRUE(microphone.isSuppressed);
    run(2s); // the end was never reported
    EXPECT_FALSE(microphone.isSuppressed);

    for (int chunk = 0; chunk < 1000; ++chunk) model().onAudioData(QByteArray(1000, 'x'));
    run(20800ms);
    EXPECT_TRUE(microphone.isSuppressed) << "each chunk lasts 20.8 ms";

    modelSays("Cut off by the end of the session", 60s);
    session->stop();
    goLive();
    modelSays("Hello");
    run(2s);
    EXPECT_FALSE(microphone.isSuppressed);
}

TEST_F(SessionTest, RoomEchoesAfterTheVoice)
{
    goLive();
    modelSays("Hello");
    playback.listener->onPlaybackActivityChanged(true);
    playback.listener->onPlaybackActivityChanged(false);
    userSays("Hi"); // no echo, for nothing is sent meanwhile
    EXPECT_TRUE(microphone.isSuppressed);
    EXPECT_EQ(session->state().latestInputTranscript(), "Hi");
    run(900ms);
    EXPECT_FALSE(microphone.isSuppressed);

    // Who interrupts is heard from the first word.
    modelSays("Again", 5s);
    microphone.listener->onAudioSuppressed(1, 1);
    playback.listener->onPlaybackActivityChanged(false);
    EXPECT_FALSE(microphone.isSuppressed);
}

TEST_F(SessionTest, ShortAnswerLeavesNoSpeakingPhaseBehind)
{
    goLive();
    modelSays("Yes");
    model().onModelTurnComplete();
    playback.listener->onPlaybackActivityChanged(true);
    EXPECT_EQ(phase(), Phase::Speaking);
    playback.listener->onPlaybackActivityChanged(false);
    EXPECT_EQ(phase(), Phase::Listening);

    model().onOutputTranscript(", of course."); // late
    EXPECT_EQ(phase(), Phase::Listening);
    EXPECT_TRUE(session->state().latestOutputTranscript().endsWith("of course."));
}

TEST_F(SessionTest, WaitingShowsASearchOnlyWhereThereMayBeOne)
{
    goLive();
    userSays("What is the latest news?");
    run(800ms);
    EXPECT_EQ(phase(), Phase::Searching);
    model().onModelProgress(GeminiLiveModelProgressKind::ModelTurn);
    EXPECT_EQ(phase(), Phase::Thinking) << "only the words suggested it";
    model().onModelProgress(GeminiLiveModelProgressKind::SearchGrounding);
    model().onModelProgress(GeminiLiveModelProgressKind::ModelTurn);
    EXPECT_EQ(phase(), Phase::Searching) << "the provider did search";
    run(90s);
    EXPECT_EQ(phase(), Phase::Listening) << "no answer came";
}

TEST_F(SessionTest, ChipCutsOffTheRunningAnswerAndGetsItsOwn)
{
    goLive();
    modelSays("An old answer", 5s);
    EXPECT_TRUE(session->requests().sendAdaptiveBarQuickAction(
        GeminiLiveAdaptiveBarQuickActionID::ExplainWhy, "Why?"));
    EXPECT_EQ(playback.queued, 0);
    EXPECT_TRUE(client->texts[0].contains("Reason: adaptive-bar quick action explainWhy"));
    EXPECT_TRUE(client->texts[1].contains("the native \"Why?\" quick action chip"));
    EXPECT_TRUE(client->texts[1].contains("Action id: explainWhy\n"));
    modelSays("that goes on");
    model().onToolCall(
        GeminiLiveTodoPlanDirective{.plan = GeminiLiveTodoPlan{"Old", {}, {{"a", "A", {}, {}}}}});
    EXPECT_EQ(playback.queued, 0);
    EXPECT_FALSE(display.plan);
    model().onModelTurnComplete();
    EXPECT_EQ(phase(), Phase::Thinking) << "the chip's answer is still to come";
    modelSays("Because");
    EXPECT_GT(playback.queued, 0);
    model().onModelTurnComplete();
    EXPECT_EQ(phase(), Phase::Listening);
}

TEST_F(SessionTest, TypedPromptComesWithWhatTheUserWorksIn)
{
    EXPECT_FALSE(session->requests().sendTypedPrompt("too early"));
    goLive();
    EXPECT_FALSE(session->requests().sendTypedPrompt(" \n"));
    EXPECT_TRUE(session->requests().sendTypedPrompt("  Help me "));
    ASSERT_EQ(client->texts.size(), 2);
    EXPECT_TRUE(client->texts[0].endsWith("Reason: typed prompt\n\nForeground app: Editor"));
    EXPECT_EQ(client->texts[1], "Help me");
    EXPECT_EQ(phase(), Phase::Thinking);
    EXPECT_EQ(session->state().latestInputTranscript(), "Help me");
    session->setLivePaused(true);
    EXPECT_FALSE(session->requests().sendTypedPrompt("while paused"));
}

TEST_F(SessionTest, NewRequestIsNotAnsweredWithTheRestOfTheOldAnswer)
{
    for (const auto& request : std::vector<std::function<bool()>>{
             [this] { return session->requests().sendTypedPrompt("Something else"); },
             [this] { return session->screenAnalysis().sendResult("It says 42"); }}) {
        goLive();
        modelSays("A long story", 40s);
        EXPECT_TRUE(request());
        modelSays("that goes on", 40s);
        EXPECT_EQ(playback.queued, 0);
        model().onModelTurnComplete();
        EXPECT_EQ(phase(), Phase::Thinking);
        modelSays("The new answer");
        EXPECT_GT(playback.queued, 0);
        model().onModelTurnComplete();

        // Its voice still plays, but the model has finished: whatever comes now is new.
        EXPECT_TRUE(request());
        EXPECT_EQ(playback.queued, 0);
        modelSays("Another");
        EXPECT_GT(playback.queued, 0);
        session->stop();
    }
}

TEST_F(SessionTest, ProviderLearnsHowMuchOfAStoppedAnswerWasHeard)
{
    goLive();
    modelSays("Ten seconds", 10s);
    run(3s);
    session->requests().sendTypedPrompt("Something else");
    EXPECT_EQ(client->unheardVoice, 7s);
}

TEST_F(SessionTest, WhyAnAnswerFailedIsToldInTheSessionUntilTheNext)
{
    goLive();
    userSays("Hello");
    model().onModelProgress(GeminiLiveModelProgressKind::ModelTurn);
    model().onModelTurnComplete();
    model().onAnswerFailed("You have no credit.");
    run();
    EXPECT_EQ(status(), Status::Connected);
    EXPECT_EQ(phase(), Phase::Listening);
    EXPECT_EQ(
        session->state().lastNotice(), (GeminiLiveSessionNotice{"You have no credit.", true}));
    modelSays("Here I am");
    EXPECT_FALSE(session->state().lastNotice());
}

TEST_F(SessionTest, PausedSessionNeitherHearsNorSpeaks)
{
    goLive();
    session->setLivePaused(true);
    EXPECT_TRUE(microphone.isMuted);
    EXPECT_FALSE(session->latestScreenAnalysisJPEGFrameData());
    modelSays("Are you there?");
    microphone.listener->onAudioData("voice");
    screen.listener->onJPEGFrame("secret");
    EXPECT_EQ(playback.queued, 0);
    EXPECT_TRUE(session->state().fullSessionTranscript().isEmpty());
    EXPECT_FALSE(client->log.contains("audio"));
    EXPECT_FALSE(client->log.contains("frame"));
    model().onModelTurnComplete();
    session->setLivePaused(false);
    EXPECT_FALSE(microphone.isMuted);
    EXPECT_TRUE(session->latestScreenAnalysisJPEGFrameData());
    modelSays("Welcome back");
    EXPECT_GT(playback.queued, 0);
}

TEST_F(SessionTest, AResultThatCameInAPauseOrLockSwallowsNoLaterAnswer)
{
    const struct {
        void (LiveSessionManager::*stop)(bool);
        bool isAnsweredInPause;
    } cases[] = {{&LiveSessionManager::setLivePaused, false},
        {&LiveSessionManager::setLivePaused, true}, {&LiveSessionManager::setScreenLocked, false},
        {&LiveSessionManager::setScreenLocked, true}};
    for (const auto& [stop, isAnsweredInPause] : cases) {
        SCOPED_TRACE(isAnsweredInPause);
        goLive();
        modelSays("A long story", 40s);
        (*session.*stop)(true);
        EXPECT_TRUE(session->deepThinking().sendResult("The plan is written"));
        model().onModelTurnComplete();
        if (isAnsweredInPause) {
            modelSays("It is written");
            model().onModelTurnComplete();
        }
        (*session.*stop)(false);
        EXPECT_EQ(phase(), Phase::Listening);
        EXPECT_EQ(playback.queued, 0);
        modelSays("What is next?");
        EXPECT_GT(playback.queued, 0);
        model().onModelTurnComplete();
        EXPECT_EQ(phase(), Phase::Listening);
        session->stop();
    }
}

TEST_F(PushToTalkTest, TalkKeyInterruptsAndBracketsTheSpeech)
{
    goLive();
    modelSays("Blah", 5s);
    session->setMicrophoneMuted(false);
    EXPECT_EQ(playback.queued, 0);
    microphone.listener->onAudioActivityStart();
    EXPECT_TRUE(client->lastText().contains("Reason: user speech started"));
    microphone.listener->onAudioData("voice");
    session->setMicrophoneMuted(true);
    microphone.listener->onAudioActivityEnd();
    EXPECT_EQ(client->log, QStringList({"start", "audio", "end"}));
}

TEST_F(PushToTalkTest, ThinkingWaitsForTheEndOfTheSpeech)
{
    goLive();
    session->setMicrophoneMuted(false);
    microphone.listener->onAudioActivityStart();
    userSays("A long question");
    run(5s);
    EXPECT_EQ(phase(), Phase::Listening);
    session->setMicrophoneMuted(true);
    microphone.listener->onAudioActivityEnd();
    run(800ms);
    EXPECT_EQ(phase(), Phase::Thinking);
}

TEST_F(SessionTest, SilentUserIsInvitedOnce)
{
    goLive();
    run(4s);
    EXPECT_TRUE(client->lastText().startsWith("[quillfern starter nudge]"));
    EXPECT_TRUE(client->lastText().contains("in hands-free mode"));
    modelSays("What are you up to?");
    model().onModelTurnComplete();
    session->setLivePaused(true);
    session->setLivePaused(false);
    run(10s);
    EXPECT_EQ(client->texts.size(), 1);
    session->stop();

    goLive();
    run(3s);
    userSays("Hi");
    run(10s);
    EXPECT_TRUE(client->texts.isEmpty());
}

TEST_F(SessionTest, GuideOpensItsOwnSession)
{
    companion.sessionInstructions = {.text = "Guide text",
        .guide = SessionInstructions::Guide{.name = "Blog", .slug = "blog", .launchID = "l1"}};
    goLive();
    run(900ms);
    EXPECT_TRUE(client->texts[0].startsWith("[quillfern current screen context]"));
    EXPECT_TRUE(client->lastText().startsWith("[quillfern guide start request]\nThe user just "
                                              "started \"Blog\" from quillfern."));
    EXPECT_TRUE(client->lastText().contains("Name: Blog\nSlug: blog\n\nCurrent visible native"));
    EXPECT_EQ(usage.last(), "project_template_guide_started");
    EXPECT_EQ(lastUsage["template_launch_id"], "l1");
    EXPECT_TRUE(usage.contains("project_template_session_started"));
    run(10s);
    EXPECT_EQ(client->texts.size(), 2);
}

TEST_F(SessionTest, WhoHasAPlanUnderWayIsInvitedToGoOnWithIt)
{
    display.plan =
        GeminiLiveTodoPlan{.titleText = "Blog", .tasks = {{.id = "1", .labelText = "Draft"}}};
    for (const char* opening : {"[quillfern starter nudge]", "[quillfern guide start request]"}) {
        goLive();
        run(4s);
        EXPECT_TRUE(client->lastText().startsWith(opening));
        EXPECT_TRUE(client->lastText().contains("has a plan under way"));
        session->stop();
        companion.sessionInstructions = {.text = "Guide text",
            .guide = SessionInstructions::Guide{.name = "Blog", .slug = "blog"}};
    }
}

TEST_F(SessionTest, OpenAIsPiecesBecomeWholeWords)
{
    session->settings().setCanSelectProvider(true);
    session->settings().selectLiveProvider(Provider::OpenAIRealtime);
    goLive();
    for (const char* piece : {"Hel", "lo", "!"}) model().onOutputTranscript(piece);
    model().onModelTurnComplete();
    model().onModelProgress(GeminiLiveModelProgressKind::ModelTurn);
    run(5s);
    for (const char* piece : {"How", " are", " you?"}) model().onOutputTranscript(piece);
    EXPECT_EQ(session->state().latestOutputTranscript(), "Hello!\nHow are you?");

    session->setLivePaused(true);
    model().onModelTurnComplete();
    session->setLivePaused(false);
    run(5s);
    for (const char* piece : {"Wel", "come"}) model().onOutputTranscript(piece);
    EXPECT_EQ(session->state().latestOutputTranscript(), "Hello!\nHow are you?\nWelcome");
}

TEST_F(SessionTest, NumbersAreToldWholeByBothProviders)
{
    session->settings().setCanSelectProvider(true);
    goLive();
    for (const char* piece : {"0", " 7", " 7", " 7", " 2", " 2"}) {
        model().onInputTranscript(piece);
        run(200ms);
    }
    for (const char* piece : {"So", " 0", " 7", " 7", " 7", " 2", " 2"})
        model().onOutputTranscript(piece);
    EXPECT_EQ(session->state().latestInputTranscript(), "0 7 7 7 2 2");
    EXPECT_EQ(session->state().latestOutputTranscript(), "So 0 7 7 7 2 2");
    session->stop();

    session->settings().selectLiveProvider(Provider::OpenAIRealtime);
    goLive();
    for (const auto& [id, text] : {std::pair("1", "0 7 7"), {"2", "7 2 2"}}) {
        model().onUtteranceStarted();
        model().onUtteranceEnded(id);
        model().onUtteranceTranscript(id, text);
    }
    for (const char* piece : {"So", " 0", " 7", " 7", " 7", " 2", " 2"})
        model().onOutputTranscript(piece);
    EXPECT_EQ(session->state().latestInputTranscript(), "0 7 7 7 2 2");
    EXPECT_EQ(session->state().latestOutputTranscript(), "So 0 7 7 7 2 2");
}

TEST_F(SessionTest, StateFollowsTheTalkForWhoeverShowsIt)
{
    const auto& transcript = session->state().conversationTranscriptEntries;
    goLive();
    EXPECT_EQ(session->state().sharedScreen()->name, "Built-in");
    userSays("Hello");
    modelSays("Hi");
    ASSERT_EQ(transcript().size(), 2u);
    model().onModelTurnComplete();
    EXPECT_EQ(transcript().size(), 2u);
    playback.listener->onPlaybackActivityChanged(false);
    run(900ms);
    microphone.listener->onAudioData("voice");
    userSays("And now?");
    EXPECT_EQ(phase(), Phase::Listening);
    ASSERT_EQ(transcript().size(), 3u);
    session->stop();
    EXPECT_EQ(phase(), Phase::Idle);
    EXPECT_FALSE(session->state().sharedScreen());
}

TEST_F(SessionTest, TheModelLearnsWhereItsCardIs)
{
    goLive();
    GeminiQuillfernDirective card{.titleText = "List", .shouldShowPanel = true};
    EXPECT_EQ(model().onToolCall(card)["note"],
        "The user finds the card on the bar under \"Now\", until the next card takes its place.");
    card = {.titleText = "Away", .shouldHidePanel = true};
    EXPECT_TRUE(model().onToolCall(card).is_null());
}

TEST_F(SessionTest, DelegatedWorkIsDoneOnePieceAtATime)
{
    const GeminiLiveDeepScreenAnalysisRequest first{QUuid::createUuid(), "Read this", {}};
    const auto ask = [this](const GeminiLiveDeepScreenAnalysisRequest& request) {
        return model().onToolCall(request)["status"].get<std::string>();
    };
    goLive();
    EXPECT_EQ(ask(first), "coordinator_unavailable");
    companion.takesWork = true;
    EXPECT_EQ(ask(first), "analysis_started");
    EXPECT_EQ(phase(), Phase::Thinking);
    EXPECT_EQ(ask({QUuid::createUuid(), "Again", {}}), "analysis_in_flight");
    session->screenAnalysis().finish(first.id);
    EXPECT_EQ(ask(first), "cooldown");
    run(2500ms);
    EXPECT_EQ(ask(first), "analysis_started");
    EXPECT_TRUE(session->screenAnalysis().isCurrent(first.id));
    EXPECT_FALSE(session->screenAnalysis().sendStatus("  "));
    EXPECT_TRUE(session->screenAnalysis().sendStatus(" Still reading "));
    EXPECT_EQ(client->lastText(), "[quillfern delegated screen analysis status]\nStill reading");
    loseConnection();
    run(3s);
    EXPECT_EQ(ask({QUuid::createUuid(), "Again", {}}), "analysis_in_flight");
    EXPECT_TRUE(session->screenAnalysis().finish(first.id));
    EXPECT_EQ(ask(first), "analysis_started");
    EXPECT_EQ(companion.workBegun, 3);
    session->setLivePaused(true);
    EXPECT_EQ(ask(first), "model_output_ignored");
    run();
    EXPECT_EQ(lastUsage["success"], false);
}

TEST_F(SessionTest, PlanOfDeepThinkingIsOnlyTicked)
{
    const auto plan = [](const QString& title) {
        return GeminiLiveTodoPlanDirective{
            .plan = GeminiLiveTodoPlan{title, {}, {{"a", "A", {}, {}}}}};
    };
    goLive();
    session->deepThinking().sendResult("The plan is written");
    model().onToolCall(plan("The model's"));
    EXPECT_FALSE(display.plan);
    EXPECT_EQ(display.progress->titleText, "The model's");
    session->stop();
    goLive();
    model().onToolCall(plan("The next session's"));
    EXPECT_TRUE(display.plan);
}

TEST_F(SessionTest, ACallOfAnAnswerThatNobodyHearsIsNotCalledDone)
{
    goLive();
    session->setLivePaused(true);
    const GeminiLiveTodoPlanDirective plan{
        .plan = GeminiLiveTodoPlan{"Bake", {}, {{"a", "Mix", {}, {}}}}};
    EXPECT_EQ(model().onToolCall(plan)["result"], "ignored");
    EXPECT_EQ(
        model().onToolCall(ChallengeRecord{.id = "run", .title = "Run"})["result"], "ignored");
    const auto isToCallAgain = [&] {
        return model().onToolCall(plan)["note"].get<std::string>().find("in your answer to that")
            != std::string::npos;
    };
    EXPECT_FALSE(isToCallAgain()) << "they have paused";
    EXPECT_FALSE(display.plan);
    EXPECT_FALSE(challenges.activeChallenge());

    session->setLivePaused(false);
    model().onModelProgress(GeminiLiveModelProgressKind::ModelTurn);
    session->requests().sendTypedPrompt("And the next step?");
    EXPECT_TRUE(isToCallAgain()) << "what was asked for before is still to be done";
    EXPECT_FALSE(display.plan);
}

TEST_F(SessionTest, ChallengeToolKeepsAPausedChallengesProgress)
{
    goLive();
    ChallengeRecord record = ChallengeRecord{};
    record.id = "run";
    record.title = "Run";
    record.totalDays = 10;
    model().onToolCall(record);
    ASSERT_TRUE(challenges.activeChallenge());
    challenges.pause("run");
    EXPECT_FALSE(challenges.activeChallenge());
    model().onToolCall(record);
    EXPECT_TRUE(challenges.activeChallenge());
}

}
