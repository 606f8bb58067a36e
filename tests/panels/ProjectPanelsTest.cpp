#include "bar/control/AdaptiveBarAnswers.h"
#include "challenges/ChallengeCurriculumLibrary.h"
#include "panels/ChallengePanelManager.h"
#include "panels/HistoryPanelManager.h"
#include "panels/StartProjectPanelManager.h"
#include "panels/StartProjectRequests.h"
#include "projects/ProjectContext.h"
#include "service/Service.h"
#include "support/DesktopInput.h"
#include "support/PanelStage.h"
#include "support/SamplePanel.h"

#include <QApplication>

using namespace std::chrono_literals;

namespace {

// The panels of a program at the local service. Actions come from their pages.
class ProjectPanelsTest : public testing::Test {
protected:
    std::unique_ptr<PanelStage> program()
    {
        auto stage = std::make_unique<PanelStage>(
            service.signIn().newSession("developer@quillfern.example"), address);
        EXPECT_TRUE(
            waitUntil([&] { return !stage->companion->storage().bootstrap().isLoading(); }));
        return stage;
    }
    static void finish(PanelStage& stage)
    {
        runTask([&](std::stop_token stop) { return stage.companion->finish(stop); });
    }

    // Null where there is no such window.
    static WebPanelWindow* panel(const QString& surface)
    {
        for (QWidget* window : QApplication::topLevelWidgets()) {
            auto* panel = dynamic_cast<WebPanelWindow*>(window);
            if (panel
                && panel->host().webView().page()->requestedUrl().query() == "surface=" + surface)
                return panel;
        }
        return nullptr;
    }
    static bool isVisible(const QString& surface)
    {
        return panel(surface) && panel(surface)->isVisible();
    }
    static WebPanelHost& loaded(const QString& surface)
    {
        WebPanelHost& host = panel(surface)->host();
        EXPECT_TRUE(waitForPage(host, "document.querySelector('.panel')"));
        return host;
    }

    static void post(WebPanelHost& host, const QString& type, const Json& payload = Json::object())
    {
        const Json message = {{"type", toJson(type)}, {"payload", payload}};
        host.webView().page()->runJavaScript(
            "answer = undefined; webkit.messageHandlers.quillfern.postMessage("
            + QString::fromStdString(message.dump())
            + ").then((value) => (answer = JSON.stringify(value)), ({message}) => (answer = "
              "message))");
    }
    static Json answer(WebPanelHost& host)
    {
        EXPECT_TRUE(waitForPage(host, "window.answer"));
        return Json::parse(evaluate(host, "answer").toString().toStdString(), nullptr, false);
    }
    static Json ask(WebPanelHost& host, const QString& type, const Json& payload = Json::object())
    {
        post(host, type, payload);
        return answer(host);
    }

    // Takes as long as the rest of one that has begun already.
    void waitForAnotherPlan(PanelStage& stage)
    {
        runTask([&](std::stop_token stop) {
            return stage.companion->planning().requestProjectPlan(
                planGoalIn(goal), [](ProjectPlanPhase) { }, stop);
        });
    }

    const Json goal = {{"goal", "Build a small blog"}, {"background", "Nothing yet"}};
    Service service{":memory:"};
    const QUrl address{QString("http://127.0.0.1:%1").arg(service.listen(0))};
};

Json withID(QUuid id) { return {{"id", toJson(id)}}; }

}

