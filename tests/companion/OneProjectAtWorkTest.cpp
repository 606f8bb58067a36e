#include "ServiceGate.h"
#include "bar/control/AdaptiveBarAnswers.h"
#include "projects/ProjectContext.h"
#include "projects/ProjectTitles.h"
#include "support/LiveCompanionStage.h"

#include <gmock/gmock.h>

#include <random>

using namespace std::chrono_literals;
using Status = GeminiLiveSessionStatus;
using testing::HasSubstr;

namespace {

using Plans = std::map<QString, QString>; // the steps of each project, as in "Draft* Publish"

Plans plansIn(const QuillfernProjectStore& store)
{
    Plans plans;
    for (const auto& project : store.activeProjects()) {
        QStringList steps;
        for (const auto& item : store.planItemsForProject(project.id))
            steps += item.title + (isComplete(item.status) ? "*" : "");
        plans[project.title] = steps.join(' ');
    }
    return plans;
}

GeminiLiveTodoPlan planOf(const QString& title, const QString& steps)
{
    GeminiLiveTodoPlan plan{.titleText = title};
    for (QString step : steps.split(' ')) {
        const bool isDone = step.endsWith('*');
        if (isDone) step.chop(1);
        plan.tasks.push_back({.id = QString::number(plan.tasks.size() + 1),
            .labelText = step,
            .status = isDone ? GeminiLiveTodoTaskStatus::Done : GeminiLiveTodoTaskStatus::Pending});
    }
    return plan;
}

// Whole programs at a real service, whose live model is a stand-in.
class OneProjectAtWorkTest : public testing::Test {
protected:
    OneProjectAtWorkTest()
    {
        qputenv("QUILLFERN_WEBSITE_BASE_URL", gate.serviceAddress().toString().toUtf8());
        startProgram();
    }

    // A new start of the program, or the first one.
    void startProgram()
    {
        stage =
            std::make_unique<LiveCompanionStage>(gate.signIn("ada@example.org"), gate.address());
        ASSERT_TRUE(waitUntilLoaded(*stage));
    }
    static bool waitUntilLoaded(LiveCompanionStage& stage)
    {
        return stage.runUntil([&] { return !stage.companion->storage().bootstrap().isLoading(); });
    }
    QuillfernProjectSelection add(const QString& title, const QString& steps = {})
    {
        stage->run(1s);
        return companion().projects().addProject({.title = title},
            steps.isEmpty() ? PlanItems()
                            : itemsOf(planOf(title, steps).tasks, title, stage->clock.now()));
    }
    void resume(const QuillfernProjectSelection& place)
    {
        stage->projects().selectProject(place.projectID, place.sessionID);
        companion().liveMode().startLiveMode(LiveMode::WhenRunning::Restart, place);
        stage->run();
        ASSERT_EQ(stage->status(), Status::Connected);
    }
    void talk(const QString& text)
    {
        stage->model().onInputTranscript(text);
        stage->model().onOutputTranscript("Very well.");
        stage->model().onModelTurnComplete();
        stage->run(1s);
    }
    void show(const QString& title, const QString& steps)
    {
        stage->model().onToolCall(GeminiLiveTodoPlanDirective{.plan = planOf(title, steps)});
        stage->run(1s);
    }
    void drawUp(const QuillfernWorkingPlanPatch& patch, PlanPurpose purpose)
    {
        companion().projects().applyTurn("A plan, please", "Here", {}, patch, purpose);
        stage->run(1s);
    }

