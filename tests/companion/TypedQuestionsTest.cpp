#include "WorkFixture.h"
#include "bar/control/AdaptiveBarAnswers.h"
#include "bar/control/AdaptiveBarFolding.h"
#include "projects/ProjectContext.h"
#include "support/WrittenLog.h"

#include <gmock/gmock.h>

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {

// Of who types and never talks.
class TypedQuestionsTest : public WorkFixture {
protected:
    // Returns what the backend was told.
    std::string ask(const QString& question, const QString& detail = {},
        const std::optional<QuillfernWorkingPlanPatch>& plan = {}, const QString& summary = {})
    {
        GeminiContextTurnResult result{
            .screenAnalysisResult = {.answerText = "Here it is.", .detailText = detail},
            .planPatch = plan};
        if (!summary.isEmpty())
            result.contextPatch = QuillfernWorkingContextPatch{.summaryText = summary};
        const std::size_t count = entries().size();
        holdAnswer(
            "context-turn", toJson(result), [&] { companion().askScreenQuestion(question); });
        const auto asked = std::ranges::find(
            gate.requests, "quillfern-api/context-turn", &ServiceGate::Request::route);
        const std::string told = asked->body.toStdString();
        gate.release();
        EXPECT_TRUE(stage->runUntil([&] { return entries().size() > count; }));
        stage->run(1s);
        return told;
    }
    const std::vector<ScreenQuestionHistoryEntry>& entries()
    {
        return companion().state().screenQuestionHistoryEntries();
    }
    QString threadOf(const QString& question)
    {
        return std::ranges::find(entries(), question, &ScreenQuestionHistoryEntry::questionText)
            ->workThreadTitle;
    }
};

TEST_F(TypedQuestionsTest, AQuestionAboutAnAnswerComesWithAllOfIt)
{
    const auto letter = [](int number) {
        return QString("Dear Ann. ").repeated(300) + "End of " + QString::number(number);
    };
    for (int number = 1; number <= 6; ++number)
        ask("Letter " + QString::number(number), letter(number));
    const auto isTold = AllOf(HasSubstr("End of 6"), HasSubstr("End of 5"), HasSubstr("End of 4"),
        Not(HasSubstr("End of 2")));
    const std::string told = ask("A bit shorter", "Dear Ann.");
    EXPECT_THAT(told, isTold);
    EXPECT_EQ(QString::fromStdString(told).count("Letter 6"), 1);
    EXPECT_LT(told.find("End of 5"), told.find("End of 6"));

    // The same after a new start, where the thread is gone on with.
    const QUuid thread = entries().front().workThreadID;
    runTask([&](std::stop_token stop) { return companion().finish(stop); });
    stage->run(2h);
    startProgram();
    companion().screenQuestions().continueScreenQuestionThread(thread);
    EXPECT_THAT(ask("And in French?"), HasSubstr("End of 6"));

    // And in a thread that has no project
    const QUuid older = QUuid::createUuid();
    companion().memory().screenQuestions.add({.id = QUuid::createUuid(),
        .workThreadID = older,
        .askedAt = stage->clock.now(),
        .questionText = "Which paint?",
        .answerText = "Two will do.",
        .detailText = "Red or blue."});
    companion().screenQuestions().continueScreenQuestionThread(older);
    EXPECT_THAT(ask("The second one?"), HasSubstr("Red or blue."));

    // The project has them whole.
    const auto& messages = stage->projects().messages();
    const auto isLetter = [&](const QuillfernProjectMessage& message) {
        return message.metadata.contains("detail")
            && message.metadata.at("detail") == letter(6).trimmed();
    };
    EXPECT_EQ(std::ranges::count_if(messages, isLetter), 1);
}

TEST_F(TypedQuestionsTest, ANewPlanBeginsItsOwnThread)
{
    ask("What does the workshop cost?", "90 a day");
    EXPECT_THAT(
        ask("Plan my taxes", {}, newPlan("Tax return", "Collect Send")), HasSubstr("90 a day"));
    const auto taxes = *companion().memory().atWork.selection();
    EXPECT_EQ(threadOf("What does the workshop cost?"), "What does the workshop cost?");
    EXPECT_EQ(threadOf("Plan my taxes"), "Tax return");
    EXPECT_THAT(ask("Which form?", "Form 12"), Not(HasSubstr("90 a day")));
    EXPECT_EQ(threadOf("Which form?"), "Tax return");
    ask("Plan a party", {}, newPlan("Party", "Invite Cook"));
    ask("Which cake?");
    EXPECT_EQ(threadOf("Plan my taxes"), "Tax return");
    EXPECT_EQ(threadOf("Which cake?"), "Party");
    stage->projects().selectProject(taxes.projectID);
    EXPECT_THAT(ask("And the second page?"), HasSubstr("Form 12"));
    EXPECT_EQ(threadOf("And the second page?"), "Tax return");
    std::set<QUuid> threads;
    for (const auto& entry : entries()) threads.insert(entry.workThreadID);
    EXPECT_EQ(threads.size(), 3);
}

TEST_F(TypedQuestionsTest, WhatWasAgreedIsToldToWhoeverSumsUpTheNextTalk)
{
    const QString route = "quillfern-api/working-session-summary";
    ask("We are 14 people", {}, newPlan("Workshop", "Book Invite"), "14 people, 19 and 20 March");
    for (const bool isNews : {true, false}) {
        companion().startLiveMode();
        stage->run();
        for (const char* words : {"What comes next?", "And then?", "Thanks"}) talk(words);
        gate.requests.clear();
        gate.answeredRoutes[route] = QByteArray::fromStdString(
            toJson(GeminiLiveSessionSummary{.titleText = "Talk", .summaryText = "You talked."})
                .dump());
        companion().session().endSessionWithSummary();
        stage->run(3s);
        ASSERT_TRUE(stage->runUntil(
            [&] { return stage->status() == GeminiLiveSessionStatus::Disconnected; }));
        const auto asked = std::ranges::find(gate.requests, route, &ServiceGate::Request::route);
        ASSERT_NE(asked, gate.requests.end());
        EXPECT_EQ(asked->body.contains("14 people, 19 and 20 March"), isNews);
        EXPECT_EQ(asked->body.contains("You talked."), !isNews) << "for what is still open";
    }
}

TEST_F(TypedQuestionsTest, KnowsWhatWasSaidAndWrittenInATalk)
{
    const QString letter = QString("Dear Ann. ").repeated(500) + "Yours, Mia";
    const auto choir = add("Choir");
    ask("Write to Ann", letter);
    resume(choir);
    for (int line = 0; line < 40; ++line) talk(QString("La la la. ").repeated(40));
    talk("Mrs Beck sings the solo");
    const auto isTold = AllOf(HasSubstr("Mrs Beck sings the solo"), HasSubstr("Yours, Mia"));
    EXPECT_THAT(ask("Who sings?"), isTold) << "while they talk";
    companion().liveMode().stopSession();
    stage->run(10s);
    EXPECT_THAT(ask("Who sings then?"), isTold);

    add("Garden"); // the program begins with it
    runTask([&](std::stop_token stop) { return companion().finish(stop); });
    stage->run(2h);
    startProgram();
    stage->projects().selectProject(choir.projectID);
    const std::string told = ask("Who was it?");
    EXPECT_THAT(told, isTold);
    EXPECT_EQ(QString::fromStdString(told).count("Who sings?"), 1);
    EXPECT_LT(QString::fromStdString(told).count("La la la."), 800) << "half of it at most";
    EXPECT_LT(QString::fromStdString(told).count("created_at"), 20) << "a talk is one event";
}

TEST_F(TypedQuestionsTest, LeaveInTheLogWhyTheyFailedAndNotWhatWasAsked)
{
    gate.refusedRoutes["quillfern-api/context-turn"] = 418;
    const WrittenLog log;
    companion().askScreenQuestion("Who is Ann?");
    EXPECT_TRUE(stage->runUntil([&] { return log.count("typed question failed"); }));
    EXPECT_EQ(log.count("418"), 1);
    EXPECT_EQ(log.count("Ann"), 0);
}

TEST_F(TypedQuestionsTest, CanBeAskedAgainOnceTheVoiceHasLookedItself)
{
    resume(add("Choir"));
    const auto canAsk = [this] { return stage->shown().content.canUseScreenAnalysisTextPrompt; };
    EXPECT_TRUE(canAsk());
    holdAnswer("context-turn",
        toJson(GeminiContextTurnResult{.screenAnalysisResult = {.answerText = "A lake"}}), [this] {
            stage->model().onToolCall(GeminiLiveDeepScreenAnalysisRequest{
                .id = QUuid::createUuid(), .questionText = "What's that?"});
        });
    EXPECT_FALSE(canAsk());
    gate.release();
    EXPECT_TRUE(stage->runUntil(canAsk));
}

TEST_F(TypedQuestionsTest, TakeTheirAnswerFromTheBarWhenTheyAreDeleted)
{
    ScreenQuestions& questions = companion().screenQuestions();
    const auto isShown = [&] { return bool(stage->shown().content.screenQuestionAnswerPreview); };
    Published<std::vector<QRect>> panels;
    const AdaptiveBarFolding folding(companion().bar(), panels, stage->services().screens,
        [](const QString&, auto, double) { return 20.0; });
    for (const bool isTalking : {false, true}) {
        if (isTalking) resume(add("Garden", "Dig Sow"));
        for (const std::function<void()>& deleteIt : std::initializer_list<std::function<void()>>{
                 [&] { questions.deleteScreenQuestionHistoryEntry(entries().front().id); },
                 [&] { questions.deleteScreenQuestionThread(entries().front().workThreadID); },
                 [&] { questions.clearScreenQuestionHistory(); }}) {
            ask("Which roses?", QString("Red ones. ").repeated(90));
            ask("Which roses?", "White ones");
            panels.set({{100, 90, 1720, 900}}); // the history, which folds the bar
            questions.deleteScreenQuestionHistoryEntry(entries()[1].id);
            EXPECT_TRUE(isShown()) << "another one's";
            deleteIt();
            EXPECT_FALSE(isShown());
            panels.set({});
            EXPECT_TRUE(stage->shown().position.isVisible);
            EXPECT_EQ(isOpenCard(stage->shown()), isTalking);
        }
    }
}

TEST_F(TypedQuestionsTest, KnowsWhatLedATalkToItsPlan)
{
    resume(add("Choir", "Sing"));
    talk("We sing at nine");
    talk("Now Lisbon: I found a hotel for 90 euros");
    show("Lisbon", "Fly Swim");
    ASSERT_EQ(titleAtWork(), "Lisbon");
    const auto isTold = AllOf(HasSubstr("90 euros"), Not(HasSubstr("at nine")));
    EXPECT_THAT(ask("What does it cost?"), isTold);
    companion().liveMode().stopSession();
    stage->run(10s);
    EXPECT_THAT(ask("What did it cost?"), isTold);
    EXPECT_EQ(whereIs("Now Lisbon: I found a hotel for 90 euros"), QStringList("Choir"));
}

TEST_F(TypedQuestionsTest, LeadATalkToAPlanWithoutWhatWasSaidBefore)
{
    resume(add("Choir", "Sing"));
    talk("We sing at nine");
    ask("Plan my taxes", {}, newPlan("Taxes", "Collect"));
    ASSERT_EQ(titleAtWork(), "Taxes");
    EXPECT_THAT(ask("When?"), AllOf(HasSubstr("Plan my taxes"), Not(HasSubstr("at nine"))));
}

// Each question stands in the session that its thread is, and the next talk there knows it.
TEST_F(TypedQuestionsTest, GoesWhereItsThreadIs)
{
    const auto sessionOf = [this](const QString& question) {
        const auto& messages = stage->projects().messages();
        return std::ranges::find(messages, question, &QuillfernProjectMessage::text)->sessionID;
    };
    const auto expectAt = [&](QUuid session, const QString& question) {
        ask(question);
        EXPECT_EQ(entries().front().workThreadID, session) << question.toStdString();
        EXPECT_EQ(sessionOf(question), session) << question.toStdString();
        EXPECT_EQ(companion().memory().atWork.selection()->sessionID, session);
    };
    const auto first = add("Choir");
    expectAt(first.sessionID, "Which hall?");
    companion().screenQuestions().startScreenQuestionThread();
    const QUuid second = companion().memory().atWork.selection()->sessionID;
    expectAt(second, "Which piano?");
    stage->projects().selectProject(first.projectID, first.sessionID); // to read it
    expectAt(second, "How much is it?");
    companion().screenQuestions().continueScreenQuestionThread(first.sessionID);
    expectAt(first.sessionID, "And the large one?");

    // A talk elsewhere is what was last.
    resume({first.projectID, second});
    talk("Mrs Beck sings the solo");
    companion().liveMode().stopSession();
    stage->run(10s);
    expectAt(second, "Who sings?");
    resume({first.projectID, second});
    companion().screenQuestions().continueScreenQuestionThread(first.sessionID);
    ask("Is the small one free?");
    EXPECT_EQ(sessionOf("Is the small one free?"), first.sessionID);
}

TEST_F(TypedQuestionsTest, LeavesTheThreadOfAProjectThatIsGone)
{
    const auto garden = add("Garden");
    ask("Which roses?", "Red ones");
    companion().projects().deleteProject(garden.projectID);
    ask("Which paint?", "Blue or white");
    EXPECT_EQ(titleAtWork(), "Which paint?");
    EXPECT_EQ(threadOf("Which paint?"), "Which paint?");
    EXPECT_THAT(ask("And the second one?"), HasSubstr("Blue or white"));

    // In a talk that has lost its project they go together, and no further.
    resume(*companion().memory().atWork.selection());
    companion().projects().deleteProject(companion().memory().atWork.selection()->projectID);
    ask("Which brush?", "The flat one");
    EXPECT_THAT(ask("Which size?"), HasSubstr("The flat one"));
    companion().liveMode().stopSession();
    stage->run(10s);
    add("Paint");
    EXPECT_THAT(ask("Which shop?"), Not(HasSubstr("The flat one")));

    // A session that ends before the answer comes leaves nothing of its project.
    companion().liveMode().startQuickLiveMode();
    stage->run();
    const GeminiContextTurnResult result{.screenAnalysisResult = {.answerText = "A lake"}};
    holdAnswer(
        "context-turn", toJson(result), [&] { companion().askScreenQuestion("What's that?"); });
    companion().liveMode().stopSession();
    gate.release();
    stage->run(10s);
    ask("How much paint?", "Two litres");
    EXPECT_EQ(threadOf("How much paint?"), threadOf("Which shop?"));
    EXPECT_THAT(ask("And for two rooms?"), HasSubstr("Two litres"));
}

TEST_F(TypedQuestionsTest, FindsNobodyElsesThreadInATalkThatHasLostItsProject)
{
    add("Choir");
    ask("Which hall?", "The red one");
    const QUuid thread = entries().front().workThreadID;
    const auto garden = add("Garden");
    resume(garden);
    companion().projects().deleteProject(garden.projectID);
    EXPECT_THAT(ask("Which roses?"), Not(HasSubstr("The red one")));
    EXPECT_NE(entries().front().workThreadID, thread);
}

TEST_F(TypedQuestionsTest, AddsToAFinishedListAndBeginsOneWhereThereIsNone)
{
    const auto adding = [](const QString& step) {
        return QuillfernWorkingPlanPatch{.action = QuillfernWorkingPlanPatchAction::Update,
            .insertedSteps = {{.step = planOf("", step).tasks.front()}}};
    };
    ask("Put bread on my list", {}, adding("Bread"));
    EXPECT_EQ(plansIn(stage->projects()), (Plans{{"Put bread on my list", "Bread"}}));
    ask("Got it", {}, allDone);
    ask("And milk", {}, adding("Milk")); // its reader numbers the steps anew
    ask("Got it, too", {}, allDone);
    ask("Milk again", {}, adding("Milk"));
    EXPECT_EQ(plansIn(stage->projects()), (Plans{{"Put bread on my list", "Bread* Milk* Milk"}}));

    // A step that stands in the list and beside it is one.
    auto both = newPlan("Barbecue", "Salad Tofu");
    both.insertedSteps = {{.step = both.steps.back()}};
    ask("A list for the barbecue", {}, both);
    // One that says nothing is none.
    add("Letters");
    ask("Add it", {}, adding(" "));
    EXPECT_FALSE(entries().front().didUpdatePlan);
    // The live model may have shown a plan meanwhile.
    companion().liveMode().startQuickLiveMode();
    stage->run();
    type("And soap", adding("Soap"));
    show("Holiday", "Shirts Shoes");
    letAnswerIn();
    EXPECT_EQ(titleAtWork(), "Holiday");
    expectPlans({{"Put bread on my list", "Bread* Milk* Milk"}, {"Barbecue", "Salad Tofu"},
        {"Letters", ""}, {"Holiday", "Shirts Shoes Soap"}});
}

}