TEST_F(ProjectPanelsTest, ResumeGoesOnInItsOwnProject)
{
    enum class Meanwhile { Nothing, SelectsAnother, DeletesIt };
    const auto first = program();
    QUuid projects[3];
    for (QUuid& id : projects)
        id = first->companion->projects().addProject({.title = "Project"}).projectID;
    finish(*first);

    for (const auto meanwhile :
        {Meanwhile::Nothing, Meanwhile::SelectsAnother, Meanwhile::DeletesIt}) {
        const auto stage = program();
        auto& store = stage->projects();
        HistoryPanelManager history(stage->panelServices());
        history.show(HistoryPanelTab::Projects);
        WebPanelHost& host = loaded("history");

        const Promise<bool> clicked;
        service.http().route("POST", "/functions/v1/quillfern-api/project-messages/list",
            [clicked](ServiceRequest, std::stop_token stop) -> Task<ServiceReply> {
                co_await clicked.result(stop);
                co_return ServiceReply::json({{"messages", Json::array()}});
            });
        ask(host, "history/resumeProject", withID(projects[0]));
        EXPECT_TRUE(waitUntil([&] { return store.selectedProjectID() == projects[0]; }));
        if (meanwhile == Meanwhile::SelectsAnother) {
            ask(host, "history/selectProject", withID(projects[1]));
            EXPECT_EQ(store.selectedProjectID(), projects[1]);
        } else if (meanwhile == Meanwhile::DeletesIt) {
            ask(host, "history/deleteProject", withID(projects[0]));
        }
        clicked.resolve(true);
        if (meanwhile == Meanwhile::DeletesIt) {
            int turns = 0;
            stage->runUntil([&] { return ++turns > 200 || stage->openClients > 0; });
            EXPECT_EQ(stage->openClients, 0);
            EXPECT_TRUE(isVisible("history"));
            continue;
        }
        EXPECT_TRUE(
            stage->runUntil([&] { return stage->status() == GeminiLiveSessionStatus::Connected; }));
        EXPECT_EQ(store.selectedProjectID(), projects[0]);
        EXPECT_EQ(store.liveRuns().front().projectID, projects[0]);
        EXPECT_FALSE(isVisible("history"));
    }
}

TEST_F(ProjectPanelsTest, TheHistoryIsWholeOnASmallScreen)
{
    const TwoScreens desktop;
    movePointer({100, 100});
    const auto stage = program();
    HistoryPanelManager history(stage->panelServices());
    history.show(HistoryPanelTab::Projects);
    WebPanelHost& host = loaded("history");
    const auto fills = [&](QSize size) {
        return waitForPage(host,
            QString("(({offsetWidth: w, offsetHeight: h}) => w === %1 && h === %2)"
                    "(document.querySelector('.panel'))")
                .arg(size.width())
                .arg(size.height()));
    };
    EXPECT_TRUE(fills({640, 620}));
    panel("history")->setPanelGeometry({0, 0, 640, 560}); // as on a lower screen
    EXPECT_TRUE(fills({640, 560}));
}

TEST_F(ProjectPanelsTest, ASlowResumeTakesOverNoTalkThatHasBegunSince)
{
    const auto stage = program();
    CompanionManager& companion = *stage->companion;
    const auto blog = companion.projects().addProject({.title = "Blog"});
    ProjectChoice choice(companion, stage->clock);
    bool areLoaded = false;
    const Observation loading =
        stage->projects().messages.observeChanges([&](const auto&) { areLoaded = true; });
    choice.resumeProject(blog.projectID);
    stage->run(); // it waits for the project's messages
    companion.startQuickLiveMode();
    ASSERT_TRUE(waitUntil([&] { return areLoaded; }));
    stage->run();
    EXPECT_EQ(stage->status(), GeminiLiveSessionStatus::Connected);
    EXPECT_FALSE(companion.memory().atWork.is(blog.projectID));
}

