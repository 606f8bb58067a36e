#include "ServiceGate.h"
#include "live/providers/LiveToolCalls.h"
#include "live/session/LiveContextDebugSnapshot.h"
#include "projects/ProjectContext.h"
#include "support/LiveCompanionStage.h"

#include <gmock/gmock.h>

using namespace std::chrono_literals;
using Status = GeminiLiveSessionStatus;
using Selection = QuillfernProjectSelection;

namespace {

// As long as providers write them. Each item is known by its number.
GeminiLiveSessionSummary summaryOf(int number)
{
    const auto items = [number](const QString& subject) {
        QStringList items;
        for (const char* part : {"first", "second", "third", "fourth"})
            items += QString("%1 %2: the %3 of what was found out about it in the talk, in some "
                             "ninety characters")
                         .arg(subject)
                         .arg(number)
                         .arg(part);
        return items;
    };
    return {.titleText = "Talk " + QString::number(number),
        .summaryText = QString("You looked at the page and talked about what it needs. ")
            .repeated(number % 2 ? 18 : 2),
        .completedItems = items("Done"),
        .decisions = items("Decision"),
        .blockers = items("Blocker"),
        .nextSteps = items("Next step")};
}

// One program over weeks, at a real service. Its live model is a stand-in.
class NextSessionTest : public testing::Test {
protected:
    NextSessionTest()
    {
        qputenv("QUILLFERN_WEBSITE_BASE_URL", gate.serviceAddress().toString().toUtf8());
        waitUntilLoaded();
        sleep(1);
    }

    // Until the morning after so many nights.
    void sleep(int nights)
    {
        const QDateTime now = stage.clock.now();
        const QDateTime morning(now.toLocalTime().date().addDays(nights), QTime(9, 0));
        stage.run(std::chrono::milliseconds(now.msecsTo(morning)));
    }
    void restartProgram(int nights)
    {
        runTask([&](std::stop_token stop) { return companion().finish(stop); });
        stage.companion = nullptr;
        if (nights) sleep(nights);
        stage.companion = std::make_unique<CompanionManager>(stage.services());
        companion().start();
        waitUntilLoaded();
    }
    void waitUntilLoaded()
    {
        ASSERT_TRUE(stage.runUntil([&] { return !companion().storage().bootstrap().isLoading(); }));
        stage.run();
    }

    // Without a project the talk begins in the one at work.
    void begin(const std::optional<Selection>& place = {})
    {
        if (place)
            runTask([&](std::stop_token stop) {
                return companion().storage().loadLastTalk(place->sessionID, stop);
            });
        companion().liveMode().startLiveMode(LiveMode::WhenRunning::Refuse, place);
        stage.run();
        ASSERT_EQ(stage.status(), Status::Connected);
    }
    QString toldBy(QuillfernLiveProvider provider)
    {
        LiveProviders providers({stage.backend, {}}, stage.settings, stage.clock, {});
        const auto client = providers.makeClient(provider, stage.client->setup);
        return LiveContextDebugSnapshot::systemInstructionTextFrom(client->setupPayload()).value();
    }
    void talk(const QString& text)
    {
        stage.model().onInterrupted(); // the last answer
        stage.model().onInputTranscript(text);
        stage.model().onOutputTranscript("Very well.");
        stage.model().onModelTurnComplete();
        stage.run(1s);
    }
    void end(const std::optional<GeminiLiveSessionSummary>& summary = {})
    {
        if (!summary) return companion().stopSession();
        gate.answeredRoutes["quillfern-api/working-session-summary"] =
            QByteArray::fromStdString(toJson(*summary).dump());
        companion().session().endSessionWithSummary();
        stage.run(3s);
        ASSERT_TRUE(stage.runUntil([&] { return stage.status() == Status::Disconnected; }));
    }
    void showPlan(const QString& title, const QStringList& steps)
    {
        GeminiLiveTodoPlan plan{.titleText = title};
        for (const QString& step : steps) plan.tasks.push_back({.id = step, .labelText = step});
        stage.model().onToolCall(GeminiLiveTodoPlanDirective{.plan = plan});
        stage.run(1s);
    }

