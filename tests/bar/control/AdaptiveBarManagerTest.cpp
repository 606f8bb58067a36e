#include "BarStates.h"
#include "projects/ProjectContext.h"
#include "service/HttpService.h"
#include "support/AdaptiveBarStage.h"
#include "support/RunTask.h"

using namespace std::chrono_literals;

namespace {

using StartKind = AdaptiveBarLiveStartKind;
using Summary = GeminiLiveSessionSummaryState;

class AdaptiveBarManagerTest : public testing::Test, protected AdaptiveBarStage {
protected:
    void goLive()
    {
        bar.toggleLiveSession();
        run();
        ASSERT_TRUE(shown().liveControl.isConnected());
        client->texts.clear();
    }
    void askForTheEnd()
    {
        bar.toggleLiveSession();
        ASSERT_TRUE(shown().liveControl.isEndLiveSessionConfirmationPresented);
    }
    void expectReadyToStart()
    {
        EXPECT_EQ(shown().content.mode, Mode::Minimized);
        EXPECT_FALSE(shouldShowSessionEndSurface(shown()));
        goLive();
    }
};

TEST_F(AdaptiveBarManagerTest, EndsASessionWithItsSummary)
{
    goLive();
    userSays("We set up the editor");
    askForTheEnd();
    bar.summarizeAndEndLiveSession();
    run();
    EXPECT_EQ(shown().liveControl.sessionSummaryState.phase, Summary::Summarizing);

    model().onToolCall(GeminiLiveSessionContextSupplement{});
    run();
    canonicalSummary.resolve({.summaryText = "The editor works."});
    run();
    ASSERT_TRUE(shown().liveControl.latestSessionSummary);
    EXPECT_EQ(shown().liveControl.latestSessionSummary->summaryText, "The editor works.");
    EXPECT_TRUE(shown().position.isVisible);
    bar.change(dismissSessionSummary);
    bar.summarizeAndEndLiveSession(); // too late
    expectReadyToStart();
}

TEST_F(AdaptiveBarManagerTest, PromisesNoSummaryOfASessionThatNeverConnected)
{
    confirmsAtOnce = false;
    bar.toggleLiveSession();
    run();
    ASSERT_EQ(shown().liveControl.liveSessionStatus, Status::Connecting);
    askForTheEnd();
    bar.summarizeAndEndLiveSession();
    run();
    confirmsAtOnce = true;
    expectReadyToStart();
}

TEST_F(AdaptiveBarManagerTest, AQuestionDoesntOutliveItsSession)
{
    goLive();
    askForTheEnd();
    session->stop();
    run();
    expectReadyToStart();
}

TEST_F(AdaptiveBarManagerTest, StaysAwayAfterTheSignOut)
{
    goLive();
    companion.hasStarted = false;
    session->stop();
    bar.change([](auto& state) { state.position.isVisible = false; });
    bar.change(dismissSessionSummary);
    run();
    EXPECT_FALSE(shown().position.isVisible);
}

TEST_F(AdaptiveBarManagerTest, TellsOfAnOperationOnceAndOfNothingNever)
{
    goLive();
    int count = 0;
    const auto observation = bar.state.observeChanges([&](const auto&) { ++count; });
    bar.change(applyGuideDirective, guideCard("Card"));
    EXPECT_EQ(count, 1);
    for (Published<bool>* permission : {&companion.recording, &companion.microphone})
        permission->set(true);
    bar.change(applyGuideDirective, guideCard("Card"));
    run();
    EXPECT_EQ(count, 1);
}

TEST_F(AdaptiveBarManagerTest, APinHoldsForItsTime)
{
    goLive();
    bar.change(applyTodoPlanDirective, planOf(tasks({TaskStatus::Active})), PlanOrigin::Live);
    const auto showAnswer = [this] {
        bar.change([](auto& state) {
            state.content.card = {.bodyText = "Answer", .source = Source::ScreenAnalysis};
        });
        bar.pinRichCard(20s);
    };
    showAnswer();
    run(10s);
    showAnswer();
    run(19s);
    bar.change(applyGuideDirective, guideCard("Other"));
    EXPECT_EQ(shown().content.card.bodyText, "Answer");
    run(1s);
    EXPECT_EQ(shown().content.card.bodyText, "Task 1");

    showAnswer();
    bar.returnToPlanFromPage();
    bar.minimize();
    run(20s);
    EXPECT_EQ(shown().content.mode, Mode::Minimized);
}

TEST_F(AdaptiveBarManagerTest, ProgressGoesWhenItsResultIsHandedOver)
{
    using Kind = AdaptiveBarDeepThinkingProgressKind;
    using Progress = AdaptiveBarDeepThinkingProgressPhase;
    const auto isShown = [this] { return shown().content.deepThinkingProgress.has_value(); };
    bar.showDeepThinkingProgress(Kind::ScreenAnalysis, Progress::Understanding);
    bar.updateDeepThinkingProgressPhase(Kind::ScreenAnalysis, Progress::Drafting);
    run(1s);
    bar.updateDeepThinkingProgressPhase(Kind::ScreenAnalysis, Progress::Updating);
    run(10s);
    EXPECT_TRUE(isShown());
    bar.change(clearDeepThinkingProgress, Kind::Planning);
    EXPECT_TRUE(isShown());
    bar.updateDeepThinkingProgressPhase(Kind::ScreenAnalysis, Progress::Done);
    run(1199ms);
    EXPECT_TRUE(isShown());
    run(1ms);
    EXPECT_FALSE(isShown());
    bar.updateDeepThinkingProgressPhase(Kind::Reasoning, Progress::Failed);
    run(60s);
    EXPECT_TRUE(isShown());
}

TEST_F(AdaptiveBarManagerTest, AnswersAChipOnlyInASession)
{
    bar.change(applyGuideDirective, guideCard("Card"));
    bar.performQuickAction(ActionID::Explain);
    EXPECT_EQ(shown().plan.pendingQuickActionLabelText, std::nullopt);
    EXPECT_FALSE(shown().liveControl.isThinking);

    goLive();
    bar.change(applyGuideDirective, guideCard("Card"));
    bar.performQuickAction(ActionID::Retry); // not to be seen
    EXPECT_TRUE(client->texts.isEmpty());
    bar.performQuickAction(ActionID::Explain);
    EXPECT_FALSE(client->texts.isEmpty());
    EXPECT_EQ(shown().plan.pendingQuickActionLabelText, "Explain this");
}

TEST_F(AdaptiveBarManagerTest, SendsATypedMessageWhereItCanBeAnswered)
{
    EXPECT_FALSE(bar.sendComposerMessage(" \n"));
    EXPECT_TRUE(bar.sendComposerMessage("Where?"));
    EXPECT_EQ(companion.log.takeLast(), "ask Where?");

    goLive();
    companion.log.clear();
    EXPECT_TRUE(bar.sendComposerMessage("Hello"));
    EXPECT_TRUE(client->lastText().contains("Hello"));
    EXPECT_TRUE(companion.log.isEmpty());
    bar.toggleTextPromptMode();
    EXPECT_TRUE(bar.sendComposerMessage("What?"));
    EXPECT_EQ(companion.log, QStringList{"ask What?"});
    EXPECT_EQ(shown().content.textPromptMode, AdaptiveBarTextPromptMode::GeminiLive);
    session->setLivePaused(true);
    run();
    EXPECT_FALSE(bar.sendComposerMessage("Hello"));

    session->stop();
    companion.canAsk = false;
    run();
    EXPECT_FALSE(bar.sendComposerMessage("Hello"));
}

TEST_F(AdaptiveBarManagerTest, TakesNoWordsWhileTheConnectionIsReplaced)
{
    confirmsAtOnce = false;
    const auto confirm = [this] {
        client->confirmation.resolve(true);
        run();
    };
    bar.toggleLiveSession();
    run();
    EXPECT_TRUE(bar.sendComposerMessage("Where?")) << "about the screen, as before a session";
    companion.log.clear();
    confirm();
    bar.minimize();

    const auto expectRefusal = [this] {
        EXPECT_FALSE(bar.sendComposerMessage("Hello"));
        EXPECT_TRUE(showsMinimizedTextPrompt(shown()));
    };
    bar.change(applyGuideDirective, guideCard("Card"));
    client->texts.clear();
    loseConnection();
    run();
    expectRefusal();
    bar.performQuickAction(ActionID::Explain);
    EXPECT_EQ(shown().plan.pendingQuickActionLabelText, std::nullopt);
    EXPECT_TRUE(client->texts.isEmpty());

    run(3s);
    ASSERT_EQ(shown().liveControl.liveSessionStatus, GeminiLiveSessionStatus::Connecting);
    bar.minimize();
    expectRefusal();
    EXPECT_TRUE(companion.log.isEmpty());
    confirm();
    EXPECT_TRUE(bar.sendComposerMessage("Hello"));
}

TEST_F(AdaptiveBarManagerTest, WhoTypesOnThePlanSeesWhatComesOfIt)
{
    const auto changePlan = [this] {
        bar.change(applyTodoPlanDirective, planOf(tasks({TaskStatus::Done, TaskStatus::Active})),
            PlanOrigin::RestoredForResume);
    };
    const auto type = [this] { EXPECT_TRUE(bar.sendComposerMessage("Why?")); };
    const auto answer = [this] {
        modelSays("Because");
        run();
        modelSays(" of that");
        run();
    };
    const struct {
        const char* name;
        std::vector<std::function<void()>> events;
        Tab tab;
        std::set<Tab> unread;
    } cases[] = {
        {"typed words", {type, answer}, Tab::Transcript, {}},
        {"a chip", {[this] { bar.performQuickAction(ActionID::Explain); }, answer}, Tab::Transcript,
            {}},
        {"speech", {[this] { userSays("Why?"); }, answer}, Tab::Plan, {Tab::Transcript}},
        {"speech after a chip that was refused",
            {[this] { loseConnection(); }, [this] { bar.performQuickAction(ActionID::Explain); },
                [this] { run(3s); }, [this] { userSays("Why?"); }, answer},
            Tab::Plan, {Tab::Transcript}},
        {"the plan changes first", {type, changePlan, answer}, Tab::Plan, {Tab::Transcript}},
        {"the plan changes last", {type, answer, changePlan}, Tab::Plan, {Tab::Transcript}},
        {"the user has turned the page since",
            {type, answer, [this] { bar.selectSurfaceFromPage(Tab::Plan); },
                [this] { userSays("And?"); }, answer},
            Tab::Plan, {Tab::Transcript}},
        {"the user goes on below the answer", {type, answer, type, changePlan}, Tab::Transcript,
            {Tab::Plan}},
    };
    for (const auto& [name, events, tab, unread] : cases) {
        SCOPED_TRACE(name);
        goLive();
        bar.change(applyTodoPlanDirective, planOf(tasks({TaskStatus::Active, TaskStatus::Pending})),
            PlanOrigin::Live);
        ASSERT_EQ(shown().content.selectedSurface, Tab::Plan);
        for (const auto& happen : events) {
            happen();
            run();
        }
        EXPECT_EQ(shown().content.selectedSurface, tab);
        EXPECT_EQ(tabsWithNews(shown()), unread);
        session->stop();
        run();
        bar.change(hidePlan);
        bar.change(dismissSessionSummary);
    }
}

TEST_F(AdaptiveBarManagerTest, OffersWaysToStart)
{
    bar.toggleLiveStartChooser();
    EXPECT_TRUE(liveStartContext(shown()).isChooserPresented);
    for (const bool isFolded : {true, false}) {
        bar.change(setMinimizedTextCollapsed, isFolded);
        EXPECT_FALSE(liveStartContext(shown()).isChooserPresented);
    }
    bar.toggleLiveStartChooser();
    bar.toggleMinimizedTextPrompt();
    EXPECT_FALSE(liveStartContext(shown()).isChooserPresented);
    EXPECT_EQ(shown().content.textPromptMode, AdaptiveBarTextPromptMode::ScreenAnalysis);
    bar.startLiveSession(StartKind::Project);
    bar.startLiveSession(StartKind::CurrentGuidedProject); // none is loaded
    EXPECT_TRUE(companion.log.isEmpty());
    bar.openProjectTemplates();
    companion.microphone.set(false);
    run();
    bar.toggleLiveSession();
    EXPECT_EQ(companion.log, QStringList{"web page"});

    projects.addProject({.title = "Garden",
                            .sourceType = QuillfernProjectSourceType::GuidedTemplate,
                            .sourceSlug = "garden",
                            .context = withInstructions({}, {.text = "Do this"})},
        clock.now());
    companion.microphone.set(true);
    run();
    bar.startLiveSession(StartKind::CurrentGuidedProject);
    EXPECT_EQ(companion.log.last(), "start");
}

TEST_F(AdaptiveBarManagerTest, TheSmallBarsFieldDoesNotComeBackByItself)
{
    using Edit = std::function<void(AdaptiveBarState&)>;
    const std::pair<Edit, Edit> cases[] = {{expand, minimize},
        {[](auto& state) { state.liveControl.liveSessionNotice = {.messageText = "No credit"}; },
            [](auto& state) { state.liveControl.liveSessionNotice = std::nullopt; }}};
    bar.change([](AdaptiveBarState& state) { // of the last session
        state.content.sessionTranscript.lastEntry = {.id = 1, .text = "Hello"};
    });
    for (const auto& [cover, uncover] : cases) {
        bar.toggleMinimizedTextPrompt();
        ASSERT_TRUE(showsMinimizedTextPrompt(shown()));
        bar.change(cover);
        bar.change(uncover);
        EXPECT_FALSE(showsMinimizedTextPrompt(shown()));
    }
}

TEST_F(AdaptiveBarManagerTest, OpensProjectsAndChallenges)
{
    QStringList panels;
    QObject::connect(&notifications, &Notifications::quillfernShowHistoryPanel,
        [&](HistoryPanelTab tab) { panels << nameOf(tab); });
    QObject::connect(&notifications, &Notifications::quillfernShowChallengesPanel,
        [&] { panels << "challenges"; });
    bar.change(expand);
    bar.openProjectHistory();
    EXPECT_FALSE(shown().position.isVisible);
    bar.openProjectRoute();
    goLive();
    bar.openProjectHistory(); // only without a session
    EXPECT_EQ(panels, (QStringList{"projects", "projects"}));
    bar.change([](auto& state) { state.liveControl.activeChallengeTitle = ""; });
    bar.openProjectRoute();
    EXPECT_EQ(panels.last(), "challenges");
    bar.change([](auto& state) { state.liveControl.currentProjectTitle = "Blog"; });
    bar.openProjectRoute();
    EXPECT_EQ(panels.last(), "projects");
    bar.change([](auto& state) {
        state.liveControl.currentProjectSourceType = QuillfernProjectSourceType::ChallengeTemplate;
    });
    bar.openProjectRoute();
    EXPECT_EQ(panels.last(), "challenges");
}

TEST_F(AdaptiveBarManagerTest, FollowsProjectsScreenQuestionsAndTheTranscript)
{
    const auto selection = projects.ensureActiveSelection(" Garden ", {}, clock.now());
    run();
    EXPECT_EQ(shown().liveControl.currentProjectTitle, "Garden");
    projects.removeProject(selection.projectID);
    run();
    EXPECT_EQ(shown().liveControl.currentProjectTitle, std::nullopt);

    const QUuid thread = QUuid::createUuid();
    companion.history.set({{.workThreadID = thread, .askedAt = clock.now(), .questionText = "2"},
        {.workThreadID = QUuid::createUuid(), .askedAt = clock.now(), .questionText = "other"},
        {.workThreadID = thread, .askedAt = clock.now().addSecs(-1), .questionText = "1"}});
    EXPECT_TRUE(shown().screenQuestionThread.empty());
    companion.thread.set(thread);
    ASSERT_EQ(shown().screenQuestionThread.size(), 2u);
    EXPECT_EQ(shown().screenQuestionThread[0].questionText, "1");

    for (const char* words : {"One", "Two"}) { // two sessions
        goLive();
        userSays(words);
        modelSays("<ctrl46>");
        model().onInterrupted();
        userSays("more");
        modelSays("Good");
        run();
        QStringList said;
        for (const auto& entry : *shown().content.sessionTranscript.earlierEntries)
            said << entry.text;
        EXPECT_EQ(said.first(), QString(words) + " more");
        EXPECT_EQ(shown().content.sessionTranscript.lastEntry->text, "Good");

        userSays("of it"); // late
        run();
        EXPECT_TRUE(
            shown().content.sessionTranscript.earlierEntries->back().text.endsWith("of it"));
        session->stop();
        run();
    }
}

TEST_F(AdaptiveBarManagerTest, KnowsItsPlaceAgain)
{
    screens.push_back({.number = 7, .visibleFrame = QRectF(1920, 0, 1000, 1000)});
    goLive();
    bar.updatePositionFromWindowFrame({2170, 250}, screens[1]);
    run();
    EXPECT_EQ(session->state().sharedScreen()->number, 7u) << "the model looks there, too";
    const AdaptiveBarManager next(services());
    EXPECT_EQ(next.state().position.screenID, 7u);
    EXPECT_EQ(next.state().position.normalizedPosition, QPointF(0.25, 0.75));
}

TEST_F(AdaptiveBarManagerTest, RecordsWhatTheUserDoes)
{
    QStringList events;
    HttpService service;
    service.route("POST", "/events", [&](ServiceRequest request, auto) -> Task<ServiceReply> {
        const Json event = request.json();
        const Json& properties = event["properties"];
        events << fromJson<QString>(
            event["event"] == "manual_message_sent" ? properties["mode"] : properties["action_id"]);
        co_return ServiceReply::json(Json::object());
    });
    Configuration configuration;
    configuration.analytics = QUrl(QString("http://127.0.0.1:%1").arg(service.listen(0)));
    configuration.analyticsToken = "token";
    analytics.configureIfNeeded({}, configuration);

    bar.jumpToTask(0); // there is no plan
    bar.toggleMinimizedTextPrompt();
    bar.sendComposerMessage("Where?"); // its answer has already set the mode back
    bar.selectSurfaceFromPage(Tab::Now);
    bar.minimize();
    bar.minimize();
    bar.toggleLiveSession();
    run();
    bar.change(applyTodoPlanDirective, planOf(tasks({TaskStatus::Done, TaskStatus::Active})),
        PlanOrigin::Live);
    bar.showNextTask(); // none behind it
    bar.showPreviousTask();
    bar.toggleStepsExpanded();
    bar.toggleLiveSession();
    const QStringList expected = {"show_minimized_input", "gemini_live", "now", "minimize",
        "start_from_disconnected", "start_quick", "previous_task", "collapse_steps",
        "end_from_connected"};
    EXPECT_TRUE(waitUntil([&] { return events.size() >= expected.size(); }));
    EXPECT_EQ(events, expected);
}

}