TEST_F(ProjectPanelsTest, NewsLeaveAReaderInPlace)
{
    const auto stage = program();
    for (int number = 1; number <= 40; ++number)
        stage->companion->projects().addProject({.title = "Project " + QString::number(number)});
    const auto other = program();
    stage->run(std::chrono::hours(8));
    HistoryPanelManager history(stage->panelServices());
    history.show(HistoryPanelTab::Projects);
    WebPanelHost& host = loaded("history");
    const char* const place = R"([document.querySelector('[name=title]')?.value,
        document.querySelector('.long-list').scrollTop, document.activeElement.name,
        document.querySelector('[role=option][aria-selected=true]').textContent].join())";
    evaluate(host, R"(
        document.querySelector('article [aria-label=Rename]').click();
        setTimeout(() => {
            const field = document.querySelector('[name=title]');
            field.focus();
            field.value = 'My new';
            field.dispatchEvent(new Event('input', {bubbles: true}));
            document.querySelector('.long-list').scrollTop = 300;
        }, 100); 0)");
    ASSERT_TRUE(waitForPage(host, QString(place) + ".startsWith('My new,300,title,Project 40')"));

    other->run(std::chrono::hours(8));
    other->companion->projects().addProject({.title = "News"});
    finish(*other);
    stage->companion->storage().refresh();
    EXPECT_TRUE(
        waitForPage(host, "document.querySelector('[role=status]').textContent.includes(41)"));
    EXPECT_TRUE(evaluate(host, place).toString().startsWith("My new,300,title,Project 40"))
        << evaluate(host, place).toString().toStdString();

    stage->companion->projects().addProject({.title = "Plan"}); // the current one from now on
    EXPECT_TRUE(
        waitForPage(host, "document.querySelector('[role=status]').textContent.includes(42)"));
    EXPECT_TRUE(evaluate(host, place).toString().startsWith("My new,300,title,Project 40"))
        << evaluate(host, place).toString().toStdString();
    evaluate(host, "document.querySelector('[name=title]').form.requestSubmit(); 0");
    EXPECT_TRUE(waitForPage(host, QString(place) + ".includes(',Plan')")) << "once it has its name";
}

TEST_F(ProjectPanelsTest, TheHistoryStaysWhereItWasReadUntilThereIsOtherWork)
{
    const auto stage = program();
    CompanionProjects& projects = stage->companion->projects();
    for (int number = 1; number <= 20; ++number)
        projects.addProject({.title = "Project " + QString::number(number)});
    for (const char* title : {"Old", "Website"}) projects.addProject({.title = title});
    HistoryPanelManager history(stage->panelServices());
    history.show(HistoryPanelTab::Projects);
    WebPanelHost& host = loaded("history");
    const auto shows = [&](const QString& title) {
        return waitForPage(host, "document.querySelector('h2').textContent === '" + title + "'");
    };
    const auto read = [&](const QString& title) {
        evaluate(host,
            "Array.from(document.querySelectorAll('[role=option]')).find((each) => "
            "each.textContent.startsWith('"
                + title + "')).click()");
        EXPECT_TRUE(shows(title));
        ask(host, "history/close");
    };
    const auto opensAt = [&](const QString& title) {
        history.show(HistoryPanelTab::Projects);
        return shows(title);
    };
    read("Old");
    EXPECT_TRUE(opensAt("Old"));
    ask(host, "history/close");
    const auto talk = projects.addProject({.title = "Talk"}, PlanItems(30, {.title = "Step"}));
    stage->companion->memory().atWork.beginSession(talk, stage->clock.now());
    EXPECT_TRUE(opensAt("Talk"));

    read("Old");
    EXPECT_TRUE(opensAt("Old")) << "while they talk about something else";
    ask(host, "history/close");
    projects.renameProject(talk.projectID, "New talk");
    EXPECT_TRUE(opensAt("New talk"));

    const QString places = "document.querySelectorAll('.long-list, .details')";
    const auto areScrolled = [&](const char* distance) {
        return waitForPage(host,
            "Array.from(" + places + ").every(({scrollTop}) => scrollTop === " + distance + ")");
    };
    evaluate(host, places + ".forEach((each) => (each.scrollTop = 100))");
    ask(host, "history/close");
    EXPECT_TRUE(opensAt("New talk"));
    EXPECT_TRUE(areScrolled("100"));
    ask(host, "history/close");
    projects.renameProject(talk.projectID, "Newest talk");
    EXPECT_TRUE(opensAt("Newest talk"));
    EXPECT_TRUE(areScrolled("0"));

    evaluate(host, "document.querySelector('article [aria-label=Rename]').click()");
    const QString name = "document.querySelector('[name=title]')";
    EXPECT_TRUE(waitForPage(host, name));
    evaluate(host,
        name + ".value = 'Half'; " + name + ".dispatchEvent(new Event('input', {bubbles: true}))");
    ask(host, "history/close");
    projects.renameProject(talk.projectID, "Last talk");
    history.show(HistoryPanelTab::Projects);
    EXPECT_TRUE(
        waitForPage(host, "document.querySelector('[role=option] [title]').title === 'Last talk'"));
    EXPECT_TRUE(waitForPage(host, name + ".value === 'Half'"));
}