    CompanionManager& companion() { return *stage->companion; }
    QString titleAtWork()
    {
        const auto& project = companion().memory().atWork.project();
        return project ? project->title : QString();
    }
    QString shownSteps()
    {
        QStringList steps;
        for (const auto& step : stage->shown().plan.planTasks)
            steps += step.labelText + (isComplete(step.status) ? "*" : "");
        return steps.join(' ');
    }
    QStringList said(const QuillfernProjectSelection& place)
    {
        QStringList texts;
        for (const auto& message : stage->projects().messagesForSession(place.sessionID))
            if (message.kind == QuillfernProjectMessageKind::LiveTranscript
                && message.role == QuillfernProjectMessageRole::User)
                texts += message.text;
        return texts;
    }
    // Here, and for another program of the same user.
    void expectPlans(const Plans& plans)
    {
        EXPECT_EQ(plansIn(stage->projects()), plans);
        runTask([&](std::stop_token stop) { return companion().storage().finish(stop); });
        LiveCompanionStage other(gate.signIn("ada@example.org"), gate.address());
        EXPECT_TRUE(waitUntilLoaded(other));
        EXPECT_EQ(plansIn(other.projects()), plans);
    }

    ServiceGate gate;
    std::unique_ptr<LiveCompanionStage> stage;
};

TEST_F(OneProjectAtWorkTest, WhatIsDoneCountsWhereTheTalkIs)
{
    const auto other = add("Other", "Sing Dance");
    const auto blog = add("Blog", "Draft Publish");
    resume(blog);
    stage->projects().selectProject(other.projectID);
    stage->run();
    EXPECT_EQ(shownSteps(), "Draft Publish");
    show("Blog", "Draft* Publish");
    EXPECT_EQ(shownSteps(), "Draft* Publish");
    expectPlans({{"Blog", "Draft* Publish"}, {"Other", "Sing Dance"}});
}

TEST_F(OneProjectAtWorkTest, WhoResumesAnotherProjectTakesTheSessionThere)
{
    const auto other = add("Other", "Sing Dance");
    companion().projects().instruct("Sing with me");
    const auto blog = add("Blog", "Draft Publish");
    companion().projects().instruct("Write with me");
    resume(blog);
    EXPECT_EQ(stage->client->setup.workflowID, std::nullopt);
    EXPECT_THAT(stage->client->setup.sessionContextText.toStdString(), HasSubstr("Write with me"));
    talk("About the blog");
    stage->model().onToolCall(
        GeminiQuillfernDirective{.titleText = "Next step", .shouldShowPanel = true});
    ASSERT_EQ(stage->shown().content.card.titleText, "Next step");

    resume(other);
    const std::string context = stage->client->setup.sessionContextText.toStdString();
    EXPECT_THAT(context, testing::AllOf(HasSubstr("Sing with me"), HasSubstr("Dance")));
    EXPECT_THAT(
        context, testing::Not(testing::AnyOf(HasSubstr("Write with me"), HasSubstr("Draft"))));
    EXPECT_EQ(shownSteps(), "Sing Dance");
    EXPECT_EQ(stage->shown().content.card.bodyText, "Sing") << "not what the blog needs next";
    EXPECT_EQ(stage->shown().content.mode, AdaptiveBarMode::RichCard);
    talk("About songs");
    show("Other", "Sing* Dance");
    companion().stopSession();
    EXPECT_EQ(said(blog), QStringList("About the blog"));
    EXPECT_EQ(said(other), QStringList("About songs"));
    expectPlans({{"Blog", "Draft Publish"}, {"Other", "Sing* Dance"}});
}

TEST_F(OneProjectAtWorkTest, APlanForSomethingElseGetsAProjectOfItsOwn)
{
    const auto setup = add("Setup", "Open* Check* Install* Start Sign Ask Rest");
    resume(setup);
    const auto* const client = stage->client;
    talk("How far am I?");
    show("Blog", "Draft Publish");
    EXPECT_EQ(titleAtWork(), "Blog");
    EXPECT_EQ(shownSteps(), "Draft Publish");
    talk("Now the blog");

    // As the planner answers, by voice or by typing.
    const PlanSteps video = planOf("", "Write Record Cut").tasks;
    drawUp({.titleText = "Video", .steps = video}, PlanPurpose::New);
    EXPECT_EQ(titleAtWork(), "Video");
    EXPECT_EQ(stage->client, client) << "the talk goes on";
    const auto place = *companion().memory().atWork.selection();
    talk("Now the video");

    // The talk comes back to an earlier plan.
    show("Blog", "Draft* Publish");
    EXPECT_EQ(titleAtWork(), "Blog");
    companion().stopSession();
    EXPECT_EQ(said(setup), QStringList("How far am I?"));
    EXPECT_EQ(said(place), QStringList("Now the video"));
    EXPECT_EQ(titleAtWork(), "Blog");
    expectPlans({{"Setup", "Open* Check* Install* Start Sign Ask Rest"}, {"Blog", "Draft* Publish"},
        {"Video", "Write Record Cut"}});
}

TEST_F(OneProjectAtWorkTest, AnUntitledProjectTakesTheNameOfItsFirstPlan)
{
    const auto untitled = add(defaultProjectTitle());
    const auto named = add("Garden");
    resume(untitled);
    show("", "Think");
    EXPECT_EQ(titleAtWork(), defaultProjectTitle());
    show("", "Think*");
    show("Blog", "Draft Publish");
    EXPECT_EQ(titleAtWork(), "Blog");
    resume(named);
    show("Roses", "Dig Plant");
    EXPECT_EQ(titleAtWork(), "Garden");
    expectPlans({{"Blog", "Draft Publish"}, {"Garden", "Dig Plant"}});
}

TEST_F(OneProjectAtWorkTest, APlanFromTheIdleBarReplacesNoOther)
{
    add("Setup", "Open* Check Install");
    ASSERT_TRUE(companion().bar().sendComposerMessage("Make a plan for a small blog"));
    ASSERT_TRUE(stage->runUntil(
        [&] { return !companion().state().screenQuestionHistoryEntries().empty(); }));
    EXPECT_NE(titleAtWork(), "Setup");
    EXPECT_FALSE(companion().memory().atWork.plan()->tasks.empty());
    EXPECT_EQ(stage->projects().projects().size(), 2);
    EXPECT_EQ(plansIn(stage->projects())["Setup"], "Open* Check Install");
}

TEST_F(OneProjectAtWorkTest, AChangedPlanStaysInItsProject)
{
    const auto blog = add("Blog", "Draft* Publish");
    for (const bool isInSession : {false, true}) {
        if (isInSession) resume(blog);
        const QString steps = isInSession ? "Uno Dos" : "Begin Think Print";
        drawUp({.steps = planOf("", steps).tasks}, PlanPurpose::Change);
        EXPECT_EQ(plansIn(stage->projects()), (Plans{{"Blog", "Draft* " + steps}})) << isInSession;
        EXPECT_EQ(shownSteps(), "Draft* " + steps);
    }
    expectPlans({{"Blog", "Draft* Uno Dos"}});
}

TEST_F(OneProjectAtWorkTest, AHiddenPlanStaysInItsProject)
{
    resume(add("Blog", "Draft* Publish"));
    stage->model().onToolCall(GeminiLiveTodoPlanDirective{.shouldHidePlan = true});
    stage->run(1s);
    EXPECT_EQ(shownSteps(), "");
    drawUp({.action = QuillfernWorkingPlanPatchAction::Clear}, PlanPurpose::Change);
    expectPlans({{"Blog", "Draft* Publish"}});
}

TEST_F(OneProjectAtWorkTest, WhoLooksIntoAnotherProjectStaysAtWorkInTheirs)
{
    const auto other = add("Other", "Sing Dance");
    const auto blog = add("Blog", "Draft Publish");
    const auto look = [&] {
        stage->projects().selectProject(other.projectID);
        stage->run();
        EXPECT_EQ(titleAtWork(), "Blog");
    };
    resume(blog);
    look();
    companion().session().settings().setResponseLanguagePreference(
        GeminiResponseLanguagePreference::TraditionalChineseTaiwan); // restarts the session
    stage->run();
    EXPECT_EQ(stage->status(), Status::Connected);
    EXPECT_EQ(stage->projects().liveRuns().front().projectID, blog.projectID);
    EXPECT_EQ(shownSteps(), "Draft Publish");
    look();
    companion().stopSession();
    EXPECT_EQ(titleAtWork(), "Blog");
    stage->run();
    companion().startLiveMode();
    stage->run();
    EXPECT_EQ(titleAtWork(), "Blog");
    EXPECT_EQ(shownSteps(), "Draft Publish");
}

TEST_F(OneProjectAtWorkTest, ANewPlanTakesThePlaceOfAFinishedOne)
{
    resume(add("Blog", "Draft* Publish*"));
    show("Video", "Write Record");
    EXPECT_EQ(titleAtWork(), "Blog");
    expectPlans({{"Blog", "Write Record"}});
}

TEST_F(OneProjectAtWorkTest, AFinishedChallengeKeepsItsItems)
{
    auto& challenges = companion().memory().challenges;
    companion().guidedProjects().startChallengeFromURL(
        QUrl("quillfern://challenges/vibe-code-launch-saas"));
    ASSERT_TRUE(stage->runUntil([&] { return stage->status() == Status::Connected; }));
    const QString challenge = titleAtWork();
    EXPECT_EQ(companion().session().settings().instructions(), SessionInstructions());
    ChallengeProgressUpdate everything{.challengeID = challenges.activeChallenge()->challengeID};
    for (const auto& milestone : challenges.activeChallenge()->milestones)
        for (const auto& checkpoint : milestone.checkpoints)
            everything.completedCheckpointIDs += checkpoint.id;
    challenges.updateProgress(everything);
    const QString items = plansIn(stage->projects())[challenge];
    show("Blog", "Draft Publish");
    EXPECT_EQ(titleAtWork(), "Blog");
    expectPlans({{challenge, items}, {"Blog", "Draft Publish"}});
}

TEST_F(OneProjectAtWorkTest, InstructionsBelongToTheirProject)
{
    const auto instructions = [&] { return companion().session().settings().instructions().text; };
    const auto blog = add("Blog", "Draft");
    const QString long12000 = QString("Be kind. ").repeated(1400).left(12000);
    companion().projects().instruct(long12000);
    EXPECT_EQ(instructions(), long12000);

    auto& guided = companion().guidedProjects();
    guided.importSessionInstructionTemplate(QUrl("quillfern://projects/weekly-product-video"));
    const auto& state = companion().state().sessionInstructionTemplateImportState;
    ASSERT_TRUE(
        waitUntil([&] { return std::holds_alternative<SessionInstructionTemplate>(state()); }));
    const QString guide = std::get<SessionInstructionTemplate>(state()).sessionInstructions;
    guided.applySessionInstructionTemplateImport();
    EXPECT_EQ(instructions(), guide);
    const auto video = *companion().memory().atWork.selection();

    companion().startQuickLiveMode();
    stage->run();
    EXPECT_EQ(instructions(), "");
    talk("Something new");
    resume(blog);
    EXPECT_EQ(instructions(), long12000);
    EXPECT_FALSE(companion().memory().workingContext.promptText().contains("Be kind"));
    runTask([&](std::stop_token stop) { return companion().finish(stop); });

    startProgram();
    EXPECT_EQ(instructions(), long12000) << "after a restart";
    resume(video);
    EXPECT_EQ(instructions(), guide);
}

TEST_F(OneProjectAtWorkTest, OlderInstructionsMoveToTheirProject)
{
    using namespace UserDefaultsKeyCatalog;
    const auto guide = companion().projects().addProject({.title = "Guide",
        .sourceType = QuillfernProjectSourceType::GuidedTemplate,
        .sourceSlug = "weekly-product-video"});
    const auto blog = add("Blog");
    runTask([&](std::stop_token stop) { return companion().finish(stop); });
    for (const char* slug : {"weekly-product-video", ""}) {
        stage->settings.set(geminiLiveSessionContextText, "Be " + QString(slug));
        stage->settings.set(geminiLiveSessionSourceTemplateSlug, slug);
        stage->companion = nullptr;
        stage->companion = std::make_unique<CompanionManager>(stage->services());
        companion().start();
        ASSERT_TRUE(waitUntilLoaded(*stage));
        const auto& place = *slug ? guide : blog;
        EXPECT_EQ(sessionInstructions(*stage->projects().project(place.projectID)).text,
            "Be " + QString(slug));
        EXPECT_EQ(stage->settings.text(geminiLiveSessionContextText), "");
    }
}

TEST_F(OneProjectAtWorkTest, AnOlderPlanWithoutAProjectGetsOne)
{
    const QuillfernWorkingContextSnapshot context{.summaryText = "Half way",
        .activePlan = QuillfernWorkingPlan{.titleText = "Blog",
            .steps = planOf("", "Draft* Publish").tasks,
            .version = 3,
            .updatedAt = stage->clock.now()}};
    runTask([&](std::stop_token stop) -> Task<> {
        const auto token = *co_await stage->account->validAccessToken(stop);
        const GeminiLiveServerStorageClient client(stage->backend);
        co_await client.post(StorageRoutes::workingContextSync, {context}, token, stop);
    });
    for (int start = 0; start < 2; ++start) {
        startProgram();
        EXPECT_EQ(titleAtWork(), "Blog");
        EXPECT_EQ(companion().memory().workingContext.currentSnapshot().summaryText, "Half way");
        expectPlans({{"Blog", "Draft* Publish"}});
    }
    startProgram();
    companion().projects().deleteAllProjects();
    companion().signOut(); // the working context at the server keeps the plan
    runTask([&](std::stop_token stop) { return companion().storage().finish(stop); });
    startProgram();
    expectPlans({});
}

TEST_F(OneProjectAtWorkTest, AStepIsDoneJustAfterThePlanWasDrawnUp)
{
    companion().startLiveMode();
    stage->run();
    stage->model().onToolCall(GeminiLiveDeepThinkingRequest{.id = QUuid::createUuid(),
        .questionText = "Build a small blog",
        .intent = GeminiLiveDeepThinkingIntent::Plan});
    ASSERT_TRUE(stage->runUntil([&] { return companion().memory().atWork.plan().has_value(); }));
    auto plan = *companion().memory().atWork.plan();
    plan.tasks[0].status = GeminiLiveTodoTaskStatus::Done;
    stage->model().onToolCall(GeminiLiveTodoPlanDirective{.plan = plan});
    EXPECT_TRUE(isComplete(companion().memory().atWork.plan()->tasks[0].status));

    const Plans before = plansIn(stage->projects());
    show("Other", "Sing Dance");
    EXPECT_EQ(plansIn(stage->projects()), before) << "not so soon";
    stage->run(20s);
    show("Other", "Sing Dance");
    EXPECT_EQ(plansIn(stage->projects()).size(), 2);
}

TEST_F(OneProjectAtWorkTest, ATalkWhoseProjectIsDeletedIsInTheHistoryAlone)
{
    const auto other = add("Other", "Sing Dance");
    resume(add("Blog", "Draft Publish"));
    talk("Lost");
    companion().projects().deleteProject(companion().memory().atWork.project()->id);
    talk("Still there");
    show("Blog", "Draft* Publish");
    companion().askScreenQuestion("What is this?");
    stage->confirmsAtOnce = false;
    stage->model().onError(QuillfernLiveClientError("lost"));
    stage->run(600s);
    EXPECT_FALSE(companion().session().state().isActive());
    EXPECT_EQ(companion().state().sessionHistoryEntries().size(), 1);
    EXPECT_EQ(said(other), QStringList());
    expectPlans({{"Other", "Sing Dance"}});
}

TEST_F(OneProjectAtWorkTest, ASilentSessionLeavesNothing)
{
    for (const bool isSummedUp : {true, false}) {
        add("Blog");
        companion().startQuickLiveMode();
        stage->run(3s);
        EXPECT_EQ(stage->projects().projects().size(), 2);
        stage->model().onOutputTranscript("What do you want to work on?");
        stage->run(1s);
        if (isSummedUp)
            companion().bar().summarizeAndEndLiveSession();
        else
            companion().stopSession();
        stage->run(1s);
        EXPECT_EQ(stage->status(), Status::Disconnected);
        EXPECT_FALSE(shouldShowSessionEndSurface(stage->shown()));
        EXPECT_EQ(companion().session().state().lastErrorMessage(), std::nullopt);
        EXPECT_TRUE(companion().state().sessionHistoryEntries().empty());
        EXPECT_EQ(titleAtWork(), "Blog");
        companion().projects().deleteProject(companion().memory().atWork.project()->id);
    }
    companion().startLiveMode(); // without any project
    stage->run(1s);
    companion().stopSession();
    expectPlans({});
}

TEST_F(OneProjectAtWorkTest, AGuidedProjectThatIsOpenedSignedOutWaitsForWhoSignsIn)
{
    add("Ada's");
    auto& guided = companion().guidedProjects();
    const auto& state = companion().state().sessionInstructionTemplateImportState;
    const QUrl link("quillfern://projects/weekly-product-video");
    const auto isReady = [&] {
        return std::holds_alternative<SessionInstructionTemplate>(state());
    };

    guided.importSessionInstructionTemplate(link);
    ASSERT_TRUE(waitUntil(isReady));
    companion().signOut();
    stage->signIn(gate.signIn("bob@example.org"));
    EXPECT_FALSE(isReady()) << "it was Ada's";

    companion().signOut();
    guided.importSessionInstructionTemplate(link);
    ASSERT_TRUE(waitUntil(isReady));
    stage->signIn(gate.signIn("cleo@example.org"));
    ASSERT_TRUE(waitUntilLoaded(*stage));
    ASSERT_TRUE(isReady());
    guided.applySessionInstructionTemplateImport();
    EXPECT_EQ(stage->projects().projects().size(), 1);
}

// Whatever somebody does, each step stays in the project where it was planned. A plain list beside
// the program knows what each project should hold.
class RandomPlans : public OneProjectAtWorkTest {
protected:
    using Steps = std::vector<std::pair<QString, bool>>; // labels, and whether they are done

