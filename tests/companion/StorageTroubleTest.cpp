#include "ServiceGate.h"
#include "bar/control/AdaptiveBarAnswers.h"
#include "support/LiveCompanionStage.h"

#include <gmock/gmock.h>

using namespace std::chrono_literals;
using Network = ServiceGate::Network;
using Status = GeminiLiveSessionStatus;

namespace {

using Program = std::unique_ptr<LiveCompanionStage>;
using Plans = std::map<std::string, std::string>; // each project's steps, as in "Draft* Publish"

Plans plansOf(const Program& program)
{
    Plans plans;
    for (const auto& project : program->projects().activeProjects()) {
        QStringList steps;
        for (const auto& item : program->projects().planItemsForProject(project.id))
            steps += item.title + (isComplete(item.status) ? "*" : "");
        plans[project.title.toStdString()] = steps.join(' ').toStdString();
    }
    return plans;
}

// What the user has said in each, the latest talk first.
std::vector<std::string> talksOf(const Program& program)
{
    std::vector<std::string> talks;
    for (const auto& entry : program->companion->memory().sessionHistory.entries())
        talks.push_back(entry->transcriptEntries.at(0).text.toStdString());
    return talks;
}

// Since the start of this process
qint64 writtenBytes()
{
    QFile file("/proc/self/io");
    EXPECT_TRUE(file.open(QIODevice::ReadOnly));
    return file.readAll().split('\n').value(1).split(' ').value(1).toLongLong();
}

// Whole programs of one user: a laptop behind the gate, and desktops that reach the service itself.
class StorageTroubleTest : public testing::Test {
protected:
    void startLaptop()
    {
        const QDateTime end = laptop ? laptop->clock.now() : QDateTime();
        laptop = nullptr; // without a chance to do anything
        laptop = std::make_unique<LiveCompanionStage>(gate.signIn(email), gate.address(), path);
        if (end.isValid()) passTo(laptop, end);
    }
    void startLoadedLaptop()
    {
        startLaptop();
        ASSERT_TRUE(laptop->runUntil([this] { return isLoaded(laptop); }));
    }
    // A minute after what was done at the laptop
    Program desktop()
    {
        auto stage =
            std::make_unique<LiveCompanionStage>(gate.signIn(email), gate.serviceAddress());
        EXPECT_TRUE(stage->runUntil([&] { return isLoaded(stage); }));
        passTo(stage, laptop->clock.now());
        stage->run(60s);
        return stage;
    }
    void leave(Program desktop)
    {
        runTask([&](std::stop_token stop) { return desktop->companion->finish(stop); });
        passTo(laptop, desktop->clock.now().addSecs(60));
    }
    static void passTo(const Program& program, const QDateTime& time)
    {
        program->run(std::chrono::milliseconds(std::max(0LL, program->clock.now().msecsTo(time))));
    }
    static bool isLoaded(const Program& program)
    {
        return !program->companion->storage().bootstrap().isLoading();
    }
    // Until the laptop has had its answers, and its disk has done all.
    void rest()
    {
        const auto isAtRest = [this] {
            laptop->run();
            return laptop->http.openRequests() == 0
                && !laptop->companion->storage().disk().isBusy();
        };
        // Between two requests the worker may be reading a reply, and the next one is asked for in
        // a later turn.
        ASSERT_TRUE(waitUntil([&, calmTurns = 0]() mutable {
            laptop->companion->storage().worker().runBlocking([] { });
            calmTurns = isAtRest() ? calmTurns + 1 : 0;
            return calmTurns == 5;
        }));
    }
    void recover()
    {
        rest();
        gate.network = Network::Up;
        gate.gatewayReply = std::nullopt;
        gate.refusedRoutes.clear();
        laptop->run(60s);
    }
    void beginChallenge()
    {
        laptop->companion->guidedProjects().startChallengeFromURL(
            QUrl("quillfern://challenges/" + launch));
        ASSERT_TRUE(laptop->runUntil([&] { return laptop->status() == Status::Connected; }));
        laptop->companion->stopSession();
        rest();
    }
    void finishLaptop()
    {
        runTask([this](std::stop_token stop) { return laptop->companion->storage().finish(stop); });
    }