TEST_F(ProjectPanelsTest, ADoubleClickStartsOneSession)
{
    const auto stage = program();
    stage->companion->projects().addProject({.title = "Blog"});
    HistoryPanelManager history(stage->panelServices());
    history.show(HistoryPanelTab::Projects);
    WebPanelHost& host = loaded("history");
    evaluate(host, "clicks = 0; addEventListener('click', () => ++clicks); 0");
    const QPoint button = pointOf(host, "document.querySelectorAll('article .actions button')[1]");
    pressAt(panel("history")->pos() + button, {"click", "--repeat", "2", "1"});
    EXPECT_TRUE(waitForPage(host, "clicks === 2"));
    ask(host, "ready");
    EXPECT_EQ(stage->projects().sessions().size(), 2) << "the project's first one, and the new one";
}

TEST_F(ProjectPanelsTest, TheHistoryFollowsWhatItShows)
{
    const auto stage = program();
    auto& companion = *stage->companion;
    const QUuid project = companion.projects().addProject({.title = "Blog"}).projectID;
    HistoryPanelManager history(stage->panelServices());
    history.show(HistoryPanelTab::SessionHistory);
    WebPanelHost& host = loaded("history");
    evaluate(host, R"(
        latest = null;
        const receive = __quillfern.receive;
        __quillfern.receive = (message) => { latest = message.payload; receive(message); }; 0)");
    const auto shows = [&](const char* condition) { return waitForPage(host, condition); };

    ask(host, "history/renameProject", {{"id", toJson(project)}, {"title", "  My \n new   blog "}});
    EXPECT_TRUE(shows("latest?.projects.entries[0].titleText === 'My new blog'"));
    EXPECT_TRUE(shows("latest.selectedTab === 'sessionHistory'"));
    ask(host, "history/renameProject", {{"id", toJson(project)}, {"title", "  "}});
    ask(host, "history/renameProject", {{"id", "x"}, {"title", "Other"}});
    EXPECT_EQ(stage->projects().project(project)->title, "My new blog");

    GeminiLiveSessionHistoryEntry entry{.id = QUuid::createUuid(), .startedAt = stage->clock.now()};
    entry.transcriptEntries = {{.id = 1, .text = "Hello"}};
    companion.recorder().handleSessionHistoryEntry(entry);
    EXPECT_TRUE(shows("latest.sessions.entries[0]?.transcriptText === 'You: Hello'"));
    ask(host, "history/clearSessionHistory");
    EXPECT_EQ(companion.memory().sessionHistory.entries().size(), 1) << "not in developer mode";
    stage->account->setDeveloperModeEnabled(true);
    EXPECT_TRUE(shows("latest.sessions.canClear && latest.projects.canClear"));
    ask(host, "history/clearSessionHistory");
    EXPECT_TRUE(shows("latest.sessions.entries.length === 0"));

    ask(host, "history/close");
    EXPECT_FALSE(isVisible("history"));
    EXPECT_EQ(&loaded("history"), &host);
    // The next user never sees this page.
    companion.signOut();
    EXPECT_TRUE(waitUntil([&] { return !panel("history"); }));
    history.show(HistoryPanelTab::Projects);
    loaded("history");
}

TEST_F(ProjectPanelsTest, WhoCameFromTheBarFindsItThereAgain)
{
    const auto stage = program();
    AdaptiveBarManager& bar = stage->companion->bar();
    HistoryPanelManager history(stage->panelServices());
    QObject::connect(&stage->notifications, &Notifications::quillfernShowHistoryPanel,
        [&](HistoryPanelTab tab) { history.show(tab); });
    stage->companion->liveMode().showAdaptiveBar();
    const std::function<void()> ways[] = {
        [&] { ask(loaded("history"), "history/close"); },
        [&] { panel("history")->close(); }, // as the window manager does
        [&] { ask(loaded("history"), "history/startProject"); },
    };
    for (const auto& close : ways) {
        bar.openProjectHistory();
        EXPECT_TRUE(isVisible("history"));
        EXPECT_FALSE(stage->shown().position.isVisible);
        close();
        EXPECT_FALSE(isVisible("history"));
        EXPECT_TRUE(stage->shown().position.isVisible);
    }
    bar.openProjectHistory();
    stage->companion->liveMode().showAdaptiveBar(); // from the tray
    bar.closeFromSideControl();
    ask(loaded("history"), "history/close");
    EXPECT_FALSE(stage->shown().position.isVisible) << "the user has closed it";
}

