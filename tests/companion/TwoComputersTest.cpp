#include "StorageFixture.h"
#include "WorkFixture.h"
#include "projects/ProjectContext.h"

#include <gmock/gmock.h>

using Status = GeminiLiveSessionStatus;
using testing::HasSubstr;

namespace {

const QString launch = "vibe-code-launch-saas";

// One user at two computers, on which the program runs for days. `stage` is where they are.
class TwoComputersTest : public WorkFixture {
protected:
    TwoComputersTest()
        : m_other(std::make_unique<LiveCompanionStage>(
              gate.signIn("ada@example.org"), gate.address(), QString(), stage->clock.now()))
    {
        EXPECT_TRUE(waitUntilLoaded(*m_other));
    }

    void rest()
    {
        // Between two requests the worker may be reading a reply.
        ASSERT_TRUE(waitUntil([this, calmTurns = 0]() mutable {
            companion().storage().worker().runBlocking([] { });
            stage->run();
            calmTurns = stage->http.openRequests() ? 0 : calmTurns + 1;
            return calmTurns == 5;
        }));
    }
    // Though the reply that the talk waits for is held.
    void expectStartWithinASecond()
    {
        ASSERT_TRUE(waitUntil([this] { return gate.heldReplies == 1; }));
        stage->run(900ms);
        EXPECT_EQ(stage->status(), Status::Disconnected);
        stage->run(100ms);
        EXPECT_EQ(stage->status(), Status::Connected);
        gate.release();
        rest();
    }
    void goToOtherComputer()
    {
        rest();
        openOther();
        stage->run(std::chrono::milliseconds(stage->clock.now().msecsTo(m_other->clock.now()))
            + std::chrono::hours(8));
        gate.requests.clear();
    }
    // Without the time that has passed: a talk that was left open would end by itself.
    void openOther() { std::swap(stage, m_other); }
    void comeBack()
    {
        companion().storage().refresh();
        rest();
    }
    // The news come with what waits for the network, too.
    void renameWithoutNetwork(const char* title, const char* newTitle)
    {
        gate.network = ServiceGate::Network::Down;
        companion().projects().renameProject(idOf(title), newTitle);
        rest();
        gate.network = ServiceGate::Network::Up;
        companion().storage().retryNow();
        rest();
    }
    void tick(const char* title, const char* steps)
    {
        resume(*stage->projects().selectProject(idOf(title)));
        show(title, steps);
        companion().stopSession();
        stage->run(1s);
    }
    QUuid idOf(const QString& title)
    {
        const auto projects = stage->projects().activeProjects();
        return std::ranges::find(projects, title, &QuillfernProject::title)->id;
    }
    qint64 requests(const char* route)
    {
        return std::ranges::count(gate.requests, route, &ServiceGate::Request::route);
    }

private:
    std::unique_ptr<LiveCompanionStage> m_other;
};

}

TEST_F(TwoComputersTest, WhatWasDoneAtOneIsThereAtTheOtherAndStays)
{
    add("Blog", "Draft");
    add("Trip", "Book");
    add("Move", "List Pack");
    companion().guidedProjects().startChallengeFromURL(QUrl("quillfern://challenges/" + launch));
    ASSERT_TRUE(stage->runUntil([this] { return stage->status() == Status::Connected; }));
    companion().stopSession();

    goToOtherComputer();
    EXPECT_EQ(plansIn(stage->projects()), Plans());
    comeBack();
    tick("Move", "List* Pack Ask");
    companion().projects().renameProject(idOf("Blog"), "Diary");
    companion().projects().deleteProject(idOf("Trip"));
    companion().projects().instruct("The porter has the key");
    const auto part = companion().memory().challenges.record(launch)->milestones[0].checkpoints[0];
    companion().memory().challenges.updateProgressOf(
        launch, {.challengeID = launch, .completedCheckpointIDs = {part.id}});
    const Plans plans = plansIn(stage->projects());
    EXPECT_EQ(plans.at("Move"), "List* Pack Ask");
    const QUuid selected = *stage->projects().selectedProjectID();

    goToOtherComputer();
    const auto former = stage->projects().selectedProjectID();
    ASSERT_NE(former, selected);
    comeBack();
    EXPECT_EQ(plansIn(stage->projects()), plans);
    EXPECT_EQ(stage->projects().selectedProjectID(), former);
    EXPECT_EQ(requests("project-plan/update"), 0) << "nobody has changed a plan here";
    EXPECT_EQ(
        sessionInstructions(*stage->projects().project(selected)).text, "The porter has the key");
    tick("Move", "List* Pack* Ask");
    Plans next = plans;
    next["Move"] = "List* Pack* Ask";
    expectPlans(next);
}

