#include "StorageFixture.h"
#include "companion/UnsentRecordsFile.h"
#include "support/FullDisk.h"

#include <QSqlDatabase>
#include <QSqlQuery>

using namespace std::chrono_literals;
using Network = ServiceGate::Network;

namespace {

// A computer whose program ends at any time.
class UnsentRecordsTest : public StorageTest {
protected:
    std::unique_ptr<CompanionStage> start(const QString& email = "ada@example.org")
    {
        return program(email, path);
    }
    // Until the network serves and all that waited is stored.
    void arrive(CompanionStage& computer)
    {
        gate.network = Network::Up;
        ASSERT_TRUE(waitUntil([&] {
            computer.clock.advance(5s);
            return !computer.storage.bootstrap().isLoading();
        }));
        computer.loadAllMessages();
    }
    // What somebody finds who looks into the files.
    QByteArray remains() const
    {
        QByteArray all;
        for (const QString& name : QDir(folder.path()).entryList(QDir::Files)) {
            QFile file(folder.filePath(name));
            if (file.open(QIODevice::ReadOnly)) all += file.readAll();
        }
        return all;
    }

    const QTemporaryDir folder;
    const QString path = folder.filePath("unsent.sqlite");
};

std::size_t countOf(const Shown& shown, const char* kind)
{
    const auto found = shown.find(kind);
    return found == shown.end() ? 0 : found->second.size();
}

}

TEST_F(UnsentRecordsTest, WhatIsDoneWithoutANetworkOutlastsTheProgram)
{
    for (const auto outage : {Network::Down, Network::LosesReplies}) {
        const QString email = "ada" + QString::number(int(outage)) + "@example.org";
        gate.network = outage;
        {
            const auto computer = start(email);
            for (const char* name : {"One", "Two", "Gone"}) {
                computer->clock.advance(1s);
                work(*computer, name);
            }
            auto& memory = computer->memory;
            const QUuid project = *memory.projects.selectedProjectID();
            memory.projects.removeProject(project);
            computer->storage.syncProjectDeletion(project);
            const QUuid entry = memory.sessionHistory.entries().front()->id;
            memory.sessionHistory.remove(entry);
            computer->storage.syncSessionHistoryDeletion(entry);
        }
        gate.network = Network::Down;
        auto computer = start(email);
        ASSERT_TRUE(waitUntil([&] { return !computer->memory.sessionHistory.entries().empty(); }));
        for (const char* kind :
            {"projects", "plan items", "messages", "live runs", "session history"})
            EXPECT_EQ(countOf(shownBy(*computer), kind), 2) << kind;
        EXPECT_EQ(countOf(shownBy(*computer), "questions"), 3);

        gate.requests.clear();
        arrive(*computer);
        computer->finish();
        const Shown all = stored(email);
        EXPECT_EQ(difference(all, shownBy(*computer)), "");
        for (const char* kind : {"projects", "messages", "live runs", "session history"})
            EXPECT_EQ(countOf(all, kind), 2) << kind;

        computer = nullptr;
        gate.requests.clear();
        computer = start(email);
        ASSERT_TRUE(computer->waitUntilLoaded());
        computer->finish();
        for (const auto& request : gate.requests)
            EXPECT_FALSE(request.route.contains("create") || request.route.contains("sync"))
                << request.route.toStdString();
    }
}

// A killed program leaves the file as it is then.
TEST_F(UnsentRecordsTest, IsOnTheDiskWhileTheProgramRuns)
{
    gate.network = Network::Down;
    auto computer = start();
    work(*computer, "Ada");
    ASSERT_TRUE(waitUntil([&] { return remains().contains("Ada asks?"); }));
    EXPECT_EQ(QFile::permissions(path) & 0x77, 0);
    ASSERT_TRUE(QFile::copy(path, path + "2"));
    computer = nullptr;

    const auto next = program("ada@example.org", path + "2");
    arrive(*next);
    next->finish();
    const Shown all = stored();
    for (const char* kind : {"projects", "messages", "session history", "questions"})
        EXPECT_EQ(countOf(all, kind), 1) << kind;
    // Nothing is stored twice when the same records are sent again.
    computer = start();
    arrive(*computer);
    computer->finish();
    EXPECT_EQ(difference(stored(), all), "");
    ASSERT_TRUE(waitUntil([&] { return !remains().contains("Ada"); }));
}