TEST_F(ProjectPanelsTest, ATaskIsGoneOnWithInTheBar)
{
    const auto stage = program();
    CompanionManager& companion = *stage->companion;
    const auto addPlan = [&](const QString& title) {
        return companion.projects().addProject({.title = title},
            {{.id = QUuid::createUuid(),
                .title = title + "'s step",
                .status = QuillfernProjectPlanItemStatus::Active,
                .createdAt = stage->clock.now(),
                .updatedAt = stage->clock.now()}});
    };
    const QUuid thread = addPlan("Invoices").sessionID;
    for (const int second : {1, 2})
        companion.memory().screenQuestions.add({.id = QUuid::createUuid(),
            .workThreadID = thread,
            .askedAt = stage->clock.now().addSecs(second),
            .questionText = "Which one?",
            .answerText = QString("Answer %1").arg(second)});
    addPlan("Blog");
    stage->run();
    HistoryPanelManager history(stage->panelServices());
    history.show(HistoryPanelTab::TaskHistory);
    WebPanelHost& host = loaded("history");

    ask(host, "history/continueScreenQuestionThread", withID(thread));
    stage->run();
    EXPECT_FALSE(isVisible("history")) << "the bar has the answer";
    EXPECT_EQ(newestAnswer(stage->shown())->text, "Answer 2");
    EXPECT_EQ(stage->shown().content.mode, AdaptiveBarMode::RichCard);
    EXPECT_EQ(stage->shown().content.selectedSurface, AdaptiveBarSurfaceTab::Transcript);

    ask(host, "history/startScreenQuestionThread");
    stage->run();
    EXPECT_TRUE(showsMinimizedTextPromptAffordance(stage->shown())) << "nothing else is there";
    EXPECT_TRUE(showsMinimizedTextPrompt(stage->shown()));
}

TEST_F(ProjectPanelsTest, APlanIsAppliedOnlyWhileItsPanelIsOpen)
{
    const auto stage = program();
    StartProjectPanelManager startProject(stage->panelServices());
    const auto open = [&]() -> WebPanelHost& {
        startProject.show();
        WebPanelHost& host = loaded("start-project");
        evaluate(host, R"(
            phases = [];
            const receive = __quillfern.receive;
            __quillfern.receive = ({type, payload}) => phases.push(type + ' ' + payload.phase); 0)");
        return host;
    };

    WebPanelHost& first = open();
    EXPECT_EQ(ask(first, "intakeTurn",
                  {{"turns", Json::array({{{"role", "user"}, {"text", "A blog for my photos"}}})}})
                  .value("kind", ""),
        "collect");
    // It is closed as soon as the planner is at work.
    evaluate(first, R"(
        __quillfern.receive = ({payload}) => payload.phase === 'extracting'
            && webkit.messageHandlers.quillfern.postMessage({type: 'close', payload: {}}); 0)");
    post(first, "generatePlan", goal);
    EXPECT_TRUE(waitUntil([&] { return !panel("start-project"); }));
    waitForAnotherPlan(*stage);
    EXPECT_TRUE(stage->projects().projects().empty());

    WebPanelHost& host = open();
    struct {
        Json change;
        const char* message;
    } const failures[] = {
        {{{"resultKind", "answer"}}, "I couldn’t apply the generated answer."},
        {{{"background", " "}}, "Describe your starting point."},
    };
    for (const auto& [change, message] : failures) {
        Json request = goal;
        request.update(change);
        EXPECT_EQ(
            ask(host, "generatePlan", request), (Json{{"kind", "error"}, {"message", message}}));
    }
    EXPECT_EQ(ask(host, "generatePlan", {{"goal", "Blog"}, {"background", "Nothing"}})["kind"],
        "clarify");
    EXPECT_TRUE(stage->projects().projects().empty());

    for (const char* kind : {"guided_project", "challenge"}) {
        Json request = goal;
        request.update({{"resultKind", kind}, {"constraints", "No nuts\nIn May"}});
        const Json applied = ask(host, "generatePlan", request);
        EXPECT_EQ(applied["kind"], "applied");
        EXPECT_EQ(applied["appliedKind"], kind);
        const auto project = *stage->projects().selectedProject();
        EXPECT_EQ(applied["title"], toJson(project.title));
        const QString day = stage->clock.now().toLocalTime().date().toString(Qt::ISODate);
        EXPECT_TRUE(workingSummary(project).contains(day + ": No nuts; " + day + ": In May"));
    }

    post(host, "generatePlan", goal);
    evaluate(host, "phases = []");
    EXPECT_TRUE(waitForPage(host, "phases.length"));
    stage->companion->signOut();
    EXPECT_TRUE(waitUntil([&] { return !panel("start-project"); }));
}

