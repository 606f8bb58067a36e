#include "WorkFixture.h"
#include "projects/ProjectContext.h"

#include <gmock/gmock.h>

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {

// Who has pressed "Start Session" may still mean what they worked on before.
class EarlierWorkTest : public WorkFixture {
protected:
    void workOnDinner(const QString& steps = "Ask* Cook Serve")
    {
        companion().projects().deleteAllProjects();
        dinner = add("Birthday dinner", steps);
        sumUp("Buy candles");
    }
    // What is at work
    void sumUp(const QString& summary)
    {
        companion().projects().applyTurn(companion().memory().atWork.place(),
            {"Who comes?", "Ten people", QuillfernWorkingContextPatch{.summaryText = summary}, {},
                {}});
    }
    void pressStart()
    {
        stage->run(1s);
        companion().startQuickLiveMode();
        stage->run();
        ASSERT_EQ(stage->status(), GeminiLiveSessionStatus::Connected);
    }
    std::string told() { return stage->client->setup.sessionContextText.toStdString(); }
    std::string toldAfterNewConnection()
    {
        auto& session = companion().session();
        using enum GeminiResponseLanguagePreference;
        session.settings().setResponseLanguagePreference(
            session.state().responseLanguagePreference() == English ? TraditionalChineseTaiwan
                                                                    : English);
        stage->run();
        return told();
    }

    QuillfernProjectSelection dinner;
};

TEST_F(EarlierWorkTest, IsToldUntilTheNewProjectHasAMemory)
{
    workOnDinner();
    const std::string day =
        stage->clock.now().toLocalTime().date().toString(Qt::ISODate).toStdString();
    runTask([&](std::stop_token stop) { return companion().finish(stop); });
    stage->run(24h);
    startProgram();
    pressStart();
    const auto isTold = AllOf(HasSubstr("\"Birthday dinner\", last on " + day),
        HasSubstr("Buy candles"),
        HasSubstr("Birthday dinner\n1. [done] Ask\n2. [pending current] Cook\n3. [pending] Serve"));
    EXPECT_THAT(told(), isTold);
    EXPECT_THAT(toldAfterNewConnection(), isTold);
    sumUp("Dig first");
    EXPECT_THAT(
        toldAfterNewConnection(), AllOf(HasSubstr("Dig first"), Not(HasSubstr("Buy candles"))));
}

TEST_F(EarlierWorkTest, OtherPlansAreToldInShortBesideOneAtWorkAndGoneBackTo)
{
    workOnDinner();
    resume(add("Blog", "Draft* Publish"));
    const auto isToldInShort = AllOf(HasSubstr("\"Birthday dinner\", last on"),
        HasSubstr("2. [pending current] Cook"), Not(HasSubstr("Buy candles")));
    EXPECT_THAT(told(), isToldInShort);
    EXPECT_THAT(toldAfterNewConnection(), isToldInShort);
    talk("Back to the dinner");
    show("Birthday dinner", "Ask* Cook* Serve");
    EXPECT_TRUE(companion().memory().atWork.is(dinner.projectID));
    EXPECT_THAT(toldAfterNewConnection(), HasSubstr("\"Blog\", last on"));
    companion().stopSession();
    expectPlans({{"Birthday dinner", "Ask* Cook* Serve"}, {"Blog", "Draft* Publish"}});
}

TEST_F(EarlierWorkTest, TheFirstListOfAGuideStaysItsOwn)
{
    workOnDinner();
    resume(companion().projects().addProject({.title = "Dinners",
        .sourceType = QuillfernProjectSourceType::GuidedTemplate,
        .sourceSlug = "dinners"}));
    show("Birthday dinner", "Ask Cook Serve");
    EXPECT_EQ(titleAtWork(), "Dinners");
    companion().stopSession();
    expectPlans({{"Birthday dinner", "Ask* Cook Serve"}, {"Dinners", "Ask Cook Serve"}});
}

TEST_F(EarlierWorkTest, FinishedPlansHideNoOpenOne)
{
    add("Garden", "Dig* Plant");
    for (const char* title : {"Party", "Trip", "Disk", "Song", "Video", "Attic"})
        add(title, "Ask* Book*");
    pressStart();
    EXPECT_THAT(told(), AllOf(HasSubstr("Garden"), HasSubstr("Attic"), Not(HasSubstr("Party"))));
}

TEST_F(EarlierWorkTest, IsToldBesideAQuestionThatCameBetween)
{
    workOnDinner();
    add("Disk error");
    sumUp("The disk is full");
    pressStart();
    EXPECT_THAT(told(),
        AllOf(HasSubstr("\"Disk error\", last on"), HasSubstr("The disk is full"),
            HasSubstr("\"Birthday dinner\", last on"), HasSubstr("Buy candles")));
    show("Birthday dinner", "Ask* Cook Serve");
    expectPlans({{"Birthday dinner", "Ask* Cook Serve"}, {"Disk error", ""}});
}

TEST_F(EarlierWorkTest, IsToldBehindALongAnswerWhichComesAlong)
{
    gate.answeredRoutes["quillfern-api/project-plan"] =
        R"({"mode": "answer", "model": "model", "answer_text": "The small one."})";
    for (const bool isAnsweredLater : {false, true}) {
        SCOPED_TRACE(isAnsweredLater);
        workOnDinner();
        pressStart();
        talk("Compare two databases");
        if (isAnsweredLater) gate.heldRoute = "quillfern-api/project-plan";
        stage->model().onToolCall(GeminiLiveDeepThinkingRequest{
            .id = QUuid::createUuid(), .questionText = "Which database?"});
        const auto isAnswered = [&] {
            return !stage->client->texts.filter("Which database?").empty();
        };
        if (!isAnsweredLater) ASSERT_TRUE(stage->runUntil(isAnswered));
        stage->model().onError(QuillfernLiveClientError("Connection lost (code: 1006)"));
        stage->run(13s);
        EXPECT_THAT(told(), HasSubstr("\"Birthday dinner\", last on"));
        if (!isAnsweredLater) EXPECT_THAT(told(), HasSubstr("The small one."));
        talk("Let us go on with the dinner");
        show("Birthday dinner", "Ask* Cook Serve");
        EXPECT_TRUE(companion().memory().atWork.is(dinner.projectID));
        if (isAnsweredLater) {
            gate.release();
            ASSERT_TRUE(stage->runUntil(isAnswered));
        }
        companion().stopSession();
        QStringList texts;
        for (const auto& message : stage->projects().messagesForSession(dinner.sessionID))
            if (message.kind != QuillfernProjectMessageKind::PlanUpdate) texts += message.text;
        QStringList expected{
            "Compare two databases", "Very well.", "Let us go on with the dinner", "Very well."};
        expected.insert(isAnsweredLater ? 4 : 2, "The small one.");
        EXPECT_EQ(texts.join('\n').toStdString(), expected.join('\n').toStdString());
        EXPECT_EQ(stage->projects().projects().size(), 1);
    }
}

TEST_F(EarlierWorkTest, IsToldWithItsDecisionsBesideALongSummary)
{
    workOnDinner("Ask* Cook Serve");
    sumUp("Buy candles. " + QString("Candles ").repeated(200));
    stage->projects().updateProject(dinner.projectID, [&](QuillfernProject& project) {
        project.context = withDecisions(
            project.context, {"No meat", QString("Ten guests ").repeated(30)}, QDate(2027, 1, 5));
    });
    add("Disk error");
    sumUp("The disk is full");
    pressStart();
    EXPECT_THAT(told(),
        AllOf(HasSubstr("The disk is full"), HasSubstr("Buy candles"), HasSubstr("No meat"),
            HasSubstr("Ten guests")));
}

TEST_F(EarlierWorkTest, AddsLittleToTheInstructions)
{
    QString steps;
    for (const char* step : {"a", "b", "c", "d", "e", "f", "g", "h", "i"})
        steps += QString(step).repeated(200) + ' ';
    for (const QString& plan : {steps.trimmed(), QString()}) {
        add(QString("Dinner").repeated(30), plan);
        sumUp(QString("Candles ").repeated(250));
    }
    pressStart();
    const QString context = stage->client->setup.sessionContextText;
    const auto added = context.size() - context.indexOf("This project is new");
    EXPECT_GT(added, 1700);
    EXPECT_LE(added, 1800);
    EXPECT_TRUE(context.contains("9. [pending] iii"));
}

TEST_F(EarlierWorkTest, TheLastSixPlansAreTold)
{
    for (const char* title :
        {"Garden", "Party", "Disk", "Trip", "Song", "Video", "Blog", "Attic"}) {
        add(title, title == QString("Disk") ? "" : "Ask* Book Pay");
        sumUp(QString(title) + " first");
    }
    pressStart();
    for (const char* title : {"Party", "Trip", "Song", "Video", "Blog", "Attic"})
        EXPECT_THAT(
            told(), HasSubstr(title + std::string(" first\n\n") + title + "\n1. [done] Ask"));
    EXPECT_THAT(told(),
        AllOf(HasSubstr("only the titles: \"Garden\""),
            Not(testing::AnyOf(HasSubstr("Garden first"), HasSubstr("Disk")))));

    // The talk may go on in each of them, and one that goes alike is known by its title.
    talk("Let us go on with the party");
    for (const auto& [title, steps] :
        {std::pair("Party", "Ask* Book* Pay"), {"Attic", "Ask* Book Pay"},
            {"Party", "Ask* Book* Pay*"}, {"Trip", "Ask* Book* Pay"}}) {
        show(title, steps);
        EXPECT_EQ(titleAtWork(), title);
        EXPECT_EQ(shownSteps(), steps);
    }
    companion().stopSession();
    expectPlans({{"Garden", "Ask* Book Pay"}, {"Party", "Ask* Book* Pay*"}, {"Disk", ""},
        {"Trip", "Ask* Book* Pay"}, {"Song", "Ask* Book Pay"}, {"Video", "Ask* Book Pay"},
        {"Blog", "Ask* Book Pay"}, {"Attic", "Ask* Book Pay"}});
}

TEST_F(EarlierWorkTest, OfTwoTripsTheOneThatIsNamedGoesOn)
{
    for (const auto& [title, other, shown] :
        {std::tuple("Trip to Vienna", "Trip to Graz", "Vienna trip"),
            {"Graz trip", "Vienna trip", "Trip to Graz"},
            {"Vienna to Salzburg", "Salzburg to Vienna", "Vienna to Salzburg"},
            {"Vienna–Salzburg", "Salzburg–Vienna", "Vienna–Salzburg"},
            {"Trip to Vienna", "Vienna trip", "Trip to Vienna"},
            {"Website for Ann", "Website for Ben", "Ann's website"},
            {"Leos Klassenfahrt", "Mias Klassenfahrt", "Klassenfahrt von Leo"},
            {"Website for Ann's bakery", "Website for Ben's garage", "Ann's bakery page"}}) {
        SCOPED_TRACE(title);
        companion().projects().deleteAllProjects();
        add(title, "Book Pack Leave");
        add(other, "Book Pack Leave");
        pressStart();
        show(shown, "Book* Pack Leave");
        companion().stopSession();
        EXPECT_EQ(plansIn(stage->projects()),
            (Plans{{title, "Book* Pack Leave"}, {other, "Book Pack Leave"}}));
    }
}

TEST_F(EarlierWorkTest, OfTwoTripsToOnePlaceTheOneThatIsCalledSoGoesOn)
{
    add("Trip to Vienna", "Book Pack Leave");
    add("Vienna trip", "Book Pack Leave");
    pressStart();
    show("Trip to Vienna", "Book* Pack Leave");
    show("Vienna trip", "Book Pack* Leave");
    show("Trip to Vienna", "Book* Pack Leave*");
    show("Vienna trip", "Book Pack* Leave");
    havePlanned(Json{{"question", "Shorter"}, {"plan", "Trip to Vienna"}},
        newPlan("Trip to Vienna", "Book* Eat Leave*"));
    letAnswerIn();
    EXPECT_EQ(plansIn(stage->projects()),
        (Plans{{"Trip to Vienna", "Book* Eat Leave*"}, {"Vienna trip", "Book Pack* Leave"}}));
}

// The planner reads the plan that the bar shows then.
TEST_F(EarlierWorkTest, APlanThatIsNamedIsTheOneThatChanges)
{
    const Plans before{{"Flat", "Look* Visit Sign"}, {"Dad's birthday", "Invite* Bake"}};
    const struct {
        const char* name;
        Json arguments;
        QuillfernWorkingPlanPatch answer;
        Plans plans;
        QString atWork;
    } cases[] = {
        {"another one", {{"plan", "Dad's birthday"}}, newPlan("Dad's party", "Invite* Bake Rent"),
            {{"Flat", "Look* Visit Sign"}, {"Dad's birthday", "Invite* Bake Rent"}},
            "Dad's birthday"},
        {"another one, of which steps go", {{"plan", "dad's birthday"}, {"planAction", "rewrite"}},
            newPlan("Dad's birthday", "Invite* Cook"),
            {{"Flat", "Look* Visit Sign"}, {"Dad's birthday", "Invite* Cook"}}, "Dad's birthday"},
        {"the one at work", {{"plan", "Flat"}}, newPlan("Flat", "Look* Sign"),
            {{"Flat", "Look* Sign"}, {"Dad's birthday", "Invite* Bake"}}, "Flat"},
        {"another one, whatever the answer calls it", {{"plan", "Dad's birthday"}},
            newPlan("Celebration", "Cook Dance"),
            {{"Flat", "Look* Visit Sign"}, {"Dad's birthday", "Invite* Cook Dance"}},
            "Dad's birthday"},
        {"none, and the answer has the title of another one", {{"planAction", "add_steps"}},
            newPlan("Birthday for dad", "Look* Visit Sign Bake"),
            {{"Flat", "Look* Visit Sign"}, {"Dad's birthday", "Invite* Bake"},
                {"Birthday for dad", "Look* Visit Sign Bake"}},
            "Birthday for dad"},
        {"a new one", {{"plan", "Garden"}, {"planAction", "create"}}, newPlan("Garden", "Dig Sow"),
            {{"Flat", "Look* Visit Sign"}, {"Dad's birthday", "Invite* Bake"},
                {"Garden", "Dig Sow"}},
            "Garden"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        companion().projects().deleteAllProjects();
        add("Dad's birthday", before.at("Dad's birthday"));
        resume(add("Flat", before.at("Flat")));
        Json arguments = each.arguments;
        arguments["question"] = each.name;
        havePlanned(arguments, each.answer);
        const auto asked = std::ranges::find(
            gate.requests, "quillfern-api/project-plan", &ServiceGate::Request::route);
        const bool isOther = each.atWork == "Dad's birthday";
        EXPECT_EQ(asked->body.contains("Bake"), isOther);
        EXPECT_EQ(asked->body.contains("Visit"), !isOther);
        EXPECT_EQ(shownSteps(), before.at(isOther ? "Dad's birthday" : "Flat"));
        letAnswerIn();
        EXPECT_EQ(titleAtWork(), each.atWork);
        companion().stopSession();
        EXPECT_EQ(plansIn(stage->projects()), each.plans);
    }
}

TEST_F(EarlierWorkTest, APlanThatNobodyKnowsIsNotChanged)
{
    const auto call = [this](const QString& plan) {
        return answerToolCall(LiveTool::DraftOrUpdatePlan,
            {{"question", "A page for cake orders"}, {"plan", toJson(plan)}}, stage->model(),
            stage->clock.now());
    };
    companion().projects().addProject({.title = "Printer does not print"},
        itemsOf(planOf("", "Clean Print").tasks, "Repair the printer", stage->clock.now()));
    const auto ann = add("Website for Ann's bakery", "Ask Build");
    add("Kitchen");
    resume(add("Website for Ben", "Ask Build"));
    Json answer = call("Website for Ann");
    EXPECT_EQ(answer["status"], "unknown_plan");
    EXPECT_EQ(answer["error"],
        "No plan has this title, and nothing was changed. Call this again with one of these "
        "titles, or with \"create\" as planAction for a new plan: \"Website for Ben\", \"Website "
        "for Ann's bakery\", \"Repair the printer\".");
    EXPECT_EQ(titleAtWork(), "Website for Ben");
    companion().session().setLivePaused(true);
    EXPECT_EQ(call("Website for Ann")["status"], "model_output_ignored");
    companion().session().setLivePaused(false);
    stage->run();
    EXPECT_EQ(call("Website for Ann's bakery")["status"], "thinking_started");
    EXPECT_TRUE(companion().memory().atWork.is(ann.projectID));
}

TEST_F(EarlierWorkTest, APlanIsFoundByWhatItIsCalled)
{
    const auto open = add("Shopping list", "Milk Eggs");
    add("Shopping list", "Rice* Beans*"); // last week's
    const auto kitchen = companion().projects().addProject(
        {.title = "Kitchen"}, itemsOf(planOf("", "Sand Paint").tasks, "", stage->clock.now()));
    const auto flat = add("Flat", "Look Sign");
    for (const auto& [name, place] :
        {std::pair("Shopping list", open), {"Kitchen", kitchen}, {"Current plan", flat}}) {
        SCOPED_TRACE(name);
        resume(flat);
        havePlanned(Json{{"question", name}, {"plan", name}}, newPlan({}, "Ask Call"));
        letAnswerIn();
        EXPECT_TRUE(companion().memory().atWork.is(place.projectID));
        EXPECT_EQ(shownSteps(), "Ask Call");
    }
}

TEST_F(EarlierWorkTest, OfTwoClientsInOneTalkTheOneWhoseStepsAreShownIsMeant)
{
    pressStart();
    const QString ann = "Call-Ann Choose-a-theme Build-pages Send-bill-to-Ann";
    for (const char* name : {"Ann", "Ben"})
        drawUp(newPlan(name, QString(ann).replace("Ann", name)), PlanPurpose::New);
    show("The website", QString(ann).replace("Call-Ann", "Call-Ann*"));
    EXPECT_EQ(titleAtWork(), "Ann");
    EXPECT_EQ(plansIn(stage->projects()),
        (Plans{{"Ann", "Call-Ann* Choose-a-theme Build-pages Send-bill-to-Ann"},
            {"Ben", QString(ann).replace("Ann", "Ben")}}));
}

TEST_F(EarlierWorkTest, IsGoneOnWithWhereItsPlanIsShown)
{
    const struct {
        const char* name;
        QString steps;
        QString shownTitle, shownSteps;
        std::optional<QString> stepsAfterwards; // none where the list is another plan
    } cases[] = {
        {"as it is", "Ask* Cook Serve", "Birthday dinner", "Ask* Cook Serve", "Ask* Cook Serve"},
        {"its tick is forgotten", "Ask* Cook Serve", "Birthday dinner", "Ask Cook Serve",
            "Ask* Cook Serve"},
        {"a step was done meanwhile", "Ask* Cook Serve", "My birthday dinner", "Ask* Cook* Serve",
            "Ask* Cook* Serve"},
        {"only what is left", "Ask* Cook Serve", "Birthday dinner", "Cook Serve",
            "Ask* Cook Serve"},
        {"only what is left behind the step just done", "Ask* Cook Serve Wash", "Birthday dinner",
            "Serve Wash", "Ask* Cook Serve Wash"},
        {"the same under another title", "Ask* Cook Serve Wash", "Wedding", "Serve Wash", {}},
        {"under another title", "Ask* Cook Serve", "Ten guests", "Ask* Cook Serve",
            "Ask* Cook Serve"},
        {"without its tick, under another title", "Ask* Cook Serve", "Ten guests",
            "Ask >Cook Serve", "Ask* Cook Serve"},
        {"nothing is done, under a part of its title", "Ask Cook Serve", "Birthday",
            "Ask Cook Serve", "Ask Cook Serve"},
        {"such a title and another step", "Ask Cook Serve", "Birthday", "Ask Cook Wash", {}},
        {"all is done", "Ask* Cook*", "Birthday dinner", "Ask* Cook*", "Ask* Cook*"},
        {"with one more step", "Ask* Cook Serve", "Birthday dinner", "Ask* Cook Decorate Serve",
            "Ask* Cook Decorate Serve"},
        {"one step has other words", "Ask* Tidy Cook Serve", "Birthday dinner",
            "Ask* Clean Cook Serve", "Ask* Tidy Cook Serve"},
        {"some of it with a tick", "Ask* Tidy Cook Serve", "Birthday dinner", "Ask* Cook* Serve",
            "Ask* Tidy Cook* Serve"},
        {"only what is left, which is called like what is done",
            "Buy-gift-for-Mia* Buy-gift-for-Tom", "Birthday dinner", ">Buy-Tom-a-gift",
            "Buy-gift-for-Mia* Buy-gift-for-Tom"},
        {"without its ticks, one step behind", "Ask* Cook* Serve", "Birthday dinner",
            "Ask >Cook Serve", "Ask* Cook* Serve"},
        {"today's, which shares two steps", "Ask* Tidy Cook", "Birthday dinner", "Ask* >Cook Book",
            {}},
        {"one for which things are needed again", "Milk* Eggs* Bread", "Birthday dinner",
            "Milk* Eggs Apples", {}},
        {"a routine begins anew", "Ask* Cook Serve", "Birthday dinner", ">Ask Cook Serve", {}},
        {"another one that shares half", "Ask* Tidy Cook Serve", "Birthday dinner",
            "Ask* Book Cook Pay", {}},
        {"two steps, one alike", "Ask* Cook", "Birthday dinner", "Ask* Book", {}},
        {"the next one after all was done", "Ask* Cook* Serve*", "Birthday dinner",
            "Ask* Book Cook", {}},
        {"something else", "Ask* Cook Serve", "Garden", "Dig Plant", {}},
        {"something else that goes alike", "Ask Cook Serve", "Wedding", "Ask Cook Serve", {}},
        {"another one of the same name", "Ask* Cook Serve", "Birthday dinner", "Book Pay", {}},
        {"one that shares a step", "Ask* Cook Serve", "Birthday dinner", "Ask Book Serve", {}},
        {"one that has the steps, too", "Ask* Cook Serve", "Birthday dinner",
            "Ask Cook Decorate Serve", {}},
        {"the same once more", "Ask* Cook*", "Birthday dinner", "Ask Cook", {}},
        {"another one that is under way", "Ask* Send-bill-Miller", "Baker", "Ask >Send-bill-Baker",
            {}},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        workOnDinner(each.steps);
        pressStart();
        talk("Hello");
        talk("Let us go on");
        show(each.shownTitle, each.shownSteps);
        const bool hasGoneBack = each.stepsAfterwards.has_value();
        EXPECT_EQ(companion().memory().atWork.is(dinner.projectID), hasGoneBack);
        EXPECT_EQ(stage->projects().projects().size(), hasGoneBack ? 1 : 2);
        EXPECT_EQ(
            shownSteps(), each.stepsAfterwards.value_or(QString(each.shownSteps).remove('>')));
        companion().stopSession();
        stage->run();
        QStringList steps;
        for (const auto& item : stage->projects().planItemsForProject(dinner.projectID))
            steps += item.title + (isComplete(item.status) ? "*" : "");
        EXPECT_EQ(steps.join(' '), each.stepsAfterwards.value_or(each.steps));
        EXPECT_EQ(
            said(dinner), hasGoneBack ? QStringList({"Hello", "Let us go on"}) : QStringList());
        EXPECT_EQ(stage->projects().projects().size(), hasGoneBack ? 1 : 2);
    }
}

TEST_F(EarlierWorkTest, StaysAsItWasForWhoWantedSomethingNew)
{
    workOnDinner();
    pressStart();
    talk("Hello");
    talk("Let us plan a dinner");
    show("Birthday dinner", "Ask* Cook Serve");
    EXPECT_EQ(titleAtWork(), "Birthday dinner");
    talk("No, a new one");
    show("Wedding", "Book Pay");
    talk("Eighty people");
    companion().session().endSessionWithSummary();
    stage->run(3s);
    ASSERT_TRUE(
        stage->runUntil([&] { return stage->status() == GeminiLiveSessionStatus::Disconnected; }));
    EXPECT_FALSE(workingSummary(*companion().memory().atWork.project()).isEmpty());
    EXPECT_EQ(workingSummary(*stage->projects().project(dinner.projectID)),
        "Said by the user and not summed up yet: Hello / Let us plan a dinner / No, a new one ("
            + stage->clock.now().toLocalTime().date().toString(Qt::ISODate) + ") — Buy candles");
}

TEST_F(EarlierWorkTest, ALongerTalkStaysWhereItWas)
{
    workOnDinner();
    pressStart();
    for (const char* text : {"Hello", "What is this error?", "And this one?", "Now the dinner"})
        talk(text);
    show("Birthday dinner", "Ask* Cook Serve");
    talk("I have cooked");
    companion().stopSession();
    EXPECT_EQ(said(dinner), QStringList("I have cooked"));
    EXPECT_EQ(whereIs("And this one?"), QStringList("Untitled project"));
    expectPlans({{"Untitled project", ""}, {"Birthday dinner", "Ask* Cook Serve"}});
}

TEST_F(EarlierWorkTest, IsGoneOnWithBehindSomethingElse)
{
    for (const bool hasOtherPlans : {false, true}) {
        SCOPED_TRACE(hasOtherPlans);
        workOnDinner();
        pressStart();
        if (hasOtherPlans) {
            show("Garden", "Dig Plant");
            show("Blog", "Draft Publish");
        } else {
            sumUp("The disk is full");
        }
        show("Birthday dinner", "Ask* Cook* Serve");
        companion().stopSession();
        EXPECT_EQ(titleAtWork(), "Birthday dinner");
        EXPECT_EQ(plansIn(stage->projects())["Birthday dinner"], "Ask* Cook* Serve");
        EXPECT_EQ(stage->projects().projects().size(), hasOtherPlans ? 3 : 2);
    }
}

TEST_F(EarlierWorkTest, ANewPlanThatGoesAlikeKeepsItsProject)
{
    for (const char* title : {"Wedding", "Birthday dinner"}) {
        SCOPED_TRACE(title);
        workOnDinner();
        pressStart();
        drawUp(newPlan(title, "Ask Cook Serve"), PlanPurpose::New);
        const auto place = *companion().memory().atWork.selection();
        show(title, "Ask* Cook Serve");
        show(title, "Ask* Cook* Serve");
        EXPECT_TRUE(companion().memory().atWork.is(place.projectID));
        EXPECT_FALSE(companion().memory().atWork.is(dinner.projectID));
        EXPECT_EQ(shownSteps(), "Ask* Cook* Serve");
        companion().stopSession();
        EXPECT_EQ(stage->projects().projects().size(), 2);
    }
}

TEST_F(EarlierWorkTest, LastWeeksPlanIsLookedAtBesideThisWeeks)
{
    const QString last = "Ask* Cook* Serve Wash Iron Sweep", next = "Ask Cook Serve Wash Mow Paint";
    workOnDinner(last);
    pressStart();
    drawUp(newPlan("Birthday dinner", next), PlanPurpose::New);
    const auto place = *companion().memory().atWork.selection();
    for (int round = 0; round < 2; ++round) {
        show("Birthday dinner", last);
        EXPECT_TRUE(companion().memory().atWork.is(dinner.projectID));
        EXPECT_EQ(shownSteps(), last);
        show("Birthday dinner", next);
        EXPECT_TRUE(companion().memory().atWork.is(place.projectID));
        EXPECT_EQ(shownSteps(), next);
    }
}

TEST_F(EarlierWorkTest, IsGoneOnWithUnderTheNameOfItsProject)
{
    for (const char* shown : {"Cupboards", "Kitchen"}) {
        SCOPED_TRACE(shown);
        companion().projects().deleteAllProjects();
        const auto kitchen = companion().projects().addProject({.title = "Kitchen"},
            itemsOf(planOf("", "Empty* Sand Paint").tasks, "Cupboards", stage->clock.now()));
        pressStart();
        show(shown, "Empty* Grind Paint");
        EXPECT_TRUE(companion().memory().atWork.is(kitchen.projectID));
        EXPECT_EQ(shownSteps(), "Empty* Sand Paint");
        companion().stopSession();
    }
}

TEST_F(EarlierWorkTest, AChallengeIsGoneOnWithInTheSameWay)
{
    companion().guidedProjects().startChallengeFromURL(
        QUrl("quillfern://challenges/vibe-code-launch-saas"));
    ASSERT_TRUE(stage->runUntil([&] { return !stage->shown().plan.planTasks.empty(); }));
    const auto challenge = *companion().memory().atWork.selection();
    auto asNew = *companion().memory().atWork.plan();
    asNew.tasks[0].status = GeminiLiveTodoTaskStatus::Active;
    auto ticked = asNew;
    ticked.tasks[0].status = GeminiLiveTodoTaskStatus::Done;
    ticked.activeTaskID = ticked.tasks[1].id;
    stage->model().onToolCall(GeminiLiveTodoPlanDirective{.plan = ticked});
    stage->run(1s);
    const auto plan = *companion().memory().atWork.plan();
    companion().stopSession();
    enum Case { Last, LastWithoutItsTick, BesideABlog, BehindEightPlans };
    for (const Case each : {Last, LastWithoutItsTick, BesideABlog, BehindEightPlans}) {
        SCOPED_TRACE(each);
        if (each == BesideABlog) add("Blog", "Draft Publish");
        if (each == BehindEightPlans)
            for (int number = 1; number <= 8; ++number)
                add("Trip " + QString::number(number), "Book Pack");
        const auto count = stage->projects().projects().size();
        pressStart();
        talk("Let us go on with the challenge");
        stage->model().onToolCall(
            GeminiLiveTodoPlanDirective{.plan = each == LastWithoutItsTick ? asNew : plan});
        stage->run(1s);
        EXPECT_TRUE(companion().memory().atWork.is(challenge.projectID));
        EXPECT_EQ(companion().memory().atWork.plan(), plan);
        companion().stopSession();
        EXPECT_EQ(stage->projects().projects().size(), count);
    }
    companion().memory().challenges.archive("vibe-code-launch-saas");
    pressStart();
    EXPECT_THAT(told(), AllOf(HasSubstr("\"Blog\""), Not(HasSubstr(plan.titleText.toStdString()))));
}

TEST_F(EarlierWorkTest, TheCallThatLeadsToAPlanIsAnsweredWithWhatIsNotedThere)
{
    const auto wedding = add("Wedding", "Invite Cook");
    companion().projects().keepWishes(wedding.projectID, {"No nuts for the bride"});
    add("Garden", "Dig Plant");
    companion().startLiveMode();
    stage->run();
    EXPECT_THAT(told(), AllOf(HasSubstr("Wedding"), HasSubstr("answers with what is noted there")));
    const auto show = [&](const QString& title, const QString& steps) {
        return stage->model()
            .onToolCall(GeminiLiveTodoPlanDirective{.plan = planOf(title, steps)})
            .dump();
    };
    const auto hasNotes = HasSubstr("No nuts for the bride");
    EXPECT_THAT(show("Wedding", "Invite Cook"), hasNotes);
    EXPECT_THAT(show("Wedding", "Invite* Cook"), Not(hasNotes)) << "once is enough";
    EXPECT_THAT(show("Garden", "Dig Plant"), Not(hasNotes));
    const Json answer = answerToolCall(LiveTool::DraftOrUpdatePlan,
        {{"question", "Add a cake"}, {"planAction", "modify"}, {"plan", "Wedding"}}, stage->model(),
        stage->clock.now());
    EXPECT_THAT(answer.dump(), AllOf(hasNotes, HasSubstr("thinking_started")));
}

TEST_F(EarlierWorkTest, IsToldToNobodyElse)
{
    const auto sentTo = [this](const QString& route) {
        const auto isThere = [&route](const auto& request) { return request.route == route; };
        EXPECT_TRUE(waitUntil([&] { return std::ranges::any_of(gate.requests, isThere); }));
        return std::ranges::find_if(gate.requests, isThere)->body;
    };
    const std::pair<const char*, std::function<QString()>> cases[] = {
        {"the planner",
            [&] {
                pressStart();
                havePlanned("A garden", newPlan("Garden", "Dig Plant"), PlanPurpose::New);
                const QString asked = sentTo("quillfern-api/project-plan");
                letAnswerIn();
                return asked;
            }},
        {"a typed question",
            [&] {
                pressStart();
                type("Which one?", {});
                const QString asked = sentTo("quillfern-api/context-turn");
                letAnswerIn();
                return asked;
            }},
        {"the summary",
            [&] {
                pressStart();
                talk("Hello");
                gate.requests.clear();
                companion().session().endSessionWithSummary();
                stage->run(3s);
                return sentTo("quillfern-api/working-session-summary");
            }},
        {"who has deleted it",
            [&] {
                companion().projects().deleteProject(dinner.projectID);
                pressStart();
                return QString::fromStdString(told());
            }},
        {"a second account",
            [&] {
                companion().signOut();
                stage->signIn(gate.signIn("bob@example.org"));
                EXPECT_TRUE(waitUntilLoaded(*stage));
                pressStart();
                return QString::fromStdString(told());
            }},
    };
    for (const auto& [name, tell] : cases) {
        SCOPED_TRACE(name);
        workOnDinner();
        const std::string text = tell().toStdString();
        EXPECT_FALSE(text.empty());
        EXPECT_THAT(text, Not(testing::AnyOf(HasSubstr("dinner"), HasSubstr("Cook"))));
        companion().stopSession();
        stage->run(1s);
    }
}

}