TEST_F(UnsentRecordsTest, EachAccountGetsItsOwn)
{
    gate.network = Network::Down;
    const auto computer = start();
    work(*computer, "Ada");
    computer->signOut();
    computer->finish();
    computer->signIn(gate.signIn("bob@example.org"));
    work(*computer, "Bob");
    arrive(*computer);
    EXPECT_EQ(difference(stored("ada@example.org"), {}), "");
    computer->signOut();
    computer->signIn(gate.signIn("ada@example.org"));
    arrive(*computer);
    computer->finish();
    for (const char* name : {"Ada", "Bob"}) {
        const Shown all = stored(QString(name).toLower() + "@example.org");
        EXPECT_EQ(countOf(all, "workflows"), 1);
        EXPECT_EQ(countOf(all, "events"), 2);
        for (const char* kind :
            {"projects", "messages", "session history", "questions", "facts", "challenges"}) {
            ASSERT_EQ(countOf(all, kind), 1) << name << kind;
            EXPECT_NE(all.at(kind).begin()->find(name), std::string::npos) << name << kind;
        }
    }
}

TEST_F(UnsentRecordsTest, ALaterSignInKeepsWhatAnEarlierOneClears)
{
    auto computer = start();
    const auto talk = [&](const QString& text) {
        const auto entry = conversation(text, computer->clock.now());
        computer->memory.sessionHistory.add(entry);
        computer->storage.syncSessionHistory(entry);
    };
    const auto signInAgain = [&] {
        computer->signOut();
        computer->signIn(gate.signIn("ada@example.org"));
    };
    gate.heldRoute = "";
    talk("cleared");
    ASSERT_TRUE(waitUntil([&] { return gate.heldReplies > 0; }));
    signInAgain(); // and waits for the earlier one's reply
    computer->storage.syncSessionHistoryClearing();
    signInAgain();
    talk("kept");
    gate.requests.clear();
    gate.refusedRoutes = {{"session-history/clear", 503}, {"session-history/sync", 503}};
    gate.release();
    ASSERT_TRUE(waitUntil([&] {
        return std::ranges::count(
                   gate.requests, "session-history/clear", &ServiceGate::Request::route)
            > 1;
    }));
    computer = nullptr;
    gate.refusedRoutes.clear();
    computer = start();
    arrive(*computer);
    const Shown all = stored();
    EXPECT_EQ(difference(all, shownBy(*computer)), "");
    ASSERT_EQ(countOf(all, "session history"), 1);
    EXPECT_NE(all.at("session history").begin()->find("kept"), std::string::npos);
}

// Another computer went on meanwhile.
TEST_F(UnsentRecordsTest, ALateRecordReplacesNothingNewer)
{
    QuillfernProjectSelection kept, deleted;
    const auto plan = [](const CompanionStage& program, const char* title) {
        const QDateTime now = program.clock.now();
        return std::vector<QuillfernProjectPlanItem>{
            {.id = QUuid::createUuid(), .title = title, .createdAt = now, .updatedAt = now}};
    };
    const auto replacePlan = [&](CompanionStage& program, const char* title) {
        auto items = plan(program, title);
        items[0].projectID = kept.projectID;
        program.memory.projects.setPlanItems(items);
        program.storage.startProjectPlanSync(kept.projectID, items);
        program.memory.projects.renameProject(kept.projectID, title, program.clock.now());
        program.storage.syncProjectCreation(kept);
    };
    {
        const auto first = loadedProgram();
        auto& projects = first->memory.projects;
        deleted = projects.addProject({.title = "Deleted"}, first->clock.now());
        first->storage.syncProjectCreation(deleted);
        kept = projects.addProject({.title = "Kept"}, first->clock.now(), plan(*first, "Old"));
        first->storage.syncProjectCreation(kept);
        first->finish();
    }
    const auto other = loadedProgram();
    {
        const auto laptop = start();
        ASSERT_TRUE(laptop->waitUntilLoaded());
        gate.network = Network::Down;
        laptop->clock.advance(1s);
        replacePlan(*laptop, "Late");
        const auto said = message(deleted, "Late", 0, laptop->clock.now());
        laptop->storage.syncProjectMessages(deleted.projectID, deleted.sessionID, {said});
        const auto entry = conversation("Late", laptop->clock.now());
        laptop->storage.syncSessionHistory(entry);
    }
    gate.network = Network::Up;
    other->clock.advance(1h);
    replacePlan(*other, "Newer");
    other->memory.projects.removeProject(deleted.projectID);
    other->storage.syncProjectDeletion(deleted.projectID);
    other->finish();

    const auto laptop = start();
    arrive(*laptop);
    laptop->finish();
    const Shown all = stored();
    EXPECT_EQ(difference(all, shownBy(*laptop)), "");
    EXPECT_EQ(countOf(all, "projects"), 1);
    ASSERT_EQ(countOf(all, "plan items"), 1);
    EXPECT_NE(all.at("plan items").begin()->find("Newer"), std::string::npos);
    EXPECT_NE(all.at("projects").begin()->find("Newer"), std::string::npos);
    EXPECT_EQ(countOf(all, "messages"), 0);
    EXPECT_EQ(countOf(all, "session history"), 1);
}