TEST_F(ProjectPanelsTest, ATalkAboutAProjectOutlastsEscapeAndACanceledPlan)
{
    const auto stage = program();
    StartProjectPanelManager startProject(stage->panelServices());
    startProject.show();
    WebPanelHost& host = loaded("start-project");
    evaluate(host, R"(
        write = (words) => {
            const field = document.querySelector('textarea');
            field.value = words;
            field.dispatchEvent(new InputEvent('input', {bubbles: true}));
        };
        writePlan = () => document.querySelector('.so-far .main').click();
        closesByEscape = () => {
            const program = webkit.messageHandlers.quillfern;
            const {postMessage} = program;
            let isClosed = false;
            program.postMessage = ({type}) => (isClosed = type === 'close');
            dispatchEvent(new KeyboardEvent('keydown', {key: 'Escape'}));
            program.postMessage = postMessage;
            return isClosed;
        }; 0)");
    const auto has = [&](const char* words) {
        return waitForPage(host, QString("document.body.innerText.includes('%1')").arg(words));
    };
    const auto send = [&](const char* words) {
        evaluate(host, QString("write('%1')").arg(words));
        EXPECT_TRUE(waitForPage(host, "!document.querySelector('[type=submit]').disabled"));
        EXPECT_EQ(evaluate(host, "closesByEscape()"), false);
        evaluate(host, "document.querySelector('form').requestSubmit()");
    };
    EXPECT_EQ(evaluate(host, "closesByEscape()"), true) << "nothing would be lost";
    send("Build a small blog");
    EXPECT_TRUE(has("Where do you start from?"));
    EXPECT_EQ(evaluate(host, "closesByEscape()"), false) << "what was said";
    send("From zero");
    EXPECT_TRUE(has("How much time"));
    EXPECT_TRUE(has("From zero"));
    send("A week");
    EXPECT_TRUE(has("I can plan it now"));

    evaluate(host, R"(
        write('In French, too');
        const receive = __quillfern.receive;
        __quillfern.receive = () => {
            __quillfern.receive = receive;
            document.querySelector('.foot .button').click(); // "Cancel"
            isCanceled = true;
        };
        isCanceled = false;
        setTimeout(writePlan, 100); 0)");
    EXPECT_TRUE(waitForPage(host, "isCanceled"));
    EXPECT_TRUE(has("I can plan it now"));
    EXPECT_EQ(evaluate(host, "document.querySelector('textarea').value"), "In French, too");
    waitForAnotherPlan(*stage);
    EXPECT_TRUE(stage->projects().projects().empty());

    evaluate(host, "writePlan()");
    EXPECT_TRUE(has("Your plan has"));
    ASSERT_EQ(stage->projects().projects().size(), 1);
    const auto instructions = sessionInstructions(stage->projects().projects().front()).text;
    EXPECT_TRUE(instructions.contains("In French, too")) << instructions.toStdString();
}

