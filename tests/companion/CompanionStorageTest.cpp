#include "StorageFixture.h"

#include <gmock/gmock.h>

using namespace std::chrono_literals;

using CompanionStorageTest = StorageTest;

TEST_F(CompanionStorageTest, AnotherProgramShowsTheSame)
{
    auto first = loadedProgram();
    work(*first, "Ada");
    work(*first, "Book");
    first->finish();
    EXPECT_EQ(difference(stored(), shownBy(*first)), "");

    first = loadedProgram();
    auto& memory = first->memory;
    const QUuid project = memory.projects.projects().front().id;
    memory.projects.removeProject(project);
    first->storage.syncProjectDeletion(project);
    const QUuid conversation = memory.sessionHistory.entries().front()->id;
    memory.sessionHistory.remove(conversation);
    first->storage.syncSessionHistoryDeletion(conversation);
    const QUuid question = memory.screenQuestions.entries().front().id;
    memory.screenQuestions.remove(question);
    first->storage.syncScreenQuestionDeletions({question});
    first->finish();
    Shown left = stored();
    EXPECT_EQ(left["projects"].size(), 1);
    EXPECT_EQ(left["session history"].size(), 1);
    EXPECT_EQ(left["questions"].size(), 1);

    first = loadedProgram();
    first->storage.syncAllProjectsDeletion(first->memory.projects.clearAllProjects());
    first->memory.sessionHistory.clear();
    first->storage.syncSessionHistoryClearing();
    first->memory.screenQuestions.clear();
    first->storage.syncScreenQuestionHistoryClearing();
    first->workflowMemory.clear();
    first->storage.syncWorkflowMemory({});
    first->finish();
    left = stored();
    for (const char* kind : {"projects", "messages", "session history", "questions", "workflows"})
        EXPECT_FALSE(left.contains(kind)) << kind;
}

// Whichever reply is late: the next user neither sees nor sends anything of the former one.
TEST_F(CompanionStorageTest, ALateReplyReachesNobodyElse)
{
    {
        const auto first = loadedProgram();
        work(*first, "Ada");
        first->finish();
    }
    std::set<QString> routes;
    for (const auto& request : gate.requests) routes.insert(request.route);
    ASSERT_GT(routes.size(), 15);

    for (const bool isSignOutNoticed : {true, false}) {
        for (const QString& route : routes) {
            SCOPED_TRACE(route.toStdString());
            gate.requests.clear();
            gate.heldRoute = route;
            const auto computer = program();
            work(*computer, "Ada's next");
            ASSERT_TRUE(waitUntil([&] { return gate.heldReplies > 0; }));
            if (isSignOutNoticed) computer->signOut();
            const Json bob = gate.signIn("bob@example.org");
            computer->signIn(bob);
            gate.release();
            ASSERT_TRUE(computer->waitUntilLoaded());
            EXPECT_EQ(difference({}, shownBy(*computer)), "");
            computer->finish();
            for (const auto& request : gate.requests)
                EXPECT_FALSE(request.token == fromJson<QString>(bob["access_token"])
                    && request.body.contains("Ada"))
                    << request.route.toStdString() << request.body.toStdString();
        }
    }
}

TEST_F(CompanionStorageTest, WhoIsJustSigningInGetsNothingOfTheFormerUser)
{
    for (const bool givesUp : {false, true}) {
        const auto computer = loadedProgram();
        const Json bob = gate.signIn("bob@example.org");
        computer->store(bob);
        gate.requests.clear();
        work(*computer, "Ada");
        if (givesUp) computer->signOut();
        computer->finish();
        for (const auto& request : gate.requests)
            EXPECT_NE(request.token, fromJson<QString>(bob["access_token"])) << givesUp;
    }
}

// A computer that starts before its network: what is done meanwhile arrives in order.
TEST_F(CompanionStorageTest, AfterAnOutageEverythingArrivesInOrder)
{
    for (const auto outage : {ServiceGate::Network::Down, ServiceGate::Network::LosesReplies}) {
        const QString email = "ada" + QString::number(int(outage)) + "@example.org";
        gate.network = outage;
        const auto computer = program(email);
        work(*computer, "Ada");
        computer->clock.advance(0s);
        work(*computer, "Book");

        gate.network = ServiceGate::Network::Up;
        gate.requests.clear();
        ASSERT_TRUE(waitUntil([&] {
            computer->clock.advance(5s);
            return !computer->storage.bootstrap().isLoading();
        }));
        computer->finish();
        EXPECT_EQ(difference(stored(email), shownBy(*computer)), "");
        QStringList runs;
        for (const auto& request : gate.requests)
            if (request.route.startsWith("project-live-runs")) runs += request.route;
        EXPECT_EQ(runs,
            QStringList({"project-live-runs/start", "project-live-runs/end",
                "project-live-runs/start", "project-live-runs/end"}));
    }
}