// While the service takes other records, and over a new start.
TEST_F(UnsentRecordsTest, ARefusedRecordGoesLaterAndHoldsUpNothing)
{
    gate.refusedRoutes = {{"projects/create", 500}, {"session-history/sync", 507}};
    auto computer = start();
    ASSERT_TRUE(computer->waitUntilLoaded());
    work(*computer, "Ada");
    const QUuid gone = *computer->memory.projects.selectedProjectID();
    ASSERT_TRUE(waitUntil([&] {
        return std::ranges::count(
            gate.requests, "screen-question-history/sync", &ServiceGate::Request::route);
    }));
    computer->clock.advance(1s);
    work(*computer, "Book");
    computer->memory.projects.removeProject(gone);
    computer->storage.syncProjectDeletion(gone);
    computer->finish();
    EXPECT_EQ(countOf(stored(), "questions"), 2);
    EXPECT_EQ(countOf(stored(), "projects"), 0);

    computer = start();
    ASSERT_TRUE(computer->waitUntilLoaded());
    gate.refusedRoutes.clear();
    computer->clock.advance(60s);
    ASSERT_TRUE(waitUntil([&] { return !remains().contains("Book"); }));
    computer->finish();
    const Shown all = stored();
    for (const char* kind : {"projects", "messages", "live runs"}) {
        ASSERT_EQ(countOf(all, kind), 1) << kind;
        EXPECT_EQ(all.at(kind).begin()->find("Ada"), std::string::npos) << kind;
    }
    EXPECT_EQ(countOf(all, "session history"), 2);
}

// The list that comes from the server doesn't have it yet.
TEST_F(UnsentRecordsTest, ARefusedMessageStaysInItsSession)
{
    gate.refusedRoutes["project-messages/append"] = 500;
    {
        const auto computer = start();
        ASSERT_TRUE(computer->waitUntilLoaded());
        work(*computer, "Ada");
        computer->finish();
    }
    const auto computer = start();
    ASSERT_TRUE(computer->waitUntilLoaded());
    for (int time = 0; time < 2; ++time) {
        computer->loadAllMessages();
        EXPECT_EQ(countOf(shownBy(*computer), "messages"), 1);
        computer->storage.start(); // loads all again
        ASSERT_TRUE(computer->waitUntilLoaded());
    }
}

TEST_F(UnsentRecordsTest, AnEarlierMessageThatCannotBeReadHoldsNoLaterOneBack)
{
    {
        const auto computer = start();
        ASSERT_TRUE(computer->waitUntilLoaded());
        work(*computer, "Ada");
        computer->finish();
    }
    gate.answeredRoutes["project-messages/list"] = R"({"messages": [{"id": 5}]})";
    const auto computer = start();
    ASSERT_TRUE(waitUntil([&] { return !computer->memory.projects.sessions().empty(); }));
    const auto session = computer->memory.projects.sessions().front();
    const QuillfernProjectSelection place{session.projectID, session.id};
    computer->storage.syncProjectMessages(place.projectID, place.sessionID,
        {message(place, "Ada says more", 1, computer->clock.now())});
    computer->finish();
    gate.answeredRoutes.clear();
    EXPECT_EQ(countOf(stored(), "messages"), 2);
}