    void step()
    {
        static constexpr void (RandomPlans::* steps[])() = {&RandomPlans::select,
            &RandomPlans::select, &RandomPlans::resumeAny, &RandomPlans::startOrStop,
            &RandomPlans::startOrStop, &RandomPlans::plan, &RandomPlans::plan, &RandomPlans::finish,
            &RandomPlans::finish, &RandomPlans::finish, &RandomPlans::rewrite, &RandomPlans::hide,
            &RandomPlans::deleteAny, &RandomPlans::changeUser};
        (this->*steps[below(std::size(steps))])();
        stage->run(21s); // so that the model may replace a plan again
        std::erase_if(expected, [](const auto& entry) { return entry.second.empty(); });
        EXPECT_EQ(held(stage->projects()), expected);
    }
    static std::map<QUuid, Steps> held(const QuillfernProjectStore& store)
    {
        std::map<QUuid, Steps> plans;
        for (const auto& project : store.activeProjects())
            for (const auto& item : store.planItemsForProject(project.id))
                plans[project.id].emplace_back(item.title, isComplete(item.status));
        return plans;
    }

    std::map<QUuid, Steps> expected;
    std::mt19937 random;

private:
    std::size_t below(std::size_t count) { return random() % count; }
    bool isTalking() const { return stage->status() == Status::Connected; }
    std::optional<QUuid> idAtWork()
    {
        if (!isTalking()) return stage->projects().selectedProjectID();
        return m_talkingIn && stage->projects().project(*m_talkingIn) ? m_talkingIn : std::nullopt;
    }
    std::optional<QuillfernProjectSelection> any()
    {
        const auto projects = stage->projects().activeProjects();
        if (projects.empty()) return std::nullopt;
        return stage->projects().selectProject(projects[below(projects.size())].id);
    }
    Steps newSteps()
    {
        Steps steps;
        for (std::size_t count = 1 + below(4); count > 0; --count)
            steps.emplace_back("step" + QString::number(++m_count), false);
        return steps;
    }
    static PlanSteps tasksOf(const Steps& steps)
    {
        PlanSteps tasks;
        for (const auto& [label, isDone] : steps)
            tasks.push_back({QString::number(tasks.size() + 1), label, {},
                isDone ? GeminiLiveTodoTaskStatus::Done : GeminiLiveTodoTaskStatus::Pending});
        return tasks;
    }