TEST_F(TwoComputersTest, ATalkBeginsWithTheNewsAndKeepsThem)
{
    add("Move", "List Pack");
    goToOtherComputer();
    comeBack();
    const std::function<void()> starts[] = {[this] { companion().startLiveMode(); },
        [this] { companion().startQuickLiveMode(); },
        [this] {
            companion().guidedProjects().startChallengeFromURL(
                QUrl("quillfern://challenges/" + launch));
        }};
    QString steps = "List Pack";
    for (const auto& start : starts) {
        steps += " Ask" + QString::number(steps.size());
        tick("Move", steps.toUtf8());
        goToOtherComputer();
        EXPECT_NE(plansIn(stage->projects())["Move"], steps);
        start();
        start(); // a second click
        ASSERT_TRUE(stage->runUntil([this] { return stage->status() == Status::Connected; }));
        EXPECT_EQ(plansIn(stage->projects())["Move"], steps);
        EXPECT_EQ(requests("projects/list"), 1);
        rest();
        stage->run(10min);
        comeBack();
        EXPECT_EQ(requests("projects/list"), 1) << "in a talk";
        companion().stopSession();
    }
}

TEST_F(TwoComputersTest, ATalkThatWasLeftOpenGoesOnWithTheNewsWhenItsConnectionIsReplaced)
{
    const auto reconnect = [this] {
        stage->model().onError(QuillfernLiveClientError("Connection lost (code: 1006)"));
        stage->client = nullptr;
        stage->run(3s);
    };
    const auto told = [this] { // to the new connection
        return stage->client ? stage->client->setup.sessionContextText.toStdString() : "";
    };
    add("Move", "List Pack Ask");
    goToOtherComputer();
    comeBack();
    resume(*stage->projects().selectProject(idOf("Move")));
    show("Move", "List* Pack Ask");
    rest();
    openOther();
    stage->run(8h);
    comeBack();
    tick("Move", "List* Pack* Ask Call");
    rest();
    openOther();
    stage->run(6min);
    // The connections that were kept are lost, too.
    gate.addRule({.path = "challenge/list", .times = 6, .cutAfterBytes = 0});
    reconnect();
    rest();
    EXPECT_EQ(shownSteps(), "List* Pack* Ask Call");
    EXPECT_THAT(told(), HasSubstr("Call"));
    show("Move", "List* Pack Ask*");
    companion().stopSession();

    // Who looked a moment ago doesn't ask again, and nobody waits for a slow server.
    resume(*stage->projects().selectProject(idOf("Move")));
    rest();
    gate.requests.clear();
    reconnect();
    EXPECT_THAT(told(), HasSubstr("Move"));
    EXPECT_EQ(requests("projects/list"), 0);
    stage->run(6min);
    gate.heldRoute = "projects/list";
    reconnect();
    ASSERT_TRUE(waitUntil([this] { return gate.heldReplies == 1; }));
    EXPECT_EQ(told(), "");
    stage->run(1s);
    EXPECT_THAT(told(), HasSubstr("Move"));
    gate.release();
    companion().stopSession();
    expectPlans({{"Move", "List* Pack* Ask* Call"}});
}