TEST_F(UnsentRecordsTest, ATokenThatHasRunOutLosesNothing)
{
    const auto computer = loadedProgram();
    gate.refusedRoutes["session-history/sync"] = 401;
    computer->storage.syncSessionHistory(conversation("Ada", computer->clock.now()));
    ASSERT_TRUE(waitUntil([&] {
        return std::ranges::count(
            gate.requests, "session-history/sync", &ServiceGate::Request::route);
    }));
    gate.refusedRoutes.clear();
    ASSERT_TRUE(waitUntil([&] {
        computer->clock.advance(5s);
        return !computer->memory.sessionHistory.entries().empty();
    }));
    EXPECT_EQ(countOf(stored(), "session history"), 1);
}

// Then all is in memory alone, also of somebody who signs out and returns.
TEST_F(UnsentRecordsTest, AFullDiskIsToldOnceAndLosesNothing)
{
    auto computer = start();
    int warnings = 0;
    const Observation failures = computer->storage.disk().hasFailed.observeChanges(
        [&](bool hasFailed) { warnings += hasFailed; });
    ASSERT_TRUE(computer->waitUntilLoaded());
    gate.network = Network::Down;
    const auto ask = [&](const QString& text) {
        computer->storage.syncScreenQuestionHistory(question(text, computer->clock.now()));
    };
    auto disk = std::make_unique<FullDisk>(30'000);
    for (int number = 0; number < 40; ++number) {
        ask(QString::number(number) + QString("?").repeated(1000));
        for (int turn = 0; turn < 10; ++turn) QCoreApplication::processEvents();
    }
    EXPECT_TRUE(waitUntil([&] { return warnings > 0; }));
    computer->signOut();
    computer->signIn(gate.signIn("bob@example.org"));
    ask("Bob?");
    computer->signOut();
    computer->signIn(gate.signIn("ada@example.org"));
    ASSERT_TRUE(waitUntil([&] { return computer->memory.screenQuestions.entries().size() == 40; }));
    disk.reset();
    ask("Last?");
    ASSERT_TRUE(waitUntil([&] { return remains().contains("Last?"); }));
    EXPECT_EQ(warnings, 1);
    computer = start();
    arrive(*computer);
    computer->finish();
    EXPECT_EQ(countOf(stored(), "questions"), 41);
}

TEST_F(UnsentRecordsTest, DeletedDataWaitsForNothingButItsDeletion)
{
    {
        const auto first = loadedProgram();
        work(*first, "Old");
        first->finish();
    }
    {
        const auto computer = start();
        ASSERT_TRUE(computer->waitUntilLoaded());
        gate.network = Network::Down;
        work(*computer, "Unsent");
        ASSERT_TRUE(waitUntil([&] { return remains().contains("Unsent asks?"); }));
        computer->storage.clearAllUserData();
        ASSERT_TRUE(waitUntil([&] { return !remains().contains("Unsent"); }));
        work(*computer, "New");
        computer->finish();
    }
    const auto computer = start();
    arrive(*computer);
    computer->finish();
    const Shown all = stored();
    EXPECT_EQ(difference(all, shownBy(*computer)), "");
    for (const char* kind : {"projects", "messages", "session history", "questions"}) {
        ASSERT_EQ(countOf(all, kind), 1) << kind;
        EXPECT_NE(all.at(kind).begin()->find("New"), std::string::npos) << kind;
    }
}

TEST_F(UnsentRecordsTest, ARecordOfALaterVersionIsPassedOver)
{
    const QString userID = fromJson<QString>(gate.signIn("ada@example.org")["user"]["id"]);
    UnsentRecordsFile(path).write(
        {{.added = {{.account = userID, .route = "later/sync", .body = "{}", .key = ""}}}});
    const auto computer = start();
    EXPECT_TRUE(computer->waitUntilLoaded());
}

TEST_F(UnsentRecordsTest, AFileThatCannotBeReadIsPutAside)
{
    const auto isOfNewerVersion = [this] {
        QSqlDatabase database = QSqlDatabase::addDatabase("QSQLITE", "newer");
        database.setDatabaseName(path);
        ASSERT_TRUE(database.open());
        QSqlQuery("CREATE TABLE other (text)", database);
        QSqlQuery("PRAGMA user_version = 99", database);
        database = {};
        QSqlDatabase::removeDatabase("newer");
    };
    const auto isDamaged = [this] {
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(QByteArray("no database ").repeated(1000));
    };
    // What stands behind such a page would never be found.
    const auto hasDamagedPage = [this] {
        std::vector<UnsentRecordsChange> changes;
        for (int number = 0; number < 40; ++number)
            changes.push_back(
                {.added = {
                     {.account = "other", .route = "r", .body = QByteArray(600, 'x'), .key = ""}}});
        UnsentRecordsFile(path).write(changes);
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::ReadWrite) && file.seek(20 * 1024));
        file.write("????????");
    };
    int put = 0;
    for (const std::function<void()>& prepare : {std::function<void()>(isOfNewerVersion),
             std::function<void()>(isDamaged), std::function<void()>(hasDamagedPage)}) {
        QFile::remove(path);
        prepare();
        gate.network = Network::Down;
        {
            const auto computer = start();
            computer->storage.syncScreenQuestionHistory(question("Ada?", computer->clock.now()));
        }
        EXPECT_EQ(QDir(folder.path()).entryList({"*.unreadable-*"}).size(), ++put);
        const auto computer = start();
        arrive(*computer);
        computer->finish();
        EXPECT_EQ(countOf(stored(), "questions"), put);
    }

    // What was put aside may hold the user's words.
    const auto computer = start();
    computer->storage.clearAllUserData();
    EXPECT_TRUE(
        waitUntil([&] { return QDir(folder.path()).entryList({"*.unreadable-*"}).empty(); }));
}