    // Makes the project, or gives it another plan.
    static void plan(const Program& program, const QString& title, const QString& steps)
    {
        program->run(1s);
        PlanItems items;
        for (const QString& step : steps.split(' '))
            items.push_back({.id = QUuid::createUuid(),
                .title = QString(step).remove('*'),
                .status = step.endsWith('*') ? QuillfernProjectPlanItemStatus::Done
                                             : QuillfernProjectPlanItemStatus::Pending,
                .sortOrder = qint64(items.size()),
                .createdAt = program->clock.now(),
                .updatedAt = program->clock.now()});
        program->companion->projects().addOrUpdateProject(
            {.title = title,
                .sourceType = QuillfernProjectSourceType::Generated,
                .sourceSlug = title},
            items);
    }
    static QUuid idOf(const Program& program, const QString& title)
    {
        return program->projects()
            .activeProjectFrom(QuillfernProjectSourceType::Generated, title)
            .value()
            .id;
    }
    static void startTalk(const Program& program, const QString& text)
    {
        program->companion->startLiveMode();
        ASSERT_TRUE(program->runUntil([&] { return program->status() == Status::Connected; }));
        say(program, text);
    }
    static void say(const Program& program, const QString& text)
    {
        program->model().onInterrupted(); // the last answer
        program->model().onInputTranscript(text);
        program->model().onOutputTranscript("Very well, let us look at that together.");
        program->model().onModelTurnComplete();
    }
    static void talk(const Program& program, const QString& text)
    {
        startTalk(program, text);
        program->run(1s);
        program->companion->stopSession();
        program->run(1s);
    }

