#include "WorkFixture.h"
#include "challenges/ChallengeCurriculumLibrary.h"
#include "live/providers/LiveToolCalls.h"
#include "projects/ChallengePlanItems.h"
#include "projects/ProjectContext.h"
#include "projects/ProjectPlan.h"

#include <gmock/gmock.h>

using testing::HasSubstr;
using enum GeminiLiveTodoTaskStatus;

namespace {

const QString launch = "vibe-code-launch-saas";

// However a plan is begun, changed and finished: all that shows it tells the same.
class OnePlanTest : public WorkFixture {
protected:
    GeminiLiveTodoPlan seen() { return companion().memory().atWork.plan().value(); }
    PlanItems items()
    {
        return stage->projects().planItemsForProject(companion().memory().atWork.project()->id);
    }
    ChallengeRecord challenge() { return *companion().memory().challenges.record(launch); }

    void openChallenge()
    {
        companion().guidedProjects().startChallengeFromURL(
            QUrl("quillfern://challenges/" + launch));
        ASSERT_TRUE(stage->runUntil([&] { return !stage->shown().plan.planTasks.empty(); }));
    }

    // The model ticks the step that it was told is the current one, and shows the whole plan.
    void tickByVoice()
    {
        auto plan = seen();
        const auto current =
            std::ranges::find(plan.tasks, *plan.activeTaskID, &GeminiLiveTodoTask::id);
        current->status = Done;
        plan.activeTaskID = std::nullopt;
        stage->model().onToolCall(GeminiLiveTodoPlanDirective{.plan = plan});
        stage->run(1s);
    }
    // The same with an answer of the backend.
    void tickByTyping()
    {
        auto plan = seen();
        const auto current =
            std::ranges::find(plan.tasks, *plan.activeTaskID, &GeminiLiveTodoTask::id);
        current->status = Done;
        drawUp({.action = QuillfernWorkingPlanPatchAction::Update, .updatedSteps = {*current}}, {});
    }
    void show(const GeminiLiveTodoPlan& plan)
    {
        stage->model().onToolCall(GeminiLiveTodoPlanDirective{.plan = plan});
        stage->run(1s);
    }
    void restart()
    {
        companion().stopSession();
        runTask([&](std::stop_token stop) { return companion().finish(stop); });
        startProgram();
        stage->run();
    }
    // The bar, the project, the record and the model's instructions
    void expectAgreement()
    {
        const auto plan = seen();
        const auto& shown = stage->shown().plan;
        if (!shown.planTasks.empty()) EXPECT_EQ(shown.planTasks, plan.tasks);
        const std::string told = companion().memory().workingContext.promptText().toStdString();
        if (plan.hasOpenTask())
            for (const auto& step : plan.tasks)
                EXPECT_THAT(told, HasSubstr(step.labelText.toStdString()));
        const auto& project = companion().memory().atWork.project();
        if (project->sourceType != QuillfernProjectSourceType::ChallengeTemplate) return;
        const auto record = *companion().memory().challenges.record(*project->sourceSlug);
        for (const auto& milestone : record.milestones)
            for (const auto& checkpoint : milestone.checkpoints)
                for (const auto& step : checkpoint.steps) {
                    const auto isItem = [&](const auto& item) {
                        return item.metadataText(PlanItemKey::challengeStep) == step.id;
                    };
                    const PlanItems all = items();
                    const auto item = std::ranges::find_if(all, isItem);
                    ASSERT_NE(item, all.end());
                    EXPECT_EQ(isComplete(item->status), record.completedStepIDs.contains(step.id));
                }
    }
    void expectWorkStepByStep()
    {
        QStringList titles, expected;
        for (const auto& item : items()) titles += item.title;
        for (const auto& item : challengePlanItems(challenge(), stage->clock.now()))
            expected += item.title;
        EXPECT_EQ(titles, expected);
        EXPECT_EQ(titleAtWork(), challenge().title);

        const auto week = challenge().milestones[0];
        for (const auto& checkpoint : week.checkpoints)
            for (std::size_t at = 0; at < checkpoint.steps.size(); ++at) {
                const auto& shown = stage->shown().plan;
                EXPECT_EQ(shown.planTasks.size(), checkpoint.steps.size());
                EXPECT_EQ(shown.currentTaskIndex, at);
                EXPECT_EQ(shown.planTasks[at].id, checkpoint.steps[at].id)
                    << "the model ticks it by this id with either tool";
                at == 0 ? tickByTyping() : tickByVoice();
                EXPECT_TRUE(challenge().completedStepIDs.contains(checkpoint.steps[at].id));
                expectAgreement();
            }
        // The week is over on its first day. Neither the service's echo nor a new start goes back.
        for (const bool isRestarted : {false, true}) {
            if (isRestarted) restart();
            EXPECT_EQ(items()[0].status, Done);
            EXPECT_EQ(challenge().activeMilestoneNumber, 2);
            EXPECT_EQ(seen().tasks[0].labelText.left(100),
                challenge().milestones[1].checkpoints[0].steps[0].text.left(100));
        }
    }
};

TEST_F(OnePlanTest, ALinkedChallengeIsWorkedOnStepByStep)
{
    openChallenge();
    expectWorkStepByStep();
}

TEST_F(OnePlanTest, AChallengeFromThePanelIsWorkedOnStepByStep)
{
    companion().startQuickLiveMode();
    stage->run(1s);
    companion().planning().applyProjectPlanResult(
        ProjectPlanChallenge{
            .challenge = *ChallengeCurriculumLibrary::record(launch, stage->clock.now())},
        "Goal", companion().memory().atWork.place());
    stage->run(1s);
    expectWorkStepByStep();
}

TEST_F(OnePlanTest, AChallengeTakesTheFirstProjectOfWhoHadNoGoalYet)
{
    companion().guidedProjects().startFreeformOnboardingFirstProject();
    companion().startLiveMode();
    stage->run();
    stage->model().onToolCall(ChallengeMilestoneDirective(
        *ChallengeCurriculumLibrary::record(launch, stage->clock.now())));
    stage->run();
    EXPECT_EQ(stage->projects().projects().size(), 1);
    EXPECT_EQ(titleAtWork(), challenge().title);
}

TEST_F(OnePlanTest, AChallengeBegunByVoiceIsWorkedOnStepByStep)
{
    companion().startQuickLiveMode();
    stage->run();
    talk("Start a challenge");
    stage->model().onToolCall(ChallengeMilestoneDirective(
        *ChallengeCurriculumLibrary::record(launch, stage->clock.now())));
    stage->run();
    EXPECT_EQ(stage->projects().projects().size(), 1) << "the one that was untitled";
    expectWorkStepByStep();
}

TEST_F(OnePlanTest, ATalkAboutSomethingElseGoesOnWithTheChallenge)
{
    openChallenge();
    tickByVoice();
    const auto plan = seen();
    restart();
    resume(add("Blog", "Draft Publish"));
    for (const QString& title : {plan.titleText, QString("This week")}) {
        show({.titleText = title, .tasks = plan.tasks});
        EXPECT_EQ(seen(), plan);
        WorkFixture::show("Blog", "Draft Publish");
        EXPECT_EQ(titleAtWork(), "Blog");
    }
    EXPECT_EQ(stage->projects().activeProjects().size(), 2);
}

TEST_F(OnePlanTest, ANewTalkGoesOnWithTheChallengeThatItBeginsWith)
{
    const struct {
        const char* name;
        QStringList said;
        QString plan;
        bool isResumed; // a project without a plan
        bool goesOn;
        bool isStepDone = true;
    } cases[] = {
        {"at once", {"The account is there"}, {}, false, true},
        {"after a greeting", {"Hello", "Let's go on", "The account is there"}, {}, false, true},
        {"in a talk about the kitchen", {"Hello", "The kitchen", "A shelf", "The account is there"},
            {}, false, false},
        {"beside another plan", {"The account is there"}, "Draft Publish", false, false},
        {"in another project", {"The account is there"}, {}, true, false},
        {"about something else", {"What is this error?"}, {}, false, false, false},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        companion().memory().challenges.archive(launch);
        companion().projects().deleteAllProjects();
        openChallenge();
        const auto place = *companion().memory().atWork.selection();
        const QString step = seen().tasks[0].id;
        companion().stopSession();
        stage->run(1s);
        if (each.isResumed) {
            resume(add("Kitchen"));
        } else {
            companion().startQuickLiveMode();
            stage->run();
        }
        if (!each.plan.isEmpty()) WorkFixture::show("Blog", each.plan);
        for (const QString& text : each.said) talk(text);
        stage->model().onToolCall(ChallengeProgressUpdate{.challengeID = launch,
            .completedStepIDs = each.isStepDone ? QStringList(step) : QStringList()});
        stage->run(1s);
        EXPECT_EQ(challenge().completedStepIDs.contains(step), each.isStepDone);
        EXPECT_EQ(companion().memory().atWork.is(place.projectID), each.goesOn);
        EXPECT_EQ(shownSteps().isEmpty(), !each.goesOn && each.plan.isEmpty());
        companion().stopSession();
        EXPECT_EQ(said(place), each.goesOn ? each.said : QStringList());
    }
}

TEST_F(OnePlanTest, ATickInAChallengeCanBeTakenBack)
{
    openChallenge();
    const auto first = seen();
    for (std::size_t step = 0; step < first.tasks.size(); ++step) tickByVoice();
    ASSERT_NE(seen().tasks, first.tasks);
    const auto second = seen();
    tickByVoice();
    auto corrected = second; // "I haven't done that"
    corrected.tasks[0].status = Active;
    show(corrected);
    EXPECT_EQ(seen(), second);
    expectAgreement();
}

TEST_F(OnePlanTest, AListOfTheFormerPartTicksNothingInTheNextOne)
{
    openChallenge();
    auto former = seen();
    for (auto& task : former.tasks) task.status = Done;
    show(former);
    const auto next = seen();
    ASSERT_NE(next.tasks, former.tasks);
    show(former); // models repeat themselves
    EXPECT_EQ(seen().tasks, next.tasks);
    former.tasks.back().status = Active; // "no, the last one isn't done"
    show(former);
    EXPECT_EQ(seen().tasks.size(), former.tasks.size());
    EXPECT_EQ(seen().tasks.back().labelText, former.tasks.back().labelText);
    EXPECT_EQ(seen().activeTaskID, seen().tasks.back().id);
    expectAgreement();
}

TEST_F(OnePlanTest, OneDoneFinishesNoWholePartOfAChallenge)
{
    openChallenge();
    GeminiLiveTodoPlan parts{.titleText = titleAtWork()};
    const auto week = challenge().milestones[0];
    for (const auto& checkpoint : week.checkpoints)
        parts.tasks.push_back({checkpoint.id, checkpoint.title});
    parts.tasks[0].status = Done;
    show(parts);
    EXPECT_LE(challenge().completedStepIDs.size(), 1);
    expectAgreement();
}

TEST_F(OnePlanTest, PartsOfAChallengeWithLikeStepsAreToldApart)
{
    companion().startQuickLiveMode();
    stage->run();
    const auto checkpoint = [](const QString& id, const QString& middle) {
        return ChallengeCheckpoint{id, "Part " + id, {}, 30,
            {{id + "-1", "Collect it"}, {id + "-2", middle}, {id + "-3", "Write it down"}}};
    };
    stage->model().onToolCall(ChallengeMilestoneDirective(ChallengeRecord::starting("spanish",
        "Learn Spanish", 7,
        {{1, "Begin", {}, 1, 7, {checkpoint("a", "Say a word"), checkpoint("b", "Choose a book")}}},
        stage->clock.now())));
    stage->run();
    auto first = seen();
    for (auto& task : first.tasks) task.status = Done;
    show(first);
    EXPECT_EQ(seen().tasks[1].labelText, "Choose a book");
    first.tasks.back().status = Active; // "undo"
    show(first);
    EXPECT_EQ(seen().tasks[1].labelText, "Say a word");
    EXPECT_EQ(companion().memory().challenges.record("spanish")->completedStepIDs,
        (std::set<QString>{"a-1", "a-2"}));
}

// Models give it the id of the last one.
TEST_F(OnePlanTest, ASecondChallengeBeginsBesideTheFirst)
{
    companion().startQuickLiveMode();
    stage->run();
    const auto& challenges = companion().memory().challenges.availableChallenges;
    const auto begin = [&](const QString& id, const QString& title) {
        const std::size_t before = challenges().size();
        const Json answer = stage->model().onToolCall(
            ChallengeMilestoneDirective(ChallengeRecord::starting(id, title, 7,
                {{1, "Begin", {}, 1, 7, {{title, title, {}, 30, {{title, title + " now"}}}}}},
                stage->clock.now())));
        stage->run(1s);
        const auto& active = companion().memory().challenges.activeChallenge();
        EXPECT_EQ(active->title, title);
        EXPECT_EQ(answer["challenge_id"], active->challengeID.toStdString());
        EXPECT_EQ(answer["result"], challenges().size() > before ? "ok" : "ignored");
        EXPECT_EQ(shownSteps(), title + " now");
        return active->challengeID;
    };
    const QString shop = begin("one", "Launch the shop");
    const QString spanish = begin("one", "Learn Spanish");
    EXPECT_EQ(shop, "one");
    EXPECT_NE(spanish, shop);
    EXPECT_EQ(begin("one", "Learn Spanish"), spanish);
    EXPECT_EQ(begin("one", "Launch the shop"), shop);
    EXPECT_EQ(begin("two", "Learn to cook"), "two");
    EXPECT_EQ(challenges().size(), 3);
}

TEST_F(OnePlanTest, AChallengeThatBeginsAnewHasItsNewSteps)
{
    companion().startQuickLiveMode();
    stage->run();
    auto record = *ChallengeCurriculumLibrary::record(launch, stage->clock.now());
    stage->model().onToolCall(ChallengeMilestoneDirective(record));
    stage->run();
    companion().memory().challenges.archive(launch);
    for (auto& checkpoint : record.milestones[0].checkpoints) {
        checkpoint.id += "-again";
        for (auto& step : checkpoint.steps) step = {step.id + "-again", step.text + " again"};
    }
    stage->model().onToolCall(ChallengeMilestoneDirective(record));
    stage->run();
    expectAgreement();
    tickByVoice();
    expectAgreement();
    EXPECT_EQ(challenge().completedStepIDs.size(), 1);
}

// A planner changes the steps of the checkpoint at work; what the live model shows doesn't.
TEST_F(OnePlanTest, TheStepsOfAChallengeCanChange)
{
    openChallenge();
    const auto checkpoint = [&] { return challenge().milestones[0].checkpoints[0]; };
    const auto change = [&](const PlanSteps& steps) {
        drawUp({.action = QuillfernWorkingPlanPatchAction::Replace, .steps = steps},
            PlanPurpose::Change);
        EXPECT_EQ(stage->projects().activeProjects().size(), 1);
        expectAgreement();
    };
    tickByVoice();
    auto more = seen().tasks;
    more.insert(more.begin() + 2, {"3", "Ask a friend"});
    show({.titleText = seen().titleText, .tasks = more});
    EXPECT_EQ(seen().tasks.size(), 4);
    change(more);
    EXPECT_EQ(seen().tasks.size(), 5);
    EXPECT_EQ(checkpoint().steps[2].text, "Ask a friend");
    EXPECT_EQ(seen().tasks[2].id, checkpoint().steps[2].id);
    EXPECT_EQ(challenge().completedStepIDs, (std::set{checkpoint().steps[0].id}));

    auto moved = seen().tasks;
    std::swap(moved[3], moved[4]);
    change(moved);
    EXPECT_EQ(seen().tasks, moved);

    auto fewer = seen().tasks;
    fewer[1].labelText = "Score them";
    fewer.resize(3);
    change(fewer);
    EXPECT_EQ(checkpoint().steps.size(), 3);
    EXPECT_EQ(checkpoint().steps[1].text, "Score them");
    restart();
    EXPECT_EQ(seen().tasks.size(), 3);
    tickByTyping();

    auto left = seen().tasks;
    left.pop_back(); // the last open one: the checkpoint is done
    change(left);
    EXPECT_TRUE(challenge().completedCheckpointIDs.contains(checkpoint().id));
    EXPECT_EQ(seen().tasks[0].id, challenge().milestones[0].checkpoints[1].steps[0].id);
}

TEST_F(OnePlanTest, ACheckpointTakesEightSteps)
{
    openChallenge();
    const auto before = challenge().milestones;
    PlanSteps steps = seen().tasks;
    while (steps.size() < 9) steps.push_back({"new", "Another " + QString::number(steps.size())});
    havePlanned("Add five steps", {.steps = steps}, PlanPurpose::Change);
    letAnswerIn();
    EXPECT_EQ(challenge().milestones, before);
    EXPECT_THAT(stage->client->texts.back().toStdString(), HasSubstr("no room"));
    steps.pop_back();
    drawUp({.steps = steps}, PlanPurpose::Change);
    EXPECT_EQ(seen().tasks.size(), 8);
    type("Add a step",
        {.action = QuillfernWorkingPlanPatchAction::Update,
            .insertedSteps = {{.step = {"more", "One more"}}}});
    letAnswerIn();
    EXPECT_EQ(seen().tasks.size(), 8);
    EXPECT_THAT(companion().state().screenQuestionHistoryEntries()[0].answerText.toStdString(),
        HasSubstr("no room"));
}

TEST_F(OnePlanTest, AFinishedCheckpointShownAgainIsNoNewPlan)
{
    openChallenge();
    const auto checkpoints = challenge().milestones[0].checkpoints;
    stage->model().onToolCall(ChallengeProgressUpdate{
        .challengeID = launch, .completedCheckpointIDs = {checkpoints[0].id}});
    stage->run(1s);
    const auto next = seen();
    show({.titleText = "Pick the idea",
        .tasks = {{"1", "List product ideas", {}, Done}, {"2", "Score each", {}, Done},
            {"3", "Pick the one", {}, Done}, {"4", "Write a product description", {}, Done}}});
    EXPECT_EQ(seen(), next);
    EXPECT_EQ(stage->projects().activeProjects().size(), 1);
    expectAgreement();
}

TEST_F(OnePlanTest, AChallengeThatRestsGoesOnInALaterTalk)
{
    openChallenge();
    tickByVoice();
    const auto plan = seen();
    const auto place = *companion().memory().atWork.selection();
    auto& challenges = companion().memory().challenges;
    const auto connectAnew = [this] { // as the panel does behind each click
        stage->run(1s);
        companion().session().restartSession();
        stage->run(1s);
    };
    challenges.pause(launch);
    connectAnew();
    show(plan); // models repeat their lists
    EXPECT_EQ(challenge().status, ChallengeStatus::Paused);
    companion().stopSession();
    stage->run(1h);
    stage->projects().selectProject(place.projectID, place.sessionID);
    companion().startLiveMode();
    ASSERT_TRUE(
        stage->runUntil([&] { return stage->status() == GeminiLiveSessionStatus::Connected; }));
    EXPECT_EQ(shownSteps(), "");
    show(plan);
    EXPECT_EQ(challenge().status, ChallengeStatus::Active);
    EXPECT_EQ(stage->shown().plan.planTasks, plan.tasks);

    // Of two the talk comes back to the first.
    const QString other = "hands-on-ai-for-leaders";
    stage->model().onToolCall(ChallengeMilestoneDirective(
        *ChallengeCurriculumLibrary::record(other, stage->clock.now())));
    stage->run(1s);
    ASSERT_TRUE(challenges.isCurrentChallenge(other));
    show(plan);
    EXPECT_EQ(stage->shown().plan.planTasks, plan.tasks);

    challenges.archive(launch);
    connectAnew();
    show(plan);
    EXPECT_EQ(challenge().status, ChallengeStatus::Archived);
    EXPECT_EQ(stage->projects().activeProjects().size(), 2);
    resume(place); // somebody looks into it
    EXPECT_EQ(challenge().status, ChallengeStatus::Archived);
}

// The planner isn't told of them, so its list leaves none out.
TEST_F(OnePlanTest, TheStepsOfAChallengeThatRestsStay)
{
    openChallenge();
    const auto milestones = challenge().milestones;
    companion().memory().challenges.pause(launch);
    drawUp(newPlan("Calls", "Call Write"), PlanPurpose::Change);
    EXPECT_EQ(challenge().milestones, milestones);
    EXPECT_EQ(titleAtWork(), "Calls");
    EXPECT_EQ(shownSteps(), "Call Write");
}

TEST_F(OnePlanTest, TheWeekThatIsNamedIsAtWork)
{
    openChallenge();
    stage->model().onToolCall(
        ChallengeProgressUpdate{.challengeID = launch, .activeMilestoneNumber = 2});
    stage->run(1s);
    EXPECT_EQ(seen().tasks[0].id, challenge().milestones[1].checkpoints[0].steps[0].id);
    expectAgreement();
}

TEST_F(OnePlanTest, AnOlderChallengeWithItsWeeksAloneGetsTheRest)
{
    openChallenge();
    const std::size_t size = items().size();
    PlanItems weeks = items();
    std::erase_if(weeks, [](const auto& item) { return item.parentID.has_value(); });
    const QUuid id = companion().memory().atWork.project()->id;
    companion().storage().startProjectPlanSync(
        id, replacePlanItems(stage->projects(), weeks, id, stage->clock.now()));
    ASSERT_EQ(items().size(), 4);
    restart();
    EXPECT_EQ(items().size(), size);
    EXPECT_EQ(stage->shown().plan.planTasks, seen().tasks) << "in the idle bar, too";
}

TEST_F(OnePlanTest, ThePlannerSeesAllStepsThatAreSeen)
{
    GeminiLiveTodoPlan plan{.titleText = "Move house"};
    for (const char* label :
        {"Count the boxes", "Call the movers", "Cancel the power", "Pack the kitchen",
            "Paint the walls", "Hand over keys", "Unpack everything", "Invite the neighbours"})
        plan.tasks.push_back({QString::number(plan.tasks.size() + 1), label,
            QString("Mind the stairs. ").repeated(20)});
    companion().startLiveMode();
    stage->run();
    show(plan);
    auto longer = plan.tasks;
    for (auto& task : longer) task.detailText = std::nullopt;
    longer[2].detailText = "Mind the stairs. Mind"; // as far as it could read
    longer.push_back({"9", "Sleep"});
    gate.requests.clear();
    havePlanned("Add a step", {.steps = longer}, PlanPurpose::Change);
    const auto asked = std::ranges::find(
        gate.requests, "quillfern-api/project-plan", &ServiceGate::Request::route);
    ASSERT_NE(asked, gate.requests.end());
    const std::string body = asked->body.toStdString();
    for (const auto& task : plan.tasks) EXPECT_THAT(body, HasSubstr(task.labelText.toStdString()));
    letAnswerIn();
    EXPECT_EQ(seen().tasks.size(), 9);
    for (const int step : {2, 7})
        EXPECT_EQ(seen().tasks[step].detailText, plan.tasks[step].detailText->trimmed());
}

TEST_F(OnePlanTest, ThePlannerReadsAllThatIsMeantWhereItReadsOnlyTheBeginning)
{
    const auto twelveOf = [](const QString& kind) {
        QStringList things;
        for (int number = 1; number <= 12; ++number)
            things += QString("%1 %2").arg(kind).arg(number) + QString(" of them").repeated(7);
        return things;
    };
    const QStringList steps = twelveOf("Step").first(9), things = twelveOf("Thing");
    GeminiLiveTodoPlan plan{.titleText = "Move house"};
    for (const QString& step : steps)
        plan.tasks.push_back({QString::number(plan.tasks.size() + 1), step});
    const struct {
        LiveTool tool;
        Json arguments;
        QStringList read;
    } cases[] = {
        {LiveTool::DraftOrUpdatePlan, {{"planAction", "create"}}, things},
        {LiveTool::DraftOrUpdatePlan, {{"planAction", "modify"}}, steps},
        {LiveTool::DraftOrUpdatePlan, Json::object(), things},
        {LiveTool::ThinkInDetail, {{"intent", "compare"}}, things},
        {LiveTool::DraftOrUpdatePlan, {{"planAction", "create"}, {"background", "What is left"}},
            steps},
    };
    for (const auto& each : cases) {
        companion().startLiveMode();
        stage->run();
        show(plan);
        Json arguments = each.arguments;
        arguments["question"] = "Look at them";
        if (!arguments.contains("background")) arguments["background"] = toJson(things.join('\n'));
        gate.requests.clear();
        answerToolCall(each.tool, arguments, stage->model(), stage->clock.now());
        const auto asked = [this] {
            return std::ranges::find(
                gate.requests, "quillfern-api/project-plan", &ServiceGate::Request::route);
        };
        ASSERT_TRUE(waitUntil([&] { return asked() != gate.requests.end(); }));
        for (const QString& text : each.read)
            EXPECT_TRUE(asked()->body.contains(text)) << &each - cases << text.toStdString();
        companion().stopSession();
    }
}

TEST_F(OnePlanTest, TheModelHearsOfALongPlanWhatTheBarShows)
{
    const QString all = "Ask Bake Call Draw Eat Find Give Help Jump Knit Learn Make";
    companion().startLiveMode();
    stage->run();
    havePlanned("My own twelve", newPlan("Club", all), PlanPurpose::New);
    letAnswerIn();
    const QString result = stage->client->texts.back();
    EXPECT_THAT(result.toStdString(), HasSubstr("a 12-step plan for Club. Start with Ask."));
    const QString setup = *static_cast<LiveSessionCompanion&>(companion()).workingContextText();
    EXPECT_THAT(setup.toStdString(), HasSubstr("Project plan, 9 of its 12 steps:"));
    for (const QString& told : {result, setup}) {
        EXPECT_TRUE(told.contains("Jump"));
        EXPECT_FALSE(told.contains("Knit") || told.contains("Make"));
    }
}

// What a plan becomes, and in which projects
TEST_F(OnePlanTest, HasOneProjectHoweverItIsChangedOrShownAgain)
{
    const auto shown = [this](const QString& title, const QString& steps) {
        return [=, this] { WorkFixture::show(title, steps); };
    };
    const auto drawn = [this](const QString& title, const QString& steps,
                           std::optional<PlanPurpose> purpose) {
        return [=, this] { drawUp(newPlan(title, steps), purpose); };
    };
    const auto started = [this](const QString& title, const QString& steps) {
        return [=, this] {
            companion().planning().applyProjectPlanResult(
                ProjectPlanWorkingPlan{.planPatch = newPlan(title, steps)}, title,
                companion().memory().atWork.place());
        };
    };
    const auto activeShown = [this](const QString& title, const QString& steps, int active) {
        return [=, this] {
            auto plan = planOf(title, steps);
            plan.tasks[active].status = Active;
            show(plan);
        };
    };
    const QString longTitle =
        "A garden with beans, peas, carrots and onions for the whole family and their friends";
    const QString nine = "Ask Bake Call Draw Eat Find Give Help Jump";
    const QString twelve = nine + " Knit Learn Make";
    const QString done = QString(twelve).replace(' ', "* ") + '*';
    const struct {
        const char* name;
        QString title, steps;
        std::function<void()> act;
        Plans plans;
    } cases[] = {
        {"a finished one begins anew", "Video", "Film* Cut*", shown("Video", "Film Cut"),
            {{"Video", "Film Cut"}}},
        {"the same is drawn up again", "Video", "Film* Cut*",
            drawn("Video", "Film Cut", PlanPurpose::New), {{"Video", "Film Cut"}}},
        {"the same is started again", "Video", "Film* Cut*", started("A video", "Film Cut"),
            {{"Video", "Film Cut"}}},
        {"start over", "Video", "Film* Cut*", drawn("Video", "Film Cut", PlanPurpose::Change),
            {{"Video", "Film Cut"}}},
        {"something else comes back from a change", "Flat", "Look* Visit Sign",
            drawn("Dad's birthday", "Invite Bake Rent", PlanPurpose::Change),
            {{"Flat", "Look* Visit Sign"}, {"Dad's birthday", "Invite Bake Rent"}}},
        {"the same as a patch", "Flat", "Look* Visit Sign",
            [this] {
                auto patch = newPlan("Dad's birthday", "Invite Bake Rent");
                patch.action = QuillfernWorkingPlanPatchAction::Update;
                drawUp(patch, std::nullopt);
            },
            {{"Flat", "Look* Visit Sign"}, {"Dad's birthday", "Invite Bake Rent"}}},
        {"a change brings other steps", "Flat", "Look* Visit Sign",
            drawn("My flat", "Look* Ask Move", PlanPurpose::Change), {{"Flat", "Look* Ask Move"}}},
        {"a change brings another title", "Flat", "Look* Visit Sign",
            drawn("New home", "Visit Move", PlanPurpose::Change), {{"Flat", "Look* Visit Move"}}},
        {"a finished one and a new one", "Website", "Build* Host*",
            drawn("Blog", "Choose Write", PlanPurpose::New),
            {{"Website", "Build* Host*"}, {"Blog", "Choose Write"}}},
        {"the only tick was wrong", "Blog", "Draft* Publish",
            activeShown("Blog", "Draft Publish", 0), {{"Blog", "Draft Publish"}}},
        {"one step of a finished one was not done", "Calls", "Dentist* Mum*",
            activeShown("Calls", "Dentist", 0), {{"Calls", "Dentist Mum*"}}},
        {"typed words drop a step", "Flat", "Look* Visit Sign",
            drawn("Flat", "Look* Sign", std::nullopt), {{"Flat", "Look* Sign"}}},
        {"one of two ticks was wrong", "Blog", "Draft* Check* Publish",
            activeShown("Blog", "Draft* Check Publish", 1), {{"Blog", "Draft* Check Publish"}}},
        {"ticks are forgotten", "Blog", "Draft* Check* Publish",
            activeShown("Blog", "Draft Check Publish", 0), {{"Blog", "Draft* Check* Publish"}}},
        {"shown under another title", "Beans", "Sow Water Pick",
            shown("Here we go", "Sow Water Pick"), {{"Beans", "Sow Water Pick"}}},
        {"what is left is shown under another title", "Beans", "Sow* Water Pick",
            shown("Here we go", "Water Pick"), {{"Beans", "Sow* Water Pick"}}},
        {"shown under another title without its ticks", "Beans", "Sow* Water* Pick Eat",
            shown("Here we go", "Sow Water >Pick Eat"), {{"Beans", "Sow* Water* Pick Eat"}}},
        {"the same is begun for something else", "Beans", "Sow* Water* Pick Eat",
            shown("Peas", ">Sow Water Pick Eat"),
            {{"Beans", "Sow* Water* Pick Eat"}, {"Peas", "Sow Water Pick Eat"}}},
        {"the next client's is shown without its tick", "Miller", "Ask* Write Send-bill-Miller",
            shown("Baker", "Ask >Write Send-bill-Baker"),
            {{"Miller", "Ask* Write Send-bill-Miller"}, {"Baker", "Ask Write Send-bill-Baker"}}},
        {"the same without the current step", "Beans", "Sow* Water Weed Pick",
            shown("Here we go", "Weed Pick"), {{"Beans", "Sow* Water Weed Pick"}}},
        {"shown under a title that was cut", longTitle, "Sow* Water Pick",
            shown(longTitle.left(64).trimmed(), "Dig Rake Rest"), {{longTitle, "Sow* Water Pick"}}},
        {"translated", "Beans", "Sow Water Pick", shown("豆子", "播種* 澆水 採收"),
            {{"Beans", "Sow* Water Pick"}}},
        {"a step is added", "Blog", "Draft* Publish", shown("Blog", "Draft* Check Publish"),
            {{"Blog", "Draft* Check Publish"}}},
        {"finished steps are left out", "Blog", "Ask* Bake* Call* Draw* Eat Find",
            drawn("Blog", "Eat Fry Find", PlanPurpose::Change),
            {{"Blog", "Ask* Bake* Call* Draw* Eat Fry Find"}}},
        {"a step is added under a new title", "Blog", "Draft* Publish",
            drawn("My blog post", "Draft* Publish Share", std::nullopt),
            {{"Blog", "Draft* Publish Share"}}},
        {"only what is left is shown", "Blog", "Draft Check Publish",
            activeShown("Blog", "Check Publish", 0), {{"Blog", "Draft Check Publish"}}},
        {"nine steps and one more", "Blog", nine,
            drawn("Blog", "Ask Bake Call Rest Draw Eat Find Give Help", PlanPurpose::Change),
            {{"Blog", "Ask Bake Call Rest Draw Eat Find Give Help Jump"}}},
        {"the last of nine is another", "Blog", nine,
            drawn("Blog", "Ask Bake Call Draw Eat Find Give Help Rest", PlanPurpose::Change),
            {{"Blog", "Ask Bake Call Draw Eat Find Give Help Rest"}}},
        {"the last that is seen of twelve is another", "Blog", twelve,
            drawn("Blog", "Ask Bake Call Draw Eat Find Give Help Rest", PlanPurpose::Change),
            {{"Blog", "Ask Bake Call Draw Eat Find Give Help Rest Knit Learn Make"}}},
        {"a step is added to nine that all are named", "Blog", nine,
            drawn("Blog", nine + " Knit", PlanPurpose::Change), {{"Blog", nine + " Knit"}}},
        {"a step is added to twelve", "Blog", twelve,
            drawn("Blog", nine + " Rest", PlanPurpose::Change),
            {{"Blog", nine + " Rest Knit Learn Make"}}},
        {"an own list of twelve", "Video", "Film Cut", drawn("Blog", twelve, PlanPurpose::New),
            {{"Video", "Film Cut"}, {"Blog", twelve}}},
        {"the same of twelve is drawn up again", "Blog", done,
            drawn("Blog", twelve, PlanPurpose::New), {{"Blog", twelve}}},
        {"the same of twelve is started again", "Blog", done, started("A blog", twelve),
            {{"Blog", twelve}}},
        {"twelve begin anew, of which nine are named", "Blog", done,
            shown("Blog", "Draw Eat Find Give Help Jump Knit Learn Make"), {{"Blog", twelve}}},
        {"the same without a purpose", "Blog", done, drawn("Blog", twelve, std::nullopt),
            {{"Blog", twelve}}},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        companion().projects().deleteAllProjects();
        resume(add(each.title, each.steps));
        each.act();
        stage->run();
        EXPECT_EQ(plansIn(stage->projects()), each.plans);
        EXPECT_EQ(stage->projects().projects().size(), each.plans.size());
        expectAgreement();
    }
}

TEST_F(OnePlanTest, AnotherWeekIsAnotherPlan)
{
    const auto first = add("My week", "Bake* Swim*");
    resume(first);
    drawUp(newPlan("My week", "Paint Rest"), PlanPurpose::New);
    EXPECT_EQ(shownSteps(), "Paint Rest");
    WorkFixture::show("My week", "Paint* Rest*");
    WorkFixture::show("My week", "Color* Relax*");
    WorkFixture::show("My week", "Sing Dance");
    EXPECT_EQ(shownSteps(), "Sing Dance");
    EXPECT_EQ(stage->projects().projects().size(), 3);
}

TEST_F(OnePlanTest, TheNextClientsPlanIsAnotherWhereItIsAskedForAsNew)
{
    const QString ann = "Send-contract-to-Ann Write-bill-for-Ann";
    const QString tom = "Send-contract-to-Tom Write-bill-for-Tom";
    enum Way { New, Change, Started };
    for (const auto& [way, steps, projects] : std::vector<std::tuple<Way, QString, int>>{
             {New, tom, 2}, {New, "Send-contract-to-Tom* Write-bill-for-Tom", 2}, {Started, tom, 2},
             {Change, tom, 1}, {New, ann, 1}, {Started, ann, 1},
             {New, "send-the-contract-to-Ann Write-bill-for-Ann", 1}}) {
        SCOPED_TRACE(testing::Message() << way << ' ' << projects);
        companion().projects().deleteAllProjects();
        const auto first = add("New client", ann);
        resume(first);
        if (way == Started)
            companion().planning().applyProjectPlanResult(
                ProjectPlanWorkingPlan{.planPatch = newPlan("New client", steps)}, "New client",
                companion().memory().atWork.place());
        else
            drawUp(
                newPlan("New client", steps), way == New ? PlanPurpose::New : PlanPurpose::Change);
        EXPECT_EQ(shownSteps(), steps);
        EXPECT_EQ(stage->projects().projects().size(), projects);
        QStringList held;
        for (const auto& item : stage->projects().planItemsForProject(first.projectID))
            held += item.title;
        EXPECT_EQ(held.join(' '), projects == 2 ? ann : steps);
    }
}

TEST_F(OnePlanTest, LastWeeksPlanIsShownAgain)
{
    for (const char* next : {"Paint Rest", "Shop Rest"}) {
        SCOPED_TRACE(next);
        companion().projects().deleteAllProjects();
        resume(add("Weekly plan", "Clean* Shop"));
        drawUp(newPlan("Weekly plan", next), PlanPurpose::New);
        EXPECT_EQ(shownSteps(), next);
        WorkFixture::show("Weekly plan", "Clean* Shop");
        EXPECT_EQ(shownSteps(), "Clean* Shop");
        WorkFixture::show("Weekly plan", next);
        EXPECT_EQ(shownSteps(), next);
    }
}

TEST_F(OnePlanTest, StepsThatDifferInTheirNumbersAreTwo)
{
    PlanSteps steps{
        {"1", "Read chapter 1", {}, Done}, {"2", "Read chapter 2"}, {"3", "Read chapter 3"}};
    const auto place = companion().projects().addProject(
        {.title = "Book"}, itemsOf(steps, "Book", stage->clock.now()));
    resume(place);
    drawUp({.steps = {{"1", "Read chapter 2"}, {"2", "Read chapter 3"}, {"3", "Read chapter 4"}}},
        PlanPurpose::Change);
    expectPlans({{"Book", "Read chapter 1* Read chapter 2 Read chapter 3 Read chapter 4"}});
}

TEST_F(OnePlanTest, AStepThatIsPutOffStaysWhatItWas)
{
    const PlanSteps steps{
        {"1", "8:00 Wake up", {}, Done}, {"2", "12:00 Lunch with Sam", "At the harbour"}};
    resume(companion().projects().addProject(
        {.title = "Today"}, itemsOf(steps, "Today", stage->clock.now())));
    drawUp(
        {.steps = {{"1", "8:30 Wake up", {}, Done}, {"2", "13:00 Lunch with Sam"}}}, // no details
        PlanPurpose::Change);
    ASSERT_EQ(seen().tasks.size(), 2);
    EXPECT_EQ(seen().tasks[1].labelText, "13:00 Lunch with Sam");
    EXPECT_EQ(seen().tasks[1].detailText, "At the harbour");
}

TEST_F(OnePlanTest, AGuideIsBegunAnewUnderAnotherTitle)
{
    const auto guide = companion().projects().addProject(
        {.title = "Weekly product video",
            .sourceType = QuillfernProjectSourceType::GuidedTemplate,
            .sourceSlug = "weekly-product-video"},
        itemsOf(planOf("", "Write* Film* Cut*").tasks, "Weekly video", stage->clock.now()));
    resume(guide);
    WorkFixture::show("This week's video", "Write Film Cut");
    EXPECT_EQ(shownSteps(), "Write Film Cut");
    expectPlans({{"Weekly product video", "Write Film Cut"}});
}

TEST_F(OnePlanTest, AFinishedGuideIsBegunAnewByItsLinkAlone)
{
    const QString title = "Weekly product video";
    const auto guide = companion().projects().addProject(
        {.title = title,
            .sourceType = QuillfernProjectSourceType::GuidedTemplate,
            .sourceSlug = "weekly-product-video",
            .context = withInstructions({}, {.text = "Guide"})},
        itemsOf(planOf("", "Write* Film* Cut*").tasks, title, stage->clock.now()));
    const auto opening = [&] {
        resume(guide);
        stage->run(5s);
        return stage->client->texts.join('\n').toStdString();
    };
    EXPECT_THAT(opening(), testing::StartsWith("[quillfern starter nudge]"));
    EXPECT_EQ(plansIn(stage->projects()), (Plans{{title, "Write* Film* Cut*"}}));

    const auto& state = companion().state().sessionInstructionTemplateImportState;
    for (const char* steps : {"Write Film Cut", "Write* Film Cut"}) {
        companion().guidedProjects().importSessionInstructionTemplate(
            QUrl("quillfern://projects/weekly-product-video"));
        ASSERT_TRUE(
            waitUntil([&] { return std::holds_alternative<SessionInstructionTemplate>(state()); }));
        companion().guidedProjects().applySessionInstructionTemplateImport();
        EXPECT_EQ(plansIn(stage->projects()), (Plans{{title, steps}}));
        EXPECT_THAT(opening(), HasSubstr("[quillfern guide start request]"));
        WorkFixture::show(title, "Write* >Film Cut");
    }
    expectPlans({{title, "Write* Film Cut"}});
}

TEST_F(OnePlanTest, ASketchBesideAChangeStandsThereOnce)
{
    resume(add("Blog", "Draft Publish"));
    havePlanned("Add checking and sharing", newPlan("Blog", "Draft Check Publish Share"),
        PlanPurpose::Change);
    WorkFixture::show("Blog", "Draft Publish Check Share");
    letAnswerIn();
    expectPlans({{"Blog", "Draft Check Publish Share"}});
    EXPECT_THAT(stage->client->texts.back().toStdString(), HasSubstr("4-step plan for Blog"));
}

TEST_F(OnePlanTest, ASketchGivesWayToThePlannersPlan)
{
    resume(add("Garden", "Dig* Plant"));
    havePlanned("Beans, please", newPlan("Beans", "Sow Water Pick"), PlanPurpose::New);
    WorkFixture::show("My beans", "Buy Plant Eat");
    EXPECT_EQ(titleAtWork(), "Garden");
    letAnswerIn();
    expectPlans({{"Garden", "Dig* Plant"}, {"Beans", "Sow Water Pick"}});
    EXPECT_EQ(titleAtWork(), "Beans");
}

TEST_F(OnePlanTest, ATickInAnEarlierPlanCountsWhileANewOneIsDrawnUp)
{
    const auto call = [&](const QString& title, const QString& steps) {
        const Json answer =
            stage->model().onToolCall(GeminiLiveTodoPlanDirective{.plan = planOf(title, steps)});
        stage->run(1s);
        return answer.dump();
    };
    for (const bool isOfThisTalk : {false, true}) {
        SCOPED_TRACE(isOfThisTalk);
        companion().projects().deleteAllProjects();
        const auto party = add("Party", "Invite Bake Dance");
        if (isOfThisTalk) resume(party);
        const auto garden = add("Garden", "Dig* Plant");
        isOfThisTalk ? WorkFixture::show("Garden", "Dig* Plant") : resume(garden);
        ASSERT_EQ(titleAtWork(), "Garden");
        havePlanned("Beans, please", newPlan("Beans", "Sow Water Pick"), PlanPurpose::New);
        EXPECT_THAT(call("Party", "Invite* Bake Dance"), HasSubstr("[done] Invite"));
        EXPECT_EQ(titleAtWork(), "Garden");
        letAnswerIn();
        EXPECT_EQ(titleAtWork(), "Beans");
        EXPECT_THAT(call("Party", "Invite* Bake* Dance"), HasSubstr("[done] Bake"));
        EXPECT_EQ(titleAtWork(), "Beans");
        EXPECT_EQ(plansIn(stage->projects()),
            (Plans{{"Party", "Invite* Bake* Dance"}, {"Garden", "Dig* Plant"},
                {"Beans", "Sow Water Pick"}}));
        companion().stopSession();
        stage->run(3s);
    }
}

TEST_F(OnePlanTest, TheModelHearsWhatBecameOfItsCall)
{
    resume(add("Blog", "Draft Publish"));
    const auto call = [&](const char* statuses) {
        const Json arguments =
            parseJson(R"({"titleText": "Blog", "tasks": [)" + QByteArray(statuses) + "]}");
        return QString::fromStdString(
            answerToolCall(LiveTool::UpdateTodoPlan, arguments, stage->model(), stage->clock.now())
                .dump());
    };
    EXPECT_THAT(call(R"({"label": "Draft", "status": "completed"},
                        {"label": "Publish", "status": "in_progress"})")
                    .toStdString(),
        testing::AllOf(HasSubstr("[done] Draft"), HasSubstr("[active current] Publish")));
    expectAgreement();
    // A tick is taken back as the model is told then, not as it may try.
    const char* wrong = R"({"label": "Draft", "status": "%1"}, {"label": "Publish"})";
    EXPECT_THAT(call(QByteArray(wrong).replace("%1", "pending")).toStdString(),
        testing::AllOf(HasSubstr("[done] Draft"), HasSubstr("as active")));
    EXPECT_THAT(call(QByteArray(wrong).replace("%1", "active")).toStdString(),
        HasSubstr("[active current] Draft"));
    call(R"({"label": "Draft", "status": "done"}, {"label": "Publish", "status": "active"})");
    // Two steps were left out: nothing of the plan goes, and the model is told so.
    EXPECT_THAT(call(R"({"label": "Draft", "status": "done"})").toStdString(),
        testing::AllOf(
            HasSubstr("[active current] Publish"), HasSubstr("left out are as they were")));
    const auto finish = [&](const QString& step) {
        return answerToolCall(LiveTool::UpdateChallengeProgress,
            {{"challengeID", "x"}, {"completedStepIDs", {toJson(step)}}}, stage->model(),
            stage->clock.now());
    };
    EXPECT_EQ(finish("made-up")["result"], "error") << "there is no challenge";
    openChallenge();
    EXPECT_EQ(finish("made-up")["result"], "error");
    const auto checkpoints = challenge().milestones[0].checkpoints;
    Json answer;
    for (const auto& step : checkpoints[0].steps) answer = finish(step.id);
    EXPECT_EQ(answer["result"], "ok");
    EXPECT_THAT(textOf(answer, "active_challenge").toStdString(),
        HasSubstr("[pending] id=" + checkpoints[1].steps[0].id.toStdString()));
}

TEST_F(OnePlanTest, AFinishedStepIsFiledInTheTalkThatIsAtWork)
{
    const auto old = add("Blog", "Draft Publish");
    const auto now = *stage->projects().createSession(old.projectID, {}, stage->clock.now());
    resume({old.projectID, now.id});
    stage->projects().selectProject(old.projectID, old.sessionID); // the user looks at it
    WorkFixture::show("Blog", "Draft* Publish");
    EXPECT_THAT(stage->projects().messagesForSession(now.id).back().text.toStdString(),
        HasSubstr("Checked off: Draft"));
}

}