    CompanionManager& companion() { return *stage.companion; }
    QDate today() const { return stage.clock.now().toLocalTime().date(); }
    const QuillfernProject& atWork() { return companion().memory().atWork.project().value(); }
    // The numbers of the summaries that are in a text.
    static std::set<int> summariesIn(const QString& told, const QString& subject)
    {
        std::set<int> numbers;
        static const QString pattern = "%1 (\\d+): the first";
        for (const auto& match : QRegularExpression(pattern.arg(subject)).globalMatch(told))
            numbers.insert(match.captured(1).toInt());
        return numbers;
    }

    ServiceGate gate;
    LiveCompanionStage stage{gate.signIn("ada@example.org"), gate.address()};
};

TEST_F(NextSessionTest, AMonth)
{
    enum { Blog, Garden };
    std::vector<Selection> projects;
    for (const char* title : {"Blog", "Garden"})
        projects.push_back(companion().projects().addProject({.title = title}));
    const struct {
        int nights; // since the last talk
        int project;
        bool isSummedUp;
    } talks[] = {{1, Blog, true}, {1, Blog, true}, {1, Blog, false}, {0, Blog, false},
        {1, Garden, true}, {1, Garden, false}, {3, Blog, true}, {1, Garden, true},
        {1, Garden, true}, {14, Blog, false}, {1, Blog, true}, {5, Garden, false}, {1, Blog, true}};

    std::map<int, std::pair<int, QDate>> last; // summary of each project
    std::map<int, std::set<int>> lastTwo;
    std::map<int, std::set<int>> unsummed; // since the last summary
    int number = 0;
    for (const auto& [nights, project, isSummedUp] : talks) {
        SCOPED_TRACE(++number);
        restartProgram(nights);
        begin(projects[project]);
        const auto known = last.find(project);
        for (const auto provider :
            {QuillfernLiveProvider::Gemini, QuillfernLiveProvider::OpenAIRealtime}) {
            const QString told = toldBy(provider);
            EXPECT_LT(told.size(), 14'305) << "it doesn't grow";
            std::set<int> expected;
            if (known != last.end()) {
                expected = {known->second.first};
                EXPECT_TRUE(told.contains("As of " + known->second.second.toString(Qt::ISODate)));
            }
            for (const char* subject : {"Next step", "Blocker"})
                EXPECT_EQ(summariesIn(told, subject), expected) << subject;
            EXPECT_EQ(summariesIn(told, "Decision"), lastTwo[project]) << "as many as have room";
            const QString summary = told.section("Working summary: ", 1).section('\n', 0, 0);
            EXPECT_EQ(summariesIn(summary, "Talk"), unsummed[project]);
        }
        const int lineCount = 3 + number % 3;
        for (int line = 0; line < lineCount; ++line)
            talk(QString("Talk %1: the first thing").arg(number));
        if (!isSummedUp) unsummed[project].insert(number);
        if (isSummedUp) {
            unsummed[project].clear();
            lastTwo[project] = {number};
            if (known != last.end()) lastTwo[project].insert(known->second.first);
            last[project] = {number, today()};
        }
        end(isSummedUp ? std::optional(summaryOf(number)) : std::nullopt);
    }
}

TEST_F(NextSessionTest, WhatWasSaidStaysKnownUntilASummaryHasReadIt)
{
    const QString route = "quillfern-api/working-session-summary";
    const auto garden = companion().projects().addProject({.title = "Garden"});
    const auto told = [&] {
        restartProgram(1);
        begin(garden);
        return toldBy(QuillfernLiveProvider::Gemini).section("Working summary: ", 1);
    };
    begin(garden);
    talk("Hello");
    end(summaryOf(1));

    const QStringList said{"The well is dry", "Mia brings a pump"};
    told();
    talk(said[0]);
    end();
    told();
    talk(said[1]);
    gate.answeredRoutes[route] = "Busy";
    companion().session().endSessionWithSummary();
    stage.run(3s);
    ASSERT_TRUE(stage.runUntil([&] { return stage.status() == Status::Disconnected; }));

    QString known = told();
    for (const QString& words : said) EXPECT_TRUE(known.contains(words));
    EXPECT_EQ(summariesIn(known, "Next step"), std::set{1});
    for (const char* words : {"It rains", "The well is full", "No pump then"}) talk(words);
    gate.requests.clear();
    end(summaryOf(2));
    const auto asked = std::ranges::find(gate.requests, route, &ServiceGate::Request::route);
    ASSERT_NE(asked, gate.requests.end());
    for (const QString& words : said) EXPECT_TRUE(asked->body.contains(words.toUtf8()));
    known = told().section('\n', 0, 0);
    for (const QString& words : said) EXPECT_FALSE(known.contains(words));
    EXPECT_EQ(summariesIn(known, "Next step"), std::set{2});
}

TEST_F(NextSessionTest, TheRequestThatLedToANewProjectIsKnownThere)
{
    for (const bool isSummedUpElsewhere : {false, true}) {
        SCOPED_TRACE(isSummedUpElsewhere);
        companion().projects().deleteAllProjects();
        begin(companion().projects().addProject({.title = "Blog"}));
        showPlan("Blog", {"Draft", "Publish"});
        talk("I am moving to Kapitänsweg 12");
        showPlan("Move", {"Pack", "Drive"});
        const Selection move = *companion().memory().atWork.selection();
        if (isSummedUpElsewhere) {
            talk("And I have to see a dentist");
            showPlan("Dentist", {"Call", "Go"});
            end(summaryOf(1));
        } else {
            talk("The van comes at eight");
            end();
            EXPECT_EQ(std::ranges::count_if(stage.projects().projects(),
                          [](auto& each) { return workingSummary(each).contains("The van"); }),
                1);
        }
        restartProgram(1);
        begin(move);
        const QString known = toldBy(QuillfernLiveProvider::Gemini)
                                  .section("Working summary: ", 1)
                                  .section('\n', 0, 0);
        EXPECT_TRUE(known.contains("Kapitänsweg 12"));
        EXPECT_FALSE(known.contains("dentist")) << "that led away";
        end();
    }
}

TEST_F(NextSessionTest, WhatWasDecidedStaysKnown)
{
    const auto rota = companion().projects().addProject({.title = "Rota"});
    QStringList days;
    for (const QStringList& decisions : {QStringList{"Nights: blocks of three", "Meet tomorrow"},
             {"meet tomorrow"}, {}, {"Leave is asked for by mail"}}) {
        days += today().toString(Qt::ISODate);
        begin(rota);
        for (int line = 0; line < 3; ++line) talk("About the rota");
        end(GeminiLiveSessionSummary{.summaryText = "You talked.", .decisions = decisions});
        restartProgram(1);
    }
    const QString before = " — Decided before (where two disagree, the newer one holds): ";
    const QString older = days[1] + ": meet tomorrow; " + days[0] + ": Nights: blocks of three";
    const auto expectTold = [&](const QString& summary) {
        begin(rota);
        EXPECT_TRUE(toldBy(QuillfernLiveProvider::Gemini).contains(summary))
            << summary.toStdString();
        end();
    };
    expectTold("As of " + days[3] + " — Decided: Leave is asked for by mail — You talked." + before
        + older + "\n");

    // Neither typed questions nor new details change that, nor an answer that repeats it.
    const QString halfWay =
        "Half way" + before + days[3] + ": Leave is asked for by mail; " + older;
    for (const QString& summary : {QString("Half way"), halfWay}) {
        companion().projects().applyTurn(companion().memory().atWork.place(),
            {"How far am I?", "Look", QuillfernWorkingContextPatch{.summaryText = summary}, {},
                {}});
        stage.projects().updateProjectDetails(rota.projectID, {.title = "Rota"}, stage.clock.now());
        expectTold(halfWay + "\n");
    }
}

TEST_F(NextSessionTest, AFactThatChangesTakesThePlaceOfTheOldOne)
{
    const auto fact = [this](const QString& value) {
        return UserProfileFact{.id = "home",
            .kind = UserProfileFactKind::Identity,
            .key = "Home",
            .value = value.isEmpty() ? "Forgotten" : value,
            .confidence = value.isEmpty() ? 0.0 : 1.0,
            .updatedAt = stage.clock.now()};
    };
    QString former;
    for (const QString home : {"Bergen", "Oslo", "", "Rome", ""}) {
        SCOPED_TRACE(home.toStdString());
        begin();
        const QString told = toldBy(QuillfernLiveProvider::Gemini);
        talk("I have moved");
        gate.requests.clear();
        end(GeminiLiveSessionSummary{.summaryText = "You talked.", .profileFacts = {fact(home)}});
        const auto asked = std::ranges::find(gate.requests,
            QString("quillfern-api/working-session-summary"), &ServiceGate::Request::route);
        ASSERT_NE(asked, gate.requests.end());
        for (const QString& text : {told, QString(asked->body)}) {
            static const QRegularExpression homes("\\[identity\\] Home: (\\w+)");
            QStringList known;
            for (const auto& match : homes.globalMatch(text)) known += match.captured(1);
            EXPECT_EQ(known.join(' '), former);
        }
        former = home;
        restartProgram(1);
    }
}

TEST_F(NextSessionTest, ATalkThatMovesOnIsSummedUpWhereItWasMoreThanARequestAndGoesOnInTheLast)
{
    for (const auto& [comesBack, saidInEach] :
        {std::pair(false, 2), {true, 2}, {false, 1}, {true, 1}}) {
        SCOPED_TRACE(testing::Message() << comesBack << saidInEach);
        companion().projects().deleteAllProjects();
        begin(companion().projects().addProject({.title = "Blog"}));
        showPlan("Blog", {"Draft", "Publish"});
        for (int line = 0; line < saidInEach; ++line) talk("About the blog");
        showPlan("Garden", {"Dig", "Plant"});
        for (int line = 0; line < saidInEach; ++line) talk("Now the garden");
        if (comesBack) {
            showPlan("Blog", {"Draft", "Publish"});
            talk("Back to the blog");
        }
        end(summaryOf(1));
        EXPECT_EQ(stage.projects().projects().size(), 2);
        for (const auto& project : stage.projects().projects()) {
            const bool isLast = project.title == (comesBack ? "Blog" : "Garden");
            const bool isSummedUp = isLast || saidInEach > 1;
            EXPECT_EQ(summariesIn(workingSummary(project), "Next step").size(), isSummedUp);
            const auto isItsSummary = [&](const QuillfernProjectMessage& message) {
                return message.projectID == project.id
                    && message.kind == QuillfernProjectMessageKind::SessionSummary;
            };
            EXPECT_EQ(std::ranges::count_if(stage.projects().messages(), isItsSummary), isSummedUp);
        }
        restartProgram(1);
        EXPECT_EQ(atWork().title, comesBack ? "Blog" : "Garden");
    }
}

TEST_F(NextSessionTest, AnOlderSessionOfAProjectKnowsWhatIsOver)
{
    const auto older = companion().projects().addProject({.title = "Blog"});
    for (const int number : {2, 3}) {
        begin(number == 2
                ? older
                : Selection{older.projectID,
                      stage.projects().createSession(older.projectID, {}, stage.clock.now())->id});
        for (int line = 0; line < 3; ++line) talk("What about this?");
        end(summaryOf(number));
        restartProgram(1);
    }
    begin(older);
    const QString told = toldBy(QuillfernLiveProvider::Gemini);
    EXPECT_TRUE(told.contains("What about this?"));
    EXPECT_EQ(summariesIn(told, "Blocker"), std::set{3});
}

TEST_F(NextSessionTest, NobodyIsWelcomedTwice)
{
    const auto isWelcomed = [this] {
        begin();
        return stage.client->setup.sessionContextText.contains("Welcome to your first project");
    };
    for (const char* own : {"", "\n\nBe kind."}) {
        companion().guidedProjects().startFreeformOnboardingFirstProject();
        companion().projects().instruct(sessionInstructions(atWork()).text + own);
        EXPECT_TRUE(isWelcomed());
        end();
        EXPECT_TRUE(isWelcomed()) << "nothing was said";
        EXPECT_TRUE(atWork().summary);
        talk("I want to bake bread");
        end();
        restartProgram(1);
        EXPECT_FALSE(isWelcomed());
        EXPECT_EQ(atWork().summary, std::nullopt);
        EXPECT_EQ(sessionInstructions(atWork()).text.trimmed(), QString(own).trimmed());
        end();
    }
}

TEST_F(NextSessionTest, TheWelcomeGoesWithTheFirstPlan)
{
    companion().guidedProjects().startFreeformOnboardingFirstProject();
    begin();
    for (const bool hasPlan : {false, true}) {
        if (hasPlan) showPlan("Bread", {"Buy flour", "Knead"});
        stage.model().onError(QuillfernLiveClientError("Gone"));
        stage.run(3s);
        ASSERT_TRUE(stage.runUntil([&] { return stage.status() == Status::Connected; }));
        const QString& told = stage.client->setup.sessionContextText;
        EXPECT_NE(told.contains("Welcome to your first project"), hasPlan);
        EXPECT_EQ(told.contains("Buy flour"), hasPlan);
    }
}

TEST_F(NextSessionTest, AProjectThatIsOpenedAgainByItsLinkKnowsItsLastTalk)
{
    const std::function<void()> openings[] = {
        [&] {
            companion().guidedProjects().startChallengeFromURL(
                QUrl("quillfern://challenges/vibe-code-launch-saas"));
        },
        [&] {
            auto& guides = companion().guidedProjects();
            guides.importSessionInstructionTemplate(
                QUrl("quillfern://projects/weekly-product-video"));
            const auto& state = companion().state().sessionInstructionTemplateImportState;
            ASSERT_TRUE(waitUntil(
                [&] { return std::holds_alternative<SessionInstructionTemplate>(state()); }));
            guides.applySessionInstructionTemplateImport();
        }};
    for (const auto& open : openings) {
        for (const bool isAgain : {false, true}) {
            begin(companion().projects().addProject({.title = "Other"}));
            talk("Something else");
            restartProgram(1);
            begin();
            open();
            ASSERT_TRUE(stage.runUntil(
                [&] { return atWork().sourceSlug && stage.status() == Status::Connected; }));
            EXPECT_EQ(stage.client->setup.sessionContextText.contains("The door is blue"), isAgain);
            talk("The door is blue");
            end();
        }
    }
}

TEST_F(NextSessionTest, AChallengeIsInTheWeekThatItIsToday)
{
    companion().guidedProjects().startChallengeFromURL(
        QUrl("quillfern://challenges/vibe-code-launch-saas"));
    ASSERT_TRUE(stage.runUntil([&] { return stage.status() == Status::Connected; }));
    talk("Let us begin");
    end();
    const QuillfernProject project = atWork();
    const auto weekOfPlan = [&] {
        QString week;
        for (const auto& item : stage.projects().planItemsForProject(project.id))
            if (item.kind == QuillfernProjectPlanItemKind::Milestone
                && item.status == QuillfernProjectPlanItemStatus::Active)
                week += item.metadata.at("milestone_number");
        return week;
    };
    EXPECT_EQ(weekOfPlan(), "1");
    sleep(7);
    EXPECT_EQ(weekOfPlan(), "2") << "while the program runs";
    EXPECT_TRUE(stage.shown().liveControl.activeChallengeDetailText->startsWith("Day 8 / 30"));
    restartProgram(7);
    EXPECT_EQ(weekOfPlan(), "3") << "when it starts";
    companion().projects().addProject({.title = "Other"});
    sleep(7);
    stage.projects().selectProject(project.id);
    begin();
    EXPECT_EQ(weekOfPlan(), "4") << "when a talk begins";
    end();

    auto& challenges = companion().memory().challenges;
    challenges.pause(*project.sourceSlug);
    begin();
    EXPECT_EQ(challenges.record(*project.sourceSlug)->status, ChallengeStatus::Paused);
}

TEST_F(NextSessionTest, WhoIsBehindCanGoBackToAnEarlierWeekForTheDay)
{
    companion().guidedProjects().startChallengeFromURL(
        QUrl("quillfern://challenges/vibe-code-launch-saas"));
    ASSERT_TRUE(stage.runUntil([&] { return stage.status() == Status::Connected; }));
    end();
    const QString id = *atWork().sourceSlug;
    const auto weeks = companion().memory().challenges.record(id)->milestones;
    const auto& first = weeks[0].checkpoints;
    const auto partAtHand = [&] {
        const auto seen = companion().memory().atWork.plan().value().tasks;
        EXPECT_EQ(stage.shown().plan.planTasks, seen);
        for (const auto& week : weeks)
            for (const auto& part : week.checkpoints)
                if (std::ranges::equal(
                        seen, part.steps, {}, &GeminiLiveTodoTask::labelText, &ChallengeStep::text))
                    return part.id;
        return QString();
    };
    const auto ask = [&](const Json& update) {
        Json arguments = update;
        arguments["challengeID"] = toJson(id);
        const Json answer = answerToolCall(
            LiveTool::UpdateChallengeProgress, arguments, stage.model(), stage.clock.now());
        stage.run(1s);
        return fromJson<QString>(answer.at("result"));
    };
    sleep(7);
    begin();
    EXPECT_EQ(ask({{"completedCheckpointIDs", {toJson(first[0].id)}}}), "ok");
    const struct {
        Json update;
        QString result;
        QString part;
    } cases[] = {
        {{{"activeMilestoneNumber", 1}}, "ok", first[1].id},
        {{{"activeCheckpointID", toJson(first[1].id)}}, "ok", first[1].id},
        {{{"activeCheckpointID", toJson(first[0].id)}}, "error", weeks[1].checkpoints[0].id},
        {{{"activeCheckpointID", "invented"}}, "error", weeks[1].checkpoints[0].id},
        {{{"activeMilestoneNumber", 9}}, "error", weeks[1].checkpoints[0].id},
    };
    for (const auto& [update, result, part] : cases) {
        SCOPED_TRACE(update.dump());
        const auto day = companion().memory().challenges.activeChallenge()->currentDay;
        EXPECT_EQ(partAtHand(), weeks[1].checkpoints[0].id);
        EXPECT_EQ(ask(update), result);
        EXPECT_EQ(partAtHand(), part);
        EXPECT_EQ(ask({{"phaseInsight", "Well done"}, {"currentDay", day}}), "ok");
        EXPECT_EQ(partAtHand(), part);
        end();
        restartProgram(0); // or another computer
        begin();
        EXPECT_EQ(partAtHand(), part) << "at the next start";
        end();
        sleep(1);
        begin();
    }
}

TEST_F(NextSessionTest, ANewWeekOfAChallengeIsNobodysWork)
{
    companion().guidedProjects().startChallengeFromURL(
        QUrl("quillfern://challenges/vibe-code-launch-saas"));
    ASSERT_TRUE(stage.runUntil([&] { return stage.status() == Status::Connected; }));
    const QuillfernProject project = atWork();
    const auto weeks = companion().memory().challenges.record(*project.sourceSlug)->milestones;
    const auto isDone = [&](const QString& title) {
        return std::ranges::any_of(stage.projects().planItemsForProject(project.id),
            [&](const auto& item) { return item.title == title && isComplete(item.status); });
    };
    const auto told = [&] {
        QStringList told;
        for (const auto& message : stage.projects().messages())
            if (message.kind == QuillfernProjectMessageKind::PlanUpdate)
                told += message.text.section('\n', 0, 0);
        return told;
    };
    const auto storedPlans = [&] {
        return std::ranges::count(
            gate.requests, "project-plan/update", &ServiceGate::Request::route);
    };
    talk("Let us begin");
    end();
    sleep(1);
    begin(companion().projects().addProject({.title = "Website"}));
    talk("About the website");
    end();
    restartProgram(1);

    const auto storedBefore = storedPlans();
    const auto expectNoWork = [&] {
        stage.run(1s);
        EXPECT_EQ(told(), QStringList());
        EXPECT_EQ(storedPlans(), storedBefore);
        EXPECT_EQ(stage.projects().activeProjects()[0].title, "Website");
    };
    sleep(7);
    EXPECT_TRUE(isDone(weeks[0].title));
    expectNoWork();
    for (const int nights : {7, 0}) {
        restartProgram(nights);
        EXPECT_EQ(atWork().title, "Website");
        expectNoWork();
    }
    auto& challenges = companion().memory().challenges;
    auto record = *challenges.record(*project.sourceSlug);
    const auto& steps = weeks[3].checkpoints[0].steps;
    record.completedStepIDs.insert(steps[0].id);
    record.updatedAt = atWork().updatedAt.addSecs(-60);
    challenges.applySyncReply(record);
    EXPECT_TRUE(isDone(steps[0].text)) << "on another computer";
    expectNoWork();

    challenges.updateProgressOf(
        record.id, {.challengeID = record.id, .completedStepIDs = {steps[1].id}});
    EXPECT_TRUE(isDone(steps[1].text));
    EXPECT_EQ(told(), QStringList("Checked off: " + steps[1].text));
    EXPECT_TRUE(stage.runUntil([&] { return storedPlans() == storedBefore + 1; }));
    EXPECT_EQ(stage.projects().activeProjects()[0].id, project.id);
    challenges.updateProgressOf(
        record.id, {.challengeID = record.id, .completedMilestoneReflections = {{4, "Good"}}});
    EXPECT_EQ(told().last(), "Checked off: " + weeks[3].title) << "a whole week, ahead of its days";

    challenges.startChallenge(
        ChallengeRecord::starting("piano", "Piano", 30, {}, stage.clock.now()));
    const auto toldBefore = told();
    sleep(7);
    stage.projects().selectProject(project.id);
    begin();
    EXPECT_TRUE(isDone(weeks[2].title));
    EXPECT_EQ(told(), toldBefore) << "taken up again in another week";
}

}