TEST_F(TwoComputersTest, ATalkKeepsTheProjectThatWasDeletedElsewhere)
{
    add("Blog");
    for (const bool hadOutage : {false, true}) {
        SCOPED_TRACE(hadOutage);
        add("Move", "List Pack");
        goToOtherComputer();
        comeBack();
        resume(*stage->projects().selectProject(idOf("Move")));
        rest();
        openOther();
        stage->run(8h);
        comeBack();
        companion().projects().deleteProject(idOf("Move"));
        rest();
        openOther();
        stage->run(6min);
        if (hadOutage) {
            gate.network = ServiceGate::Network::Down;
            show("Move", "List* Pack");
            renameWithoutNetwork("Blog", "Diary");
        } else {
            stage->model().onError(QuillfernLiveClientError("Connection lost (code: 1006)"));
            stage->run(3s);
            rest();
        }
        talk("I have packed");
        show("Move", "List* Pack*");
        companion().stopSession();
        rest();
        expectPlans({{hadOutage ? "Diary" : "Blog", ""}, {"Move", "List* Pack*"}});
        EXPECT_EQ(whereIs("I have packed"), QStringList("Move"));
        EXPECT_EQ(std::ranges::count_if(stage->projects().messages(),
                      [](const auto& each) { return each.text.startsWith("Checked off: List\n"); }),
            hadOutage);
        companion().projects().deleteProject(idOf("Move"));
    }
}

TEST_F(TwoComputersTest, ATalkWaitsForASlowServerForOneSecond)
{
    add("Move", "List Pack");
    goToOtherComputer();
    comeBack();
    tick("Move", "List* Pack");
    goToOtherComputer();
    gate.heldRoute = "projects/list";
    companion().startLiveMode();
    expectStartWithinASecond();
    EXPECT_EQ(plansIn(stage->projects()), (Plans{{"Move", "List Pack"}})) << "in a talk";
    companion().stopSession();
    comeBack();
    EXPECT_EQ(plansIn(stage->projects()), (Plans{{"Move", "List* Pack"}}));
}

TEST_F(TwoComputersTest, ATalkThatGoesOnWaitsForItsWordsForOneSecond)
{
    companion().guidedProjects().startChallengeFromURL(QUrl("quillfern://challenges/" + launch));
    ASSERT_TRUE(stage->runUntil([this] { return stage->status() == Status::Connected; }));
    talk("The door is blue");
    companion().stopSession();
    add("Blog", "Draft");
    goToOtherComputer();
    comeBack();
    gate.heldRoute = "project-messages/list";
    companion().guidedProjects().startChallengeFromURL(QUrl("quillfern://challenges/" + launch));
    stage->run();
    expectStartWithinASecond();
    EXPECT_EQ(whereIs("The door is blue").size(), 1) << "it comes later";
}

TEST_F(TwoComputersTest, ContinuingAProjectTakesUpItsChallengeBehindTheNews)
{
    const auto challenges = [this]() -> ChallengeMilestoneManager& {
        return companion().memory().challenges;
    };
    companion().guidedProjects().startChallengeFromURL(QUrl("quillfern://challenges/" + launch));
    ASSERT_TRUE(stage->runUntil([this] { return stage->status() == Status::Connected; }));
    companion().stopSession();
    challenges().pause(launch);
    goToOtherComputer();
    comeBack();
    const auto part = challenges().record(launch)->milestones[0].checkpoints[0];
    const auto tickAndPause = [&](const QString& step) {
        challenges().resume(launch);
        challenges().updateProgressOf(launch, {.challengeID = launch, .completedStepIDs = {step}});
        challenges().pause(launch);
    };
    const QString first = part.steps[0].id;
    tickAndPause(first);
    goToOtherComputer();
    ASSERT_FALSE(challenges().record(launch)->completedStepIDs.contains(first));

    gate.heldRoute = "projects/list";
    companion().continueProject();
    expectStartWithinASecond();
    EXPECT_FALSE(challenges().isCurrentChallenge(launch)) << "it would undo the tick";
    companion().stopSession();
    comeBack();
    companion().continueProject();
    ASSERT_TRUE(stage->runUntil([this] { return stage->status() == Status::Connected; }));
    EXPECT_TRUE(challenges().isCurrentChallenge(launch));
    EXPECT_TRUE(challenges().record(launch)->completedStepIDs.contains(first));
    EXPECT_TRUE(companion().memory().atWork.plan());
    companion().stopSession();
}