    void select() { any(); }
    void resumeAny()
    {
        const auto place = any();
        if (!place) return;
        resume(*place);
        m_talkingIn = place->projectID;
    }
    void startOrStop()
    {
        if (isTalking()) return companion().stopSession();
        below(2) ? companion().startLiveMode() : companion().startQuickLiveMode();
        stage->run();
        m_talkingIn = companion().memory().atWork.project()->id;
    }
    void plan()
    {
        const Steps steps = newSteps();
        const QString title = "Plan " + steps[0].first;
        const auto current = idAtWork();
        const bool isDone =
            current && std::ranges::all_of(expected[*current], &Steps::value_type::second);
        if (isTalking() && below(2))
            stage->model().onToolCall(GeminiLiveTodoPlanDirective{
                .plan = GeminiLiveTodoPlan{.titleText = title, .tasks = tasksOf(steps)}});
        else
            drawUp({.titleText = title, .steps = tasksOf(steps)}, PlanPurpose::New);
        const QUuid id = companion().memory().atWork.project()->id;
        EXPECT_EQ(id == current, isDone);
        EXPECT_TRUE(isDone || !expected.contains(id));
        expected[id] = steps;
        m_talkingIn = id;
    }
    void finish()
    {
        const auto current = idAtWork();
        if (!isTalking() || !current || expected[*current].empty()) return;
        Steps& steps = expected[*current];
        steps[below(steps.size())].second = true;
        stage->model().onToolCall(GeminiLiveTodoPlanDirective{
            .plan = GeminiLiveTodoPlan{.titleText = "In other words", .tasks = tasksOf(steps)}});
    }
    void rewrite()
    {
        const auto current = idAtWork();
        if (!current || expected[*current].empty()) return;
        Steps& steps = expected[*current];
        std::erase_if(steps, [](const auto& step) { return !step.second; });
        const Steps added = newSteps();
        steps.insert(steps.end(), added.begin(), added.end());
        drawUp({.steps = tasksOf(added)}, PlanPurpose::Change);
    }
    void hide()
    {
        if (isTalking())
            stage->model().onToolCall(GeminiLiveTodoPlanDirective{.shouldHidePlan = true});
    }
    void deleteAny()
    {
        const auto place = below(2) ? any() : std::nullopt;
        if (!place) return;
        companion().projects().deleteProject(place->projectID);
        expected.erase(place->projectID);
    }
    void changeUser()
    {
        const auto signIn = [this](const QString& email) {
            companion().signOut();
            stage->signIn(gate.signIn(email));
            ASSERT_TRUE(waitUntilLoaded(*stage));
        };
        if (below(2)) {
            signIn("bob@example.org");
            EXPECT_TRUE(stage->projects().projects().empty());
        }
        signIn("ada@example.org");
    }

    std::optional<QUuid> m_talkingIn;
    int m_count = 0;
};

TEST_F(RandomPlans, NoStepMovesToAnotherProject)
{
    const int sequences = std::max(8, qEnvironmentVariableIntValue("SEQUENCES"));
    for (int seed = 0; seed < sequences && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        random.seed(unsigned(seed));
        for (int step = 0; step < 80 && !HasFailure(); ++step) {
            SCOPED_TRACE(step);
            this->step();
        }
        runTask([&](std::stop_token stop) { return companion().finish(stop); });
        startProgram();
        EXPECT_EQ(held(stage->projects()), expected);
        companion().projects().deleteAllProjects();
        expected.clear();
    }
}

}