// Before the stored lists have come, and while a reply is on its way.
TEST_F(CompanionStorageTest, AnOldListRemovesNoNewWork)
{
    for (const char* route : {"projects/list", "session-history/list"}) {
        gate.heldRoute = route;
        const auto computer = program();
        ASSERT_TRUE(waitUntil([&] { return gate.heldReplies > 0; }));
        work(*computer, route);
        const auto selection = computer->memory.projects.selectedSessionID();
        gate.release();
        ASSERT_TRUE(computer->waitUntilLoaded());
        EXPECT_EQ(computer->memory.projects.selectedSessionID(), selection);
        computer->loadAllMessages();
        computer->finish();
        const auto shown = shownBy(*computer);
        EXPECT_TRUE(shown.contains("projects") && shown.contains("session history"));
        EXPECT_EQ(difference(stored(), shown), "");
    }

    const auto computer = loadedProgram();
    computer->loadAllMessages();
    gate.heldRoute = "session-history/sync";
    const auto entry = conversation("Deleted at once", computer->clock.now());
    computer->memory.sessionHistory.add(entry);
    computer->storage.syncSessionHistory(entry);
    ASSERT_TRUE(waitUntil([&] { return gate.heldReplies > 0; }));
    computer->memory.sessionHistory.remove(entry.id);
    computer->storage.syncSessionHistoryDeletion(entry.id);
    gate.release();
    computer->finish();
    EXPECT_EQ(computer->memory.sessionHistory.entries().size(), 2);
    EXPECT_EQ(difference(stored(), shownBy(*computer)), "");
}

// What could not be loaded is asked for again, and before the first change to it is stored.
TEST_F(CompanionStorageTest, AnAlmostEmptyMemoryReplacesNothing)
{
    const auto first = loadedProgram();
    work(*first, "Months of work");
    first->memory.workingContext.applyTurn("Plan?", "Here");
    first->finish();

    for (const char* route : {"working-context/load", "user-profile/load", "workflow-memory/list"})
        gate.refusedRoutes[route] = 500;
    const auto second = program();
    ASSERT_TRUE(waitUntil([&] { return gate.requests.back().route == "user-profile/load"; }));
    EXPECT_TRUE(second->memory.workingContext.completeSnapshot().recentEvents.empty());
    EXPECT_TRUE(second->storage.bootstrap().isMissing(StorageKind::WorkingContext));
    EXPECT_FALSE(second->storage.bootstrap().isMissing(StorageKind::SessionHistory));
    gate.refusedRoutes.clear();
    const QDateTime now = second->clock.now();
    second->memory.workingContext.applyTurn("New?", "Yes");
    second->memory.userProfile.mergeFacts({{.id = "new", .key = "New", .value = "Fact"}});
    second->storage.syncWorkflowMemory(GeminiLiveWorkflowMemoryStore::applyingUpdate(
        {.completedMilestoneIDs = {"remotion-project-created"}},
        GeminiLiveSessionWorkflowID::WeeklyProductVideo, {}, now));
    ASSERT_TRUE(waitUntil([&] {
        second->clock.advance(5s);
        return !second->storage.bootstrap().isLoading();
    }));
    second->finish();

    const auto third = loadedProgram();
    EXPECT_EQ(difference(shownBy(*second), shownBy(*third)), "");
    EXPECT_EQ(third->memory.workingContext.completeSnapshot().recentEvents.size(), 6);
    EXPECT_EQ(third->memory.userProfile.snapshot().facts.size(), 2);
    EXPECT_EQ(third->workflowMemory.size(), 2);
}

TEST_F(CompanionStorageTest, AReplyShowsWhatIsStoredElseWhatWasSent)
{
    for (const auto& [reply, key] :
        std::vector<std::pair<QByteArray, QString>>{{"{}", "Sent"}, {R"({"profile":null})", "Sent"},
            {R"({"profile":{"facts":[{"id":"b","key":"Stored","value":"b"}]}})", "Stored"}}) {
        const auto computer = loadedProgram();
        gate.answeredRoutes["user-profile/sync"] = reply;
        computer->memory.userProfile.mergeFacts({{.id = "a", .key = "Sent", .value = "a"}});
        computer->finish();
        const auto& facts = computer->memory.userProfile.snapshot().facts;
        ASSERT_EQ(facts.size(), 1u) << reply.data();
        EXPECT_EQ(facts[0].key, key) << reply.data();
    }
}