// The server has the challenge's project as it was when somebody last worked there.
TEST_F(TwoComputersTest, AChallengeStaysInItsWeek)
{
    add("Blog", "Draft");
    companion().guidedProjects().startChallengeFromURL(QUrl("quillfern://challenges/" + launch));
    ASSERT_TRUE(stage->runUntil([this] { return stage->status() == Status::Connected; }));
    companion().stopSession();
    goToOtherComputer();
    comeBack();
    const Plans firstWeek = plansIn(stage->projects());
    stage->run(std::chrono::days(7));
    const Plans plans = plansIn(stage->projects());
    EXPECT_NE(plans, firstWeek);

    goToOtherComputer();
    comeBack();
    EXPECT_EQ(plansIn(stage->projects()), plans);
    add("News");
    goToOtherComputer();
    comeBack();
    Plans next = plans;
    next["News"] = "";
    EXPECT_EQ(plansIn(stage->projects()), next);

    add("More");
    const auto part = companion().memory().challenges.record(launch)->milestones[1].checkpoints[0];
    companion().memory().challenges.updateProgressOf(
        launch, {.challengeID = launch, .completedCheckpointIDs = {part.id}});
    next = plansIn(stage->projects());
    goToOtherComputer();
    renameWithoutNetwork("News", "Old");
    next.erase("News");
    next["Old"] = "";
    EXPECT_EQ(plansIn(stage->projects()), next);
}

TEST_F(TwoComputersTest, AChallengeStaysAtHandWhenAnotherIsBegunElsewhere)
{
    companion().guidedProjects().startChallengeFromURL(QUrl("quillfern://challenges/" + launch));
    ASSERT_TRUE(stage->runUntil([this] { return stage->status() == Status::Connected; }));
    companion().stopSession();
    goToOtherComputer();
    comeBack();
    companion().memory().challenges.startChallenge(ChallengeRecord::starting("guitar", "Guitar", 30,
        {{.milestoneNumber = 1, .title = "Tune it", .dayStart = 1, .dayEnd = 30}},
        stage->clock.now()));
    goToOtherComputer();
    const QString steps = shownSteps();
    EXPECT_NE(steps, "");
    comeBack();
    EXPECT_TRUE(companion().memory().challenges.record("guitar"));
    EXPECT_EQ(shownSteps(), steps);
}

TEST_F(TwoComputersTest, OfTwoChallengesThatWereBegunElsewhereTheLatestIsAtHand)
{
    for (const char* id : {"piano", "guitar", "dance"}) {
        companion().memory().challenges.startChallenge(ChallengeRecord::starting(id, id, 30,
            {{.milestoneNumber = 1, .title = "Begin", .dayStart = 1, .dayEnd = 30}},
            stage->clock.now()));
        stage->run(1min);
    }
    companion().memory().challenges.archive("dance");
    goToOtherComputer();
    comeBack();
    EXPECT_TRUE(companion().memory().challenges.isCurrentChallenge("guitar"));
}

TEST_F(TwoComputersTest, AnAnswerWaitsForTheNews)
{
    add("Move", "List Pack");
    goToOtherComputer();
    comeBack();
    tick("Move", "List Pack Ask");
    goToOtherComputer();
    gate.heldRoute = "projects/list";
    companion().storage().refresh();
    ASSERT_TRUE(waitUntil([this] { return gate.heldReplies == 1; }));
    auto patch = newPlan("Move", "List* Pack");
    patch.action = QuillfernWorkingPlanPatchAction::Update;
    std::swap(patch.steps, patch.updatedSteps);
    gate.answeredRoutes["quillfern-api/context-turn"] = jsonText(toJson(GeminiContextTurnResult{
        .screenAnalysisResult = {.answerText = "Well done."}, .planPatch = patch}));
    companion().askScreenQuestion("Done");
    ASSERT_TRUE(waitUntil([this] { return requests("quillfern-api/context-turn") == 1; }));
    for (int turn = 0; turn < 20; ++turn) stage->run();
    gate.release();
    rest();
    expectPlans({{"Move", "List* Pack Ask"}});
}