// SQLite finds nothing wrong with such a file.
TEST_F(UnsentRecordsTest, AFlippedByteInANameIsDamage)
{
    const UnsentRecord record{
        .account = "ada", .route = "r", .body = "{}", .key = "", .isDraft = true};
    for (const char* name : {"place INTEGER", "account TEXT", "is_of_stored", "bytes BLOB"}) {
        for (const bool isReadFirst : {true, false}) {
            UnsentRecordsFile(path).write({{.added = record}});
            QFile file(path);
            ASSERT_TRUE(file.open(QIODevice::ReadWrite));
            ASSERT_TRUE(file.seek(file.readAll().indexOf(name)));
            file.write("x");
            file.close();

            UnsentRecordsFile damaged(path);
            if (isReadFirst) damaged.load("ada");
            damaged.write({{.added = record}});
            damaged.load("ada");
            damaged.write({{.added = record}});
            damaged.close();
            EXPECT_EQ(UnsentRecordsFile(path).load("ada").size(), 1) << name;
        }
    }
}

// A program that is killed before its journal is complete leaves one that SQLite ignores.
TEST_F(UnsentRecordsTest, TheNextStartEmptiesTheJournal)
{
    UnsentRecordsFile(path).load("ada");
    QFile journal(path + "-journal");
    ASSERT_TRUE(journal.open(QIODevice::WriteOnly));
    journal.write(QByteArray(8000, 0) + "a secret");
    journal.close();
    UnsentRecordsFile file(path);
    file.load("ada");
    EXPECT_FALSE(remains().contains("a secret"));
}

TEST_F(UnsentRecordsTest, ADraftIsReadAsItWasLastWritten)
{
    UnsentRecord draft{.account = "ada", .route = "r", .key = "", .isDraft = true};
    UnsentRecordsFile file(path);
    for (const char* body : {R"([{"a":1},{"c":3}])",
             R"([{"a":1},{"b":"},{"},{"c":3},{"d":"secret"}])", R"([{"a":1},{"c":3}])", "{}"}) {
        draft.body = body;
        file.write({{.added = draft}});
        EXPECT_EQ(file.load("ada").at(0).body, body);
    }
    for (const UnsentRecordsChange& end :
        {UnsentRecordsChange{.removedID = draft.id}, {.clearedAccount = "ada"}}) {
        draft.body = R"([{"a":1},{"d":"secret"}])";
        file.write({{.added = draft}});
        file.write({end});
        EXPECT_FALSE(remains().contains("secret"));
    }
}

TEST_F(UnsentRecordsTest, TheFileOfTheFormerVersionIsTakenOver)
{
    UnsentRecordsFile(path).write(
        {{.added = {{.account = "ada", .route = "r", .body = "{}", .key = ""}}}});
    {
        QSqlDatabase database = QSqlDatabase::addDatabase("QSQLITE", "former");
        database.setDatabaseName(path);
        ASSERT_TRUE(database.open());
        QSqlQuery("DROP TABLE pieces", database);
        QSqlQuery("PRAGMA user_version = 1", database);
    }
    QSqlDatabase::removeDatabase("former");
    EXPECT_EQ(UnsentRecordsFile(path).load("ada").size(), 1);
}