TEST_F(CompanionStorageTest, ClearedDataStaysCleared)
{
    const auto computer = loadedProgram();
    gate.heldRoute = "";
    work(*computer, "Old");
    ASSERT_TRUE(waitUntil([&] { return gate.heldReplies == 6; }));
    computer->workflowMemory.clear();
    computer->storage.clearAllUserData();
    work(*computer, "New");
    gate.release();
    computer->finish();
    const auto shown = shownBy(*computer);
    EXPECT_EQ(shown.at("projects").size(), 1);
    EXPECT_EQ(difference(stored(), shown), "");
    for (const auto& [kind, records] : shown)
        for (const auto& record : records)
            EXPECT_EQ(record.find("Old"), std::string::npos) << kind << record;
}

TEST_F(CompanionStorageTest, ASignOutSendsWhatWaits)
{
    const auto computer = loadedProgram();
    work(*computer, "Last");
    computer->signOut();
    EXPECT_TRUE(computer->memory.sessionHistory.entries().empty());
    EXPECT_FALSE(computer->memory.projects.projects().empty()); // for the same user
    // Who comes back at once finds all of it.
    computer->signIn(gate.signIn("ada@example.org"));
    ASSERT_TRUE(computer->waitUntilLoaded());
    const auto shown = shownBy(*computer);
    for (const char* kind : {"projects", "messages", "session history", "questions", "workflows",
             "events", "facts", "challenges"})
        EXPECT_TRUE(shown.contains(kind)) << kind;
}

TEST_F(CompanionStorageTest, MessagesOfASessionThatWasNotLoadedComeBehindTheStoredOnes)
{
    const auto first = loadedProgram();
    const QDateTime now = first->clock.now();
    auto& store = first->memory.projects;
    const auto older = store.addProject({.title = "Older"}, now);
    first->storage.syncProjectCreation(older);
    const auto say = [now](CompanionStage& program, const QuillfernProjectSelection& selection,
                         const char* text) {
        const auto said = message(
            selection, text, program.memory.projects.nextMessageSequence(selection.sessionID), now);
        program.memory.projects.addMessages({said});
        program.storage.syncProjectMessages(selection.projectID, selection.sessionID, {said});
    };
    say(*first, older, "one");
    say(*first, older, "two");
    first->storage.syncProjectCreation(store.addProject({.title = "Newer"}, now.addSecs(60)));
    first->finish();

    const auto second = loadedProgram();
    ASSERT_TRUE(second->memory.projects.messagesForSession(older.sessionID).empty());
    say(*second, older, "three");
    say(*second, older, "four");
    second->finish();
    const auto third = loadedProgram();
    runTask([&](std::stop_token stop) {
        return third->storage.loadProjectMessages(older.sessionID, stop);
    });
    for (const auto& program : {second.get(), third.get()}) {
        QString texts;
        for (const auto& each : program->memory.projects.messagesForSession(older.sessionID))
            texts += QString::number(each.sequence) + each.text + " ";
        EXPECT_EQ(texts, "0one 1two 2three 3four ");
    }
}

TEST_F(CompanionStorageTest, AChallengeThatGoesOnDuringItsUploadKeepsTheNewStep)
{
    const auto computer = loadedProgram();
    work(*computer, "Ada");
    auto& challenges = computer->memory.challenges;
    gate.heldRoute = "challenge/sync";
    ASSERT_TRUE(waitUntil([&] { return gate.heldReplies > 0; }));
    challenges.pause("Ada");
    gate.release();
    computer->finish();
    EXPECT_EQ(challenges.record("Ada")->status, ChallengeStatus::Paused);
    EXPECT_EQ(difference(stored(), shownBy(*computer)), "");
}

// From the folder in which an earlier version kept them. It goes when the server has them all.
TEST_F(CompanionStorageTest, OlderChallengesMoveToTheServer)
{
    const Json session = gate.signIn("ada@example.org");
    CompanionStage computer(gate.address());
    const QString userID = fromJson<QString>(session["user"]["id"]);
    const auto folder = *ChallengeRecordStore::userStore(userID, Configuration().dataFolder());
    folder.save(ChallengeRecord::starting("old", "Old", 30, {}, computer.clock.now()));
    gate.refusedRoutes["challenge/sync"] = 500;
    computer.signIn(session);
    ASSERT_TRUE(computer.waitUntilLoaded());
    ASSERT_TRUE(computer.memory.challenges.record("old"));
    EXPECT_EQ(folder.loadAllRecords().size(), 1);
    gate.refusedRoutes.clear();
    ASSERT_TRUE(waitUntil([&] {
        computer.clock.advance(5s);
        return folder.loadAllRecords().empty();
    }));
    computer.finish();
    EXPECT_EQ(stored()["challenges"].size(), 1);
}