TEST_F(ProjectPanelsTest, AsksBeforeATalkAboutAProjectIsThrownAway)
{
    const auto stage = program();
    StartProjectPanelManager startProject(stage->panelServices());
    startProject.show();
    WebPanelHost& host = loaded("start-project");
    const auto click = [&](const char* element) {
        const QString found = QString("document.querySelector('%1')").arg(element);
        EXPECT_TRUE(waitForPage(host, found)) << element;
        clickAt(panel("start-project")->pos() + pointOf(host, found));
    };
    click("textarea");
    input({"type", "A blog"});
    EXPECT_TRUE(waitForPage(host, "document.querySelector('textarea').value === 'A blog'"));
    click(".head .tool:last-child");
    click(".head [data-safe]");
    EXPECT_TRUE(waitForPage(host, "document.activeElement.matches('textarea')"));
    input({"type", " of mine"});
    EXPECT_TRUE(waitForPage(host, "document.querySelector('textarea').value === 'A blog of mine'"));
    click(".head .tool:last-child");
    click(".head .ends");
    EXPECT_TRUE(waitUntil([] { return !panel("start-project"); }));

    startProject.show();
    clickAt(panel("start-project")->pos()
        + pointOf(loaded("start-project"), "document.querySelector('.head .tool:last-child')"));
    EXPECT_TRUE(waitUntil([] { return !panel("start-project"); })) << "nothing would be lost";
}

TEST_F(ProjectPanelsTest, ATalkAboutAProjectIsOfWhoHasSignedIn)
{
    const auto stage = program();
    StartProjectPanelManager startProject(stage->panelServices());
    startProject.show();
    stage->account->signOut("It has ended", BetaAccessManager::Email::Keep);
    EXPECT_TRUE(panel("start-project")) << "they sign in again and go on";
    stage->signIn(service.signIn().newSession("developer@quillfern.example"));
    EXPECT_TRUE(panel("start-project"));
    stage->companion->signOut();
    EXPECT_TRUE(waitUntil([] { return !panel("start-project"); }));

    stage->signIn(service.signIn().newSession("developer@quillfern.example"));
    startProject.show();
    stage->account->signOut("It has ended", BetaAccessManager::Email::Keep);
    stage->signIn(service.signIn().newSession("bob@example.org"));
    EXPECT_TRUE(waitUntil([] { return !panel("start-project"); })) << "it isn't theirs";
}

TEST_F(ProjectPanelsTest, ChallengesThatAreStillToComeAreNotDenied)
{
    service.http().addRule({.path = "challenge/list", .times = 1000, .status = 503});
    PanelStage stage(service.signIn().newSession("developer@quillfern.example"), address);
    ChallengePanelManager manager(stage.panelServices());
    manager.show();
    EXPECT_TRUE(
        waitForPage(loaded("challenge"), "document.body.innerText.includes('Still loading')"));
}

TEST_F(ProjectPanelsTest, ChallengesArePausedAndGoneOnWith)
{
    const auto stage = program();
    auto& challenges = stage->companion->memory().challenges;
    const QString id = ChallengeCurriculumLibrary::templateSlugs().front();
    challenges.startChallenge(*ChallengeCurriculumLibrary::record(id, stage->clock.now()));
    ChallengePanelManager manager(stage->panelServices());
    manager.show();
    WebPanelHost& host = loaded("challenge");
    const auto status = [&] { return challenges.record(id)->status; };

    ask(host, "challenge/pause", {{"id", 5}});
    EXPECT_EQ(status(), ChallengeStatus::Active);
    ask(host, "challenge/pause", {{"id", toJson(id)}});
    EXPECT_EQ(status(), ChallengeStatus::Paused);
    EXPECT_TRUE(waitForPage(host, "document.body.innerText.includes('Paused')"));
    ask(host, "challenge/archive", {{"id", toJson(id)}});
    ask(host, "challenge/restore", {{"id", toJson(id)}});
    ask(host, "challenge/resume", {{"id", toJson(id)}});
    EXPECT_EQ(status(), ChallengeStatus::Active);
    EXPECT_TRUE(challenges.isCurrentChallenge(id));
    ask(host, "close");
    EXPECT_FALSE(isVisible("challenge"));
    stage->companion->signOut(); // the next user never sees this page
    EXPECT_TRUE(waitUntil([] { return !panel("challenge"); }));
}