// While the list is on its way, and without a connection.
TEST_F(TwoComputersTest, WhatIsNotYetSentStays)
{
    for (const char* title : {"Blog", "Move", "Song", "Trip"}) add(title, "One Two");
    goToOtherComputer();
    comeBack();
    tick("Blog", "One* Two");
    goToOtherComputer();
    gate.heldRoute = "projects/list";
    companion().storage().refresh();
    ASSERT_TRUE(waitUntil([this] { return gate.heldReplies == 1; }));
    companion().projects().deleteProject(idOf("Trip"));
    companion().projects().renameProject(idOf("Move"), "House");
    gate.release();
    rest();
    EXPECT_EQ(plansIn(stage->projects()),
        (Plans{{"Blog", "One* Two"}, {"House", "One Two"}, {"Song", "One Two"}}));

    goToOtherComputer();
    comeBack();
    tick("Blog", "One* Two*");
    goToOtherComputer();
    gate.network = ServiceGate::Network::Down;
    companion().projects().deleteProject(idOf("Song"));
    add("New", "Step");
    comeBack();
    EXPECT_EQ(plansIn(stage->projects()),
        (Plans{{"Blog", "One* Two"}, {"House", "One Two"}, {"New", "Step"}}));
    gate.network = ServiceGate::Network::Up;
    stage->run(5s);
    comeBack();
    expectPlans({{"Blog", "One* Two*"}, {"House", "One Two"}, {"New", "Step"}});
}

TEST_F(TwoComputersTest, WhatWaitsForTheNetworkHoldsUpNoNews)
{
    add("Blog");
    add("Move", "List Pack");
    goToOtherComputer();
    comeBack();
    gate.network = ServiceGate::Network::Down;
    companion().projects().renameProject(idOf("Blog"), "Diary");
    rest();
    gate.network = ServiceGate::Network::Up;
    goToOtherComputer();
    tick("Move", "List Pack Ask");
    rest();
    gate.network = ServiceGate::Network::Down;
    goToOtherComputer();
    rest();
    gate.network = ServiceGate::Network::Up;
    gate.heldRoute = "projects/update";
    companion().startLiveMode();
    ASSERT_TRUE(waitUntil([this] { return gate.heldReplies == 1; }));
    for (int turn = 0; turn < 20; ++turn) stage->run();
    gate.release();
    ASSERT_TRUE(stage->runUntil([this] { return stage->status() == Status::Connected; }));
    rest();
    show("Move", "List* Pack");
    companion().stopSession();
    expectPlans({{"Diary", ""}, {"Move", "List* Pack Ask"}});
}

// Also where the server is in trouble, and with a clock that was put back.
TEST_F(TwoComputersTest, WhoHasOneComputerNoticesNothing)
{
    add("Blog", "Draft");
    add("Move", "List Pack");
    companion().guidedProjects().startChallengeFromURL(QUrl("quillfern://challenges/" + launch));
    ASSERT_TRUE(stage->runUntil([this] { return stage->status() == Status::Connected; }));
    talk("Hello");
    companion().stopSession();
    tick("Blog", "Draft*");
    auto& memory = companion().memory();
    memory.projects.selectProject(idOf("Move"));
    int changes = 0;
    const auto count = [&changes](const auto&) { ++changes; };
    const Observation observations[] = {memory.projects.projects.observeChanges(count),
        memory.projects.messages.observeChanges(count), memory.atWork.plan.observeChanges(count),
        memory.challenges.activeChallenge.observeChanges(count)};

    const std::map<QString, int> troubles[] = {{}, {{"projects/list", 500}},
        {{"projects/list", 404}}, {{"projects/list", 403}}, {{"challenge/list", 500}}};
    for (const auto& trouble : troubles)
        for (const auto pause : {std::chrono::hours(8), std::chrono::hours(-3)}) {
            stage->run(pause);
            rest();
            const Shown shown = shownBy(memory, {});
            changes = 0;
            gate.requests.clear();
            gate.refusedRoutes = trouble;
            comeBack();
            EXPECT_EQ(gate.requests.size(), trouble.contains("challenge/list") ? 1 : 2);
            EXPECT_EQ(difference(shown, shownBy(memory, {})), "");
            EXPECT_EQ(changes, 0);
            gate.refusedRoutes.clear();
        }
}