    const QString launch = "vibe-code-launch-saas"; // a challenge
    ServiceGate gate;
    QString email = "ada@example.org";
    const QTemporaryDir folder;
    QString path = folder.filePath("unsent.sqlite");
    Program laptop;
};

const ServiceReply gatewayReplies[] = {ServiceReply::html("<h1>Welcome to the hotel</h1>"),
    ServiceReply::html("<h1>Blocked</h1>", 403), ServiceReply::html("<h1>Bad</h1>", 400),
    ServiceReply::redirect(QUrl("http://portal.example/")), ServiceReply{.status = 204},
    ServiceReply::json({{"message", "Forbidden"}}, 403), ServiceReply::json({{"status", "ok"}})};

TEST_F(StorageTroubleTest, WhatWaitedBehindAnOutageOverwritesNoNewerWork)
{
    startLoadedLaptop();
    for (const char* title : {"Blog", "Garden", "Song", "Trip"}) plan(laptop, title, "Old");
    talk(laptop, "Before");
    rest();
    gate.network = Network::Down;
    plan(laptop, "Song", "Laptop"); // the one that is tried
    plan(laptop, "Blog", "Laptop");
    plan(laptop, "Garden", "Laptop");
    laptop->companion->projects().deleteProject(idOf(laptop, "Trip"));
    laptop->companion->recorder().clearSessionHistory();
    rest();

    auto other = desktop();
    plan(other, "Blog", "Desktop");
    plan(other, "Trip", "Desktop");
    other->companion->projects().deleteProject(idOf(other, "Garden"));
    talk(other, "Newer");
    leave(std::move(other));
    recover();
    finishLaptop();

    const Plans plans{{"Blog", "Desktop"}, {"Song", "Laptop"}, {"Trip", "Desktop"}};
    EXPECT_EQ(plansOf(laptop), plans);
    other = desktop();
    EXPECT_EQ(plansOf(other), plans);
    EXPECT_THAT(talksOf(other), testing::ElementsAre("Newer"));
}

TEST_F(StorageTroubleTest, AClockThatIsAheadElsewhereUndoesNoLaterWork)
{
    startLoadedLaptop();
    const auto other = desktop();
    other->run(10min);
    for (const char* title : {"Blog", "Garden"}) plan(other, title, "Desktop");
    runTask([&](std::stop_token stop) { return other->companion->finish(stop); });
    startLoadedLaptop();
    gate.network = Network::Down;
    plan(laptop, "Blog", "Laptop");
    laptop->companion->projects().deleteProject(idOf(laptop, "Garden"));
    recover();
    finishLaptop();
    EXPECT_EQ(plansOf(desktop()), (Plans{{"Blog", "Laptop"}}));
}

// The laptop is online all the time, and knows the old plan only.
TEST_F(StorageTroubleTest, ATalkBringsNoOldStepsBack)
{
    startLoadedLaptop();
    plan(laptop, "Blog", "Old");
    rest();
    auto other = desktop();
    plan(other, "Blog", "New");
    leave(std::move(other));
    rest();
    talk(laptop, "Hello");
    finishLaptop();
    EXPECT_EQ(plansOf(desktop()), (Plans{{"Blog", "New"}}));
}

TEST_F(StorageTroubleTest, ARefusedPlanIsShownAfterANewStart)
{
    startLoadedLaptop();
    plan(laptop, "Blog", "Draft Publish");
    rest();
    gate.refusedRoutes["project-plan/update"] = 500;
    plan(laptop, "Blog", "Draft* Publish");
    rest();
    startLoadedLaptop();
    EXPECT_EQ(plansOf(laptop), (Plans{{"Blog", "Draft* Publish"}}));
    recover();
    finishLaptop();
    EXPECT_EQ(plansOf(desktop()), (Plans{{"Blog", "Draft* Publish"}}));
}

TEST_F(StorageTroubleTest, AKillDuringTheSummaryOfALostConnectionLosesNoTalk)
{
    startLoadedLaptop();
    startTalk(laptop, "Remember the milk");
    gate.heldRoute = "quillfern-api/working-session-summary";
    for (int loss = 0; loss < 10 && laptop->status() != Status::Stopping; ++loss) {
        laptop->run(3s);
        laptop->model().onError(QuillfernLiveClientError("lost"));
        laptop->run();
    }
    ASSERT_EQ(laptop->status(), Status::Stopping);
    startLoadedLaptop();
    EXPECT_THAT(talksOf(laptop), testing::ElementsAre("Remember the milk"));
    EXPECT_THAT(laptop->projects().messages(),
        testing::Contains(testing::Field(&QuillfernProjectMessage::text, "Remember the milk")));
}

TEST_F(StorageTroubleTest, AChallengeThatWaitsIsShownAfterANewSignIn)
{
    startLoadedLaptop();
    beginChallenge();
    gate.gatewayReply = ServiceReply{.status = 500};
    auto& challenges = laptop->companion->memory().challenges;
    const auto part = challenges.record(launch)->milestones[0].checkpoints[0];
    challenges.updateProgressOf(
        launch, {.challengeID = launch, .completedCheckpointIDs = {part.id}});
    laptop->companion->memory().userProfile.mergeFacts(
        {{.id = "a", .key = "Name", .value = "Ada"}});
    rest();

    laptop->companion->signOut();
    rest();
    laptop->signIn(gate.signIn(email));
    rest();
    ASSERT_TRUE(challenges.record(launch));
    EXPECT_TRUE(challenges.record(launch)->completedCheckpointIDs.contains(part.id));
}

TEST_F(StorageTroubleTest, AChallengeThatWasArchivedInAnOutageKeepsItsTicks)
{
    startLoadedLaptop();
    gate.network = Network::Down;
    beginChallenge();
    auto& challenges = laptop->companion->memory().challenges;
    const auto part = challenges.record(launch)->milestones[0].checkpoints[0];
    for (const auto& step : part.steps) {
        laptop->run(1s);
        challenges.updateProgressOf(launch, {.challengeID = launch, .completedStepIDs = {step.id}});
    }
    laptop->run(1s);
    challenges.archive(launch);
    rest();
    const Plans plans = plansOf(laptop);
    startLaptop();
    rest();
    EXPECT_EQ(plansOf(laptop), plans);
}

TEST_F(StorageTroubleTest, AChallengeThatWentOnElsewhereKeepsItsNewerTicks)
{
    startLoadedLaptop();
    beginChallenge();
    const auto part =
        laptop->companion->memory().challenges.record(launch)->milestones[0].checkpoints[0];
    const auto tick = [&](const Program& program, const QString& step) {
        program->run(1s);
        program->companion->memory().challenges.updateProgressOf(
            launch, {.challengeID = launch, .completedStepIDs = {step}});
    };
    gate.network = Network::Down;
    laptop->companion->memory().challenges.startChallenge(ChallengeRecord::starting("guitar",
        "Guitar", 30, {{.milestoneNumber = 1, .title = "Tune it", .dayStart = 1, .dayEnd = 30}},
        laptop->clock.now())); // the one that is tried
    tick(laptop, part.steps[0].id);
    rest();
    auto other = desktop();
    tick(other, part.steps[1].id);
    leave(std::move(other));
    recover();
    finishLaptop();
    const auto stored = desktop()->companion->memory().challenges.record(launch);
    EXPECT_TRUE(stored->completedStepIDs.contains(part.steps[1].id));
}

TEST_F(StorageTroubleTest, ASessionThatWasBegunInAnOutageTakesNoNameBack)
{
    startLoadedLaptop();
    plan(laptop, "Blog", "Draft");
    rest();
    gate.network = Network::Down;
    laptop->companion->screenQuestions().startScreenQuestionThread();
    rest();
    auto other = desktop();
    other->companion->projects().renameProject(idOf(other, "Blog"), "Diary");
    leave(std::move(other));
    recover();
    finishLaptop();
    EXPECT_EQ(plansOf(desktop()), (Plans{{"Diary", "Draft"}}));
}

TEST_F(StorageTroubleTest, WhatAGatewayAnswersIsNotStored)
{
    for (const ServiceReply& reply : gatewayReplies) {
        SCOPED_TRACE(std::to_string(reply.status) + reply.body.toStdString());
        email.prepend("a");
        startLoadedLaptop();
        gate.gatewayReply = reply;
        plan(laptop, "Blog", "Draft");
        talk(laptop, "Hello");
        rest();
        startLaptop();
        recover();
        finishLaptop();
        const auto other = desktop();
        EXPECT_EQ(plansOf(other), (Plans{{"Blog", "Draft"}}));
        EXPECT_THAT(talksOf(other), testing::ElementsAre("Hello"));
    }
}

TEST_F(StorageTroubleTest, WhatCouldNotBeLoadedIsAskedForAgain)
{
    startLoadedLaptop();
    plan(laptop, "Blog", "Draft");
    finishLaptop();
    std::vector replies(std::begin(gatewayReplies), std::end(gatewayReplies));
    replies.push_back(ServiceReply::refusal("No", "invalid_request"));
    for (const ServiceReply& reply : replies) {
        SCOPED_TRACE(std::to_string(reply.status) + reply.body.toStdString());
        gate.gatewayReply = reply;
        startLaptop();
        rest();
        EXPECT_TRUE(laptop->companion->storage().bootstrap().isMissing(StorageKind::Projects));
        recover();
        ASSERT_TRUE(laptop->runUntil([this] { return isLoaded(laptop); }));
        EXPECT_EQ(plansOf(laptop), (Plans{{"Blog", "Draft"}}));
    }
    gate.gatewayReply = ServiceReply{.status = 404};
    startLoadedLaptop();
    EXPECT_EQ(plansOf(laptop), Plans());
}

// The longer it lasts, the longer are the pauses between two attempts.
TEST_F(StorageTroubleTest, ATalkAfterAnOutageKnowsTheProjects)
{
    startLoadedLaptop();
    plan(laptop, "Blog", "Draft");
    finishLaptop();
    const std::function<void()> starts[] = {[this] { laptop->companion->startQuickLiveMode(); },
        [this] {
            laptop->companion->guidedProjects().startChallengeFromURL(
                QUrl("quillfern://challenges/vibe-code-launch-saas"));
        }};
    for (const auto& start : starts) {
        for (const bool doesWorkWait : {false, true}) {
            SCOPED_TRACE(doesWorkWait);
            gate.network = Network::Down;
            startLaptop();
            if (doesWorkWait) plan(laptop, "Garden", "Dig");
            for (int minute = 0; minute < 2; ++minute) {
                rest();
                laptop->run(60s);
            }
            rest();
            gate.network = Network::Up;
            start();
            ASSERT_TRUE(waitUntil([this] {
                laptop->run(); // while time stands still
                return laptop->status() == Status::Connected;
            }));
            EXPECT_TRUE(plansOf(laptop).contains("Blog"));
            laptop->companion->stopSession();
        }
    }
}

TEST_F(StorageTroubleTest, ANewSignInLoadsAtOnceWhatTheLostOneCouldNot)
{
    startLoadedLaptop();
    plan(laptop, "Blog", "Draft");
    finishLaptop();
    gate.network = Network::Down;
    startLaptop();
    rest();
    laptop->account->signOut("It has ended.", BetaAccessManager::Email::Keep);
    gate.network = Network::Up;
    laptop->signIn(gate.signIn(email));
    rest(); // while time stands still
    EXPECT_EQ(plansOf(laptop), (Plans{{"Blog", "Draft"}}));
}

TEST_F(StorageTroubleTest, AGatewaysPageSignsNobodyOut)
{
    startLoadedLaptop();
    gate.gatewayReply = ServiceReply::html("<h1>Blocked</h1>", 403);
    laptop->settings.set("supabaseAccessTokenExpiresAt", 1.0);
    plan(laptop, "Blog", "Draft");
    rest();
    EXPECT_EQ(gate.requests.back().route, "v1/token");
    EXPECT_TRUE(laptop->account->isGoogleSignedIn());
    recover();
    finishLaptop();
    EXPECT_EQ(plansOf(desktop()), (Plans{{"Blog", "Draft"}}));
}

TEST_F(StorageTroubleTest, AStartOutlastsOneLostConnectionAndTellsOfTwo)
{
    startLoadedLaptop();
    QProcessEnvironment environment;
    environment.insert("QUILLFERN_GEMINI_URL", gate.serviceAddress().toString());
    laptop->providers = std::make_unique<LiveProviders>(
        LiveService{laptop->backend,
            [this](std::stop_token stop) { return laptop->account->validAccessToken(stop); }},
        laptop->settings, laptop->clock, environment);
    const auto start = [this] {
        laptop->companion->startLiveMode();
        laptop->run();
        EXPECT_TRUE(waitUntil([this] { return laptop->status() != Status::Connecting; }));
        return laptop->status();
    };
    const Status lost = Status::failed("The connection was lost.");
    gate.addRule({.path = "gemini-live-token", .times = 2, .cutAfterBytes = 0});
    EXPECT_EQ(start(), lost);
    gate.gatewayReply = ServiceReply::html("<h1>Blocked</h1>", 403);
    EXPECT_EQ(start(), lost);
    gate.gatewayReply = std::nullopt;
    gate.addRule({.path = "gemini-live-token", .cutAfterBytes = 0});
    EXPECT_EQ(start(), Status::Connected);
}

TEST_F(StorageTroubleTest, AFullDiskIsToldAfterEachSessionUntilThereIsRoom)
{
    QFile obstacle(folder.filePath("data"));
    ASSERT_TRUE(obstacle.open(QIODevice::WriteOnly));
    path = folder.filePath("data/unsent.sqlite");
    const auto isTold = [this] {
        return noticeText(laptop->shown()).value_or("").contains("disk is full");
    };
    startLoadedLaptop();
    for (const bool isFull : {true, true, false}) {
        if (!isFull) {
            obstacle.remove();
            laptop->run(10s);
            rest();
            EXPECT_FALSE(isTold()) << "all is stored already";
        }
        startTalk(laptop, "Hello");
        rest();
        say(laptop, "And then");
        laptop->companion->stopSession();
        rest();
        EXPECT_EQ(isTold(), isFull);
    }
}

TEST_F(StorageTroubleTest, OfALongTalkOnlyWhatIsNewIsWritten)
{
    const auto line = [](int number) {
        return QString("This is thought %1 of a long day, and it takes a while to say").arg(number);
    };
    startLoadedLaptop();
    startTalk(laptop, line(0));
    int count = 1;
    while (count < 600) say(laptop, line(count++));
    laptop->run(3s);
    rest();

    const auto bytesOf = [this](const auto& deed) {
        const qint64 before = writtenBytes();
        deed();
        laptop->run(3s);
        rest();
        return writtenBytes() - before;
    };
    qint64 minute = 0;
    for (int time = 0; time < 20; ++time) minute += bytesOf([&] { say(laptop, line(count++)); });
    RecordProperty("bytesInAMinute", int(minute));
    EXPECT_LT(minute, 1'000'000);
    // Threads wake each other with a few bytes.
    EXPECT_LT(bytesOf([this] { laptop->model().onModelTurnComplete(); }), 4000);

    const auto said = laptop->companion->session().state().fullSessionTranscript().entries();
    startLoadedLaptop();
    const auto& entries = laptop->companion->memory().sessionHistory.entries();
    ASSERT_EQ(entries.size(), 1);
    EXPECT_EQ(transcriptText(entries[0]->transcriptEntries), transcriptText(said));
    const auto messages =
        laptop->projects().messagesForSession(*laptop->projects().selectedSessionID());
    ASSERT_EQ(messages.size(), said.size());
    for (std::size_t at = 0; at < said.size(); ++at) ASSERT_EQ(messages[at].text, said[at].text);
}

}
