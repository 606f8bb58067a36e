#include "ServiceGate.h"
#include "bar/control/AdaptiveBarAnswers.h"
#include "memory/WorkingContextNormalization.h"
#include "projects/PlanSteps.h"
#include "projects/ProjectContext.h"
#include "support/LiveCompanionStage.h"

#include <gmock/gmock.h>

using namespace std::chrono_literals;
using Status = GeminiLiveSessionStatus;

namespace {

// Whole programs at a real service, whose model answers what is typed.
class ConversationTest : public testing::Test {
protected:
    std::unique_ptr<LiveCompanionStage> program(
        const Json& session, const QString& unsentFilePath = {})
    {
        auto stage = std::make_unique<LiveCompanionStage>(session, gate.address(), unsentFilePath);
        QProcessEnvironment environment;
        environment.insert("QUILLFERN_GEMINI_URL", gate.serviceAddress().toString());
        auto& account = *stage->account;
        stage->providers = std::make_unique<LiveProviders>(
            LiveService{stage->backend,
                [&account](std::stop_token stop) { return account.validAccessToken(stop); }},
            stage->settings, stage->clock, environment);
        EXPECT_TRUE(waitUntilLoaded(*stage));
        return stage;
    }
    static bool waitUntilLoaded(LiveCompanionStage& stage)
    {
        return stage.runUntil([&] { return !stage.companion->storage().bootstrap().isLoading(); });
    }
    static void finish(LiveCompanionStage& stage)
    {
        runTask([&](std::stop_token stop) { return stage.companion->finish(stop); });
    }
    static bool startTalking(LiveCompanionStage& stage)
    {
        stage.companion->bar().startLiveSession(AdaptiveBarLiveStartKind::Quick);
        return stage.runUntil([&] { return stage.status() == Status::Connected; });
    }
    static bool type(LiveCompanionStage& stage, const QString& text, const QString& answer)
    {
        EXPECT_TRUE(stage.companion->bar().sendComposerMessage(text));
        return stage.runUntil([&] {
            return stage.companion->session().state().latestOutputTranscript().contains(answer);
        });
    }
    // Says something to a new talk about the plan, and looks at the answer and the steps, of which
    // those that are done have a star.
    struct Deed {
        const char* text;
        const char* plan;
        const char* answer = "";
    };
    static void follow(
        LiveCompanionStage& stage, const PlanSteps& plan, const std::vector<Deed>& deeds)
    {
        auto& companion = *stage.companion;
        const auto place = companion.projects().addProject(
            {.title = "Plan"}, itemsOf(plan, "Plan", stage.clock.now()));
        companion.startLiveMode();
        ASSERT_TRUE(stage.runUntil([&] { return stage.status() == Status::Connected; }));
        for (const auto& [text, expected, answer] : deeds) {
            EXPECT_TRUE(type(stage, text, answer))
                << text << ": " << qPrintable(companion.session().state().latestOutputTranscript());
            QStringList steps;
            EXPECT_TRUE(stage.runUntil([&] {
                steps.clear();
                for (const auto& item : stage.projects().planItemsForProject(place.projectID))
                    steps += item.title + (isComplete(item.status) ? "*" : "");
                return steps.join(", ") == expected;
            })) << text
                << qPrintable(steps.join(", "));
            stage.run(3s);
        }
        companion.stopSession();
        stage.run(1s);
    }
    static QStringList textsOf(LiveCompanionStage& stage, QuillfernProjectMessageKind kind)
    {
        QStringList texts;
        for (const auto& message : stage.projects().messages())
            if (message.kind == kind) texts << message.text;
        return texts;
    }

    ServiceGate gate;
};

TEST_F(ConversationTest, ATalkIsSummedUpAndKept)
{
    const Json ada = gate.signIn("ada@example.org");
    QuillfernProjectSelection selection;
    {
        const auto stage = program(ada);
        auto& companion = *stage->companion;
        ASSERT_TRUE(startTalking(*stage));
        EXPECT_TRUE(type(*stage, "show me the steps for a video", ""));
        ASSERT_TRUE(stage->runUntil([&] { return !stage->shown().plan.planTasks.empty(); }));
        companion.bar().summarizeAndEndLiveSession();
        ASSERT_TRUE(stage->runUntil([&] { return stage->status() == Status::Disconnected; }));
        EXPECT_TRUE(stage->shown().liveControl.latestSessionSummary);
        EXPECT_EQ(textsOf(*stage, QuillfernProjectMessageKind::SessionSummary).size(), 1);
        const auto project = *stage->projects().selectedProject();
        EXPECT_NE(project.title, "Untitled project") << "named after what was done";
        selection = {project.id, *project.activeSessionID};
        companion.session().workflowMemory().learn(
            {.memoryUpdate = GeminiLiveWorkflowMemoryUpdate{{"claude-code-installed"}, {}}}, {});
        finish(*stage);
    }

    const auto again = program(ada);
    auto& companion = *again->companion;
    ASSERT_EQ(companion.state().sessionHistoryEntries().size(), 1);
    EXPECT_TRUE(companion.state().sessionHistoryEntries()[0]->summary);
    EXPECT_EQ(again->projects().selectedProjectID(), selection.projectID);
    const auto runs = again->projects().liveRuns();
    ASSERT_EQ(runs.size(), 1);
    EXPECT_TRUE(runs[0].endedAt);
    EXPECT_GE(again->projects().messagesForSession(selection.sessionID).size(), 2);
    EXPECT_TRUE(companion.memory().workingContext.currentSnapshot().activePlan);
    EXPECT_FALSE(companion.session().state().workflowMemoryEntries().empty());
}

TEST_F(ConversationTest, ANewTalkGoesBackToEarlierWorkOnlyWhenAsked)
{
    const auto stage = program(gate.signIn("ada@example.org"));
    auto& companion = *stage->companion;
    const std::vector<GeminiLiveTodoTask> steps{
        {"1", "Ask the guests", {}, GeminiLiveTodoTaskStatus::Done}, {"2", "Cook the soup"}};
    const struct {
        const char* text;
        const char* answer;
        bool isGoneOnWith;
    } cases[] = {
        {"Where was I?", "Next: Cook the soup.", true},
        {"What comes next?", "Next: Cook the soup.", true},
        {"How far am I?", "Next: Cook the soup.", true},
        {"Let's go on.", "Next: Cook the soup.", true},
        {"Let's go on with the birthday dinner.", "Next: Cook the soup.", true},
        {"Birthday dinner", "Next: Cook the soup.", true},
        {"Plan a birthday dinner", "plan", false},
        {"Show me the steps for a video", "Here are the steps", false},
        {"Done", "make or learn", false},
        {"Hello", "practice voice", false},
    };
    for (const auto& [text, answer, isGoneOnWith] : cases) {
        SCOPED_TRACE(text);
        companion.projects().deleteAllProjects();
        const auto dinner = companion.projects().addProject(
            {.title = "Birthday dinner"}, itemsOf(steps, "Birthday dinner", stage->clock.now()));
        ASSERT_TRUE(startTalking(*stage));
        EXPECT_TRUE(type(*stage, text, answer));
        stage->run(1s);
        EXPECT_EQ(companion.memory().atWork.is(dinner.projectID), isGoneOnWith);
        EXPECT_EQ(stage->projects().projects().size(), isGoneOnWith ? 1 : 2);
        companion.stopSession();
        stage->run(1s);
    }
}

// Also where the same was to be done before, or comes again later.
TEST_F(ConversationTest, AStepIsAddedOnce)
{
    using enum GeminiLiveTodoTaskStatus;
    const auto stage = program(gate.signIn("ada@example.org"));
    follow(*stage, {{"1", "Water the plants", {}, Done}, {"2", "Ask the guests", {}, Active}},
        {{"Done", "Water the plants*, Ask the guests*"},
            {"Add a step: thank the neighbours",
                "Water the plants*, Ask the guests*, Thank the neighbours"},
            {"Add a step: water the plants",
                "Water the plants*, Ask the guests*, Thank the neighbours, Water the plants"},
            {"Done", "Water the plants*, Ask the guests*, Thank the neighbours*, Water the plants"},
            {"Done",
                "Water the plants*, Ask the guests*, Thank the neighbours*, Water the plants*"}});
    follow(*stage,
        {{"1", "A", {}, Done}, {"2", "B", {}, Done}, {"3", "C", {}, Active}, {"4", "D"},
            {"let-it-rise", "Let it rise"}, {"5", "E"}, {"6", "F"}, {"7", "G"}, {"8", "H"}},
        {{"Add a step: let it rise", "A*, B*, C, Let it rise, D, Let it rise, E, F, G, H"},
            {"Done", "A*, B*, C*, Let it rise, D, Let it rise, E, F, G, H"},
            {"Done", "A*, B*, C*, Let it rise*, D, Let it rise, E, F, G, H"},
            {"Done", "A*, B*, C*, Let it rise*, D*, Let it rise, E, F, G, H"}});
    EXPECT_EQ(stage->projects().projects().size(), 2);
}

TEST_F(ConversationTest, AStepThatIsAddedWithoutATalkComesNext)
{
    const auto stage = program(gate.signIn("ada@example.org"));
    PlanSteps plan;
    for (const char* label :
        {"Mix", "Knead", "Rest", "Shape", "Heat", "Let it rise", "Bake", "Cool", "Slice", "Eat"})
        plan.push_back({*stableIdentifier(QString(label)), label});
    plan[0].status = plan[1].status = GeminiLiveTodoTaskStatus::Done;
    const auto place = stage->companion->projects().addProject(
        {.title = "Bread"}, itemsOf(plan, "Bread", stage->clock.now()));
    stage->companion->askScreenQuestion("Add a step: let it rise");
    const auto items = [&] { return stage->projects().planItemsForProject(place.projectID); };
    ASSERT_TRUE(stage->runUntil([&] { return items().size() == plan.size() + 1; }));
    EXPECT_EQ(items()[3].title, "Let it rise");
    EXPECT_EQ(items()[6].title, "Let it rise");
}

// Finished ones are called the same.
TEST_F(ConversationTest, AFinishedPlanGetsTheStepThatIsAdded)
{
    using enum GeminiLiveTodoTaskStatus;
    const auto stage = program(gate.signIn("ada@example.org"));
    follow(*stage, {{"buy-bread", "Buy bread", {}, Done}, {"buy-milk", "Buy milk", {}, Active}},
        {{"Done", "Buy bread*, Buy milk*"},
            {"Add a step: buy milk", "Buy bread*, Buy milk*, Buy milk",
                "I added \"Buy milk\" to \"Plan\"."},
            {"Done", "Buy bread*, Buy milk*, Buy milk*"},
            {"Add a step: buy milk", "Buy bread*, Buy milk*, Buy milk*, Buy milk",
                "I added \"Buy milk\" to \"Plan\"."}});
}

TEST_F(ConversationTest, AFinishedPlanIsKnownToTheNextTalk)
{
    using enum GeminiLiveTodoTaskStatus;
    const auto stage = program(gate.signIn("ada@example.org"));
    follow(*stage, {{"buy-bread", "Buy bread", {}, Done}, {"buy-milk", "Buy milk", {}, Skipped}},
        {{"Start over", "Buy bread, Buy milk", "Let us begin anew. Next: Buy bread."}});
    follow(*stage, {{"buy-bread", "Buy bread", {}, Done}, {"buy-milk", "Buy milk", {}, Done}},
        {{"Add a step: buy eggs", "Buy bread*, Buy milk*, Buy eggs",
             "I added \"Buy eggs\" to \"Plan\"."},
            {"Done", "Buy bread*, Buy milk*, Buy eggs*"}});
    PlanSteps many;
    for (const char* label : {"A", "B", "C", "D", "E", "F", "G", "H", "I", "J", "K"})
        many.push_back({label, label, {}, Done});
    follow(*stage, many, {{"Start over", "A, B, C, D, E, F, G, H, I, J, K", "Next: A."}});
}

TEST_F(ConversationTest, WhatIsSaidOfALongPlanIsWhatHappened)
{
    using enum GeminiLiveTodoTaskStatus;
    const auto stage = program(gate.signIn("ada@example.org"));
    const auto steps = [](const QString& labels, int done) {
        PlanSteps plan;
        for (const QString& label : labels.split(", "))
            plan.push_back({label.toLower(), label, {}, std::ssize(plan) < done ? Done : Pending});
        return plan;
    };
    // The step that comes into sight stands below the others, and at the end above them.
    follow(*stage, steps("A, B, C, D, E, F, G, H, I, J, K, L, M", 0),
        {{"Remove the last step", "A, B, C, D, E, F, G, H, J, K, L, M", "I removed \"I\"."},
            {"Remove the last step", "A, B, C, D, E, F, G, H, K, L, M", "I removed \"J\"."},
            {"Remove the last step", "A, B, C, D, E, F, G, H, L, M", "I removed \"K\"."},
            {"Done", "A*, B, C, D, E, F, G, H, L, M", "Next: B."}});
    follow(*stage, steps("A, B, C, D, E, F, G, H, I, J, K", 8),
        {{"Remove the last step", "A*, B*, C*, D*, E*, F*, G*, H*, I, J", "I removed \"K\"."},
            {"Done", "A*, B*, C*, D*, E*, F*, G*, H*, I*, J", "Next: J."}});
    follow(*stage,
        steps("Warm up, Rest, Squats, Rest, Planks, Rest, Jumps, Crunches, Rest, Lunges, Rest, Run",
            8),
        {{"Done",
            "Warm up*, Rest*, Squats*, Rest*, Planks*, Rest*, Jumps*, Crunches*, Rest*, Lunges, "
            "Rest, Run",
            "Well done. Next: Lunges."}});
    follow(*stage, steps("Read Dune - part 1, Read Dune - part 2", 1),
        {{"Done", "Read Dune - part 1*, Read Dune - part 2*"},
            {"Add a step: read Emma - part 1",
                "Read Dune - part 1*, Read Dune - part 2*, Read Emma - part 1",
                "I added \"Read Emma - part 1\" to \"Plan\"."},
            {"Done", "Read Dune - part 1*, Read Dune - part 2*, Read Emma - part 1*",
                "Well done, that was the last step."}});
}

TEST_F(ConversationTest, TheNextUserFindsNothing)
{
    const auto stage = program(gate.signIn("ada@example.org"));
    auto& companion = *stage->companion;
    ASSERT_TRUE(startTalking(*stage));
    ASSERT_TRUE(type(*stage, "show me the steps for a video", ""));
    companion.projects().instruct("Ada's instructions");
    gate.heldRoute = "quillfern-api/context-turn";
    companion.askScreenQuestion("Ada's question");
    ASSERT_TRUE(stage->runUntil([&] { return gate.heldReplies == 1; }));
    const QString typist = stage->shown().userID; // the page drops their words with it
    companion.signOut(); // in the middle of it all
    EXPECT_EQ(stage->status(), Status::Disconnected);
    EXPECT_FALSE(stage->shown().position.isVisible);

    gate.requests.clear();
    const Json bob = gate.signIn("bob@example.org");
    stage->signIn(bob);
    gate.release();
    ASSERT_TRUE(waitUntilLoaded(*stage));
    EXPECT_TRUE(stage->projects().projects().empty());
    EXPECT_TRUE(companion.state().sessionHistoryEntries().empty());
    EXPECT_EQ(companion.session().settings().instructions().text, "");
    EXPECT_TRUE(stage->shown().plan.planTasks.empty());
    EXPECT_FALSE(hasTranscriptContent(stage->shown())) << "what Ada said, or asked";
    EXPECT_FALSE(expansionModeForMinimizedBar(stage->shown()));
    EXPECT_NE(stage->shown().userID, typist);
    finish(*stage);
    EXPECT_TRUE(companion.state().screenQuestionHistoryEntries().empty());
    for (const auto& request : gate.requests)
        EXPECT_FALSE(request.token == fromJson<QString>(bob["access_token"])
            && request.body.contains("video"))
            << request.route.toStdString();

    const auto back = program(gate.signIn("ada@example.org"));
    EXPECT_EQ(back->companion->state().sessionHistoryEntries().size(), 1)
        << "the last conversation is stored after the sign-out";
}

TEST_F(ConversationTest, WhoSignsInAfterALostSignInFindsNothingEither)
{
    const auto stage = program(gate.signIn("ada@example.org"));
    auto& companion = *stage->companion;
    const auto& session = companion.session().state();
    ASSERT_TRUE(startTalking(*stage));
    ASSERT_TRUE(type(*stage, "show me the steps for a video", ""));
    companion.bar().summarizeAndEndLiveSession();
    ASSERT_TRUE(stage->runUntil([&] { return session.latestSessionSummary().has_value(); }));
    companion.session().workflowMemory().merge(
        {{.completedMilestoneIDs = {"claude-code-installed"}}});
    stage->account->signOut("It has ended.", BetaAccessManager::Email::Keep);
    stage->signIn(gate.signIn("bob@example.org"));
    EXPECT_TRUE(companion.state().sessionHistoryEntries().empty());
    EXPECT_FALSE(session.latestSessionSummary());
    EXPECT_TRUE(session.workflowMemoryEntries().empty());
}

TEST_F(ConversationTest, AQuestionReachesBarHistoryAndProject)
{
    const auto stage = program(gate.signIn("ada@example.org"));
    auto& companion = *stage->companion;
    const auto& state = companion.state();
    const auto ask = [&](const QString& question) {
        companion.askScreenQuestion(question);
        return stage->runUntil([&] {
            return !std::holds_alternative<GeminiScreenAnalysisLoading>(
                state.screenAnalysisState());
        });
    };
    ASSERT_TRUE(ask("  "));
    EXPECT_EQ(stage->shown().content.card.bodyText, "Enter a question about the current screen.");

    companion.askScreenQuestion("Replaced at once");
    ASSERT_TRUE(ask("What is this?"));
    ASSERT_EQ(state.screenQuestionHistoryEntries().size(), 1);
    const auto answered = state.screenQuestionHistoryEntries()[0];
    EXPECT_EQ(answered.questionText, "What is this?");
    const auto& shown = stage->shown().content.screenQuestionAnswerPreview;
    ASSERT_TRUE(shown);
    EXPECT_EQ(shown->answerText, answered.answerText);
    EXPECT_EQ(
        textsOf(*stage, QuillfernProjectMessageKind::ScreenQuestion), QStringList("What is this?"));
    EXPECT_EQ(textsOf(*stage, QuillfernProjectMessageKind::ScreenAnswer),
        QStringList(answered.answerText));

    // Without the newer route, without a picture, without a network
    gate.refusedRoutes["quillfern-api/context-turn"] = 404;
    ASSERT_TRUE(ask("And this?"));
    EXPECT_EQ(state.screenQuestionHistoryEntries().size(), 2);
    EXPECT_EQ(state.screenQuestionHistoryEntries()[0].workThreadID, answered.workThreadID);
    const QByteArray picture = std::exchange(stage->picture, {});
    ASSERT_TRUE(ask("Blind?"));
    EXPECT_EQ(stage->shown().content.card.bodyText,
        "Quillfern could not finish Deep Thinking. Try again.");
    stage->picture = picture;
    gate.refusedRoutes = {{"quillfern-api/context-turn", 500}};
    ASSERT_TRUE(ask("Broken?"));
    EXPECT_EQ(stage->shown().content.card.bodyText,
        "Quillfern could not finish Deep Thinking. Try again.");
    EXPECT_EQ(state.screenQuestionHistoryEntries().size(), 2);
}

TEST_F(ConversationTest, ADeletedProjectIsToldOfToNobody)
{
    const auto stage = program(gate.signIn("ada@example.org"));
    auto& companion = *stage->companion;
    const auto& entries = companion.state().screenQuestionHistoryEntries;
    const auto ask = [&](const QString& question) {
        const auto count = entries().size();
        companion.askScreenQuestion(question);
        return stage->runUntil([&] { return entries().size() > count; });
    };
    for (const bool hadProject : {true, false}) {
        if (hadProject) companion.projects().addProject({.title = "Letters"}, {});
        ASSERT_TRUE(ask(hadProject ? "Whom is this mail from?" : "Is this mail new?"));
        ASSERT_TRUE(stage->projects().selectedProject());
        companion.projects().deleteProject(stage->projects().selectedProject()->id);
        gate.requests.clear();
        // The same question within a second would be taken for a copy.
        ASSERT_TRUE(ask(hadProject ? "What is this?" : "And this?"));
        const auto asked = std::ranges::find(
            gate.requests, "quillfern-api/context-turn", &ServiceGate::Request::route);
        ASSERT_NE(asked, gate.requests.end());
        EXPECT_FALSE(asked->body.contains("mail")) << hadProject;
        companion.projects().deleteAllProjects();
    }
}

TEST_F(ConversationTest, TheFirstPlanGetsAProject)
{
    const auto stage = program(gate.signIn("ada@example.org"));
    stage->companion->askScreenQuestion("Make a plan for a small blog");
    ASSERT_TRUE(stage->runUntil(
        [&] { return !stage->companion->state().screenQuestionHistoryEntries().empty(); }));
    const auto project = stage->projects().selectedProject();
    ASSERT_TRUE(project);
    EXPECT_EQ(project->title,
        stage->companion->memory().workingContext.currentSnapshot().activePlan->titleText);
    EXPECT_FALSE(stage->projects().planItemsForProject(project->id).empty());
}

TEST_F(ConversationTest, AnAnswerStaysInFrontOfThePlan)
{
    const auto stage = program(gate.signIn("ada@example.org"));
    auto& companion = *stage->companion;
    companion.projects().addProject({.title = "Planned"},
        {{.id = QUuid::createUuid(),
            .title = "A step",
            .status = QuillfernProjectPlanItemStatus::Active,
            .createdAt = stage->clock.now(),
            .updatedAt = stage->clock.now()}});
    companion.askScreenQuestion("What is this?");
    ASSERT_TRUE(
        stage->runUntil([&] { return !companion.state().screenQuestionHistoryEntries().empty(); }));
    runTask([&](std::stop_token stop) { return companion.storage().finish(stop); });
    stage->run();
    EXPECT_FALSE(stage->shown().plan.planTasks.empty());
    EXPECT_EQ(stage->shown().content.selectedSurface, AdaptiveBarSurfaceTab::Transcript);
}

TEST_F(ConversationTest, TheModelHasTheScreenRead)
{
    const auto stage = program(gate.signIn("ada@example.org"));
    ASSERT_TRUE(startTalking(*stage));
    stage->screen.listener->onJPEGFrame(stage->picture);
    ASSERT_TRUE(type(*stage, "what's on my screen?", ""));
    const auto& history = stage->companion->state().screenQuestionHistoryEntries;
    ASSERT_TRUE(stage->runUntil([&] { return !history().empty(); }));
    EXPECT_TRUE(history()[0].model.endsWith(" [model-delegated]"));
    EXPECT_FALSE(stage->shown().content.deepThinkingProgress);
    EXPECT_TRUE(stage->companion->canAskScreenQuestion());
}

TEST_F(ConversationTest, AReadingThatFailsAfterTheSessionShowsNothing)
{
    const auto stage = program(gate.signIn("ada@example.org"));
    ASSERT_TRUE(startTalking(*stage));
    stage->screen.listener->onJPEGFrame(stage->picture);
    gate.refusedRoutes = {{"quillfern-api/context-turn", 500}};
    gate.requests.clear();
    ASSERT_TRUE(stage->companion->bar().sendComposerMessage("what's on my screen?"));
    ASSERT_TRUE(stage->runUntil([&] {
        return std::ranges::count(
            gate.requests, "quillfern-api/context-turn", &ServiceGate::Request::route);
    }));
    stage->companion->session().stop();
    ASSERT_TRUE(stage->runUntil([&] { return stage->companion->canAskScreenQuestion(); }));
    EXPECT_FALSE(stage->shown().content.deepThinkingProgress);
}

TEST_F(ConversationTest, AChallengeLinkWorksAgainAfterAnOutage)
{
    const Json ada = gate.signIn("ada@example.org");
    gate.network = ServiceGate::Network::Down;
    LiveCompanionStage stage(ada, gate.address());
    const auto isLoaded = [&] {
        return runTask([&](std::stop_token stop) {
            return stage.companion->storage().bootstrap().hasChallengesAndProjects(stop);
        });
    };
    EXPECT_FALSE(isLoaded());
    gate.network = ServiceGate::Network::Up;
    ASSERT_TRUE(stage.runUntil([&] {
        stage.run(1s);
        return !stage.companion->storage().bootstrap().isLoading();
    }));
    EXPECT_TRUE(isLoaded());
}

TEST_F(ConversationTest, AChallengeLinkWorksWhereTheServiceKeepsNoChallenges)
{
    gate.refusedRoutes = {{"challenge/load", 404}};
    const auto stage = program(gate.signIn("ada@example.org"));
    stage->companion->guidedProjects().startChallengeFromURL(
        QUrl("quillfern://challenges/vibe-code-launch-saas"));
    EXPECT_TRUE(stage->runUntil([&] { return stage->status() == Status::Connected; }));
}

}

TEST_F(ConversationTest, OfAKilledSessionWithoutATalkNoProjectIsLeft)
{
    for (const bool wasTalked : {false, true}) {
        const QTemporaryDir folder;
        const QString path = folder.filePath("unsent.sqlite");
        const Json person = gate.signIn(wasTalked ? "ada@example.org" : "bob@example.org");
        const QString key = "projectsMadeForSessions";
        std::vector<QUuid> made;
        {
            const auto stage = program(person, path);
            ASSERT_TRUE(startTalking(*stage));
            if (wasTalked) EXPECT_TRUE(type(*stage, "remember the milk", ""));
            stage->run(3s);
            made = stage->settings.value<std::vector<QUuid>>(key).value();
        }
        ASSERT_EQ(made.size(), 1);
        const auto stage = program(person, path);
        EXPECT_EQ(stage->projects().projects().size(), 1);
        stage->settings.set(key, made);
        stage->companion->storage().callbacks.onProjectsLoaded(); // as at that start
        ASSERT_TRUE(stage->runUntil(
            [&] { return stage->settings.value<std::vector<QUuid>>(key)->empty(); }));
        EXPECT_EQ(stage->projects().projects().size(), wasTalked ? 1 : 0);
    }
}

// The program ends in the middle of it, without a chance to do anything.
// The answer to a token's refresh was lost, and the next refresh is refused.
TEST_F(ConversationTest, ALostSignInEndsNoTalkAndLosesNothing)
{
    const auto stage = program(gate.signIn("ada@example.org"));
    stage->providers = nullptr;
    ASSERT_TRUE(startTalking(*stage));
    runTask([&](std::stop_token stop) {
        return stage->tokens->saveTokens("spent", "spent too", stop);
    });
    stage->settings.set("supabaseAccessTokenExpiresAt", 1.0);
    stage->model().onInputTranscript("Is this kept?");
    stage->companion->memory().workingContext.applyTurn("A?", "B.");
    ASSERT_TRUE(stage->runUntil([&] { return !stage->account->isGoogleSignedIn(); }));
    const auto tellsIt = [&] {
        const auto notice = noticeText(stage->shown());
        return notice && notice == stage->account->validationErrorMessage();
    };
    EXPECT_TRUE(stage->runUntil(tellsIt));
    EXPECT_EQ(stage->status(), Status::Connected);
    stage->model().onOutputTranscript("Yes.");
    stage->model().onModelTurnComplete();
    stage->companion->stopSession();
    EXPECT_TRUE(stage->runUntil(tellsIt));

    stage->signIn(gate.signIn("ada@example.org"));
    EXPECT_TRUE(stage->runUntil([&] { return !noticeText(stage->shown()); }));
    finish(*stage);
    const auto other = program(gate.signIn("ada@example.org"));
    ASSERT_EQ(other->companion->memory().sessionHistory.entries().size(), 1);
    EXPECT_EQ(other->companion->memory().sessionHistory.entries()[0]->transcriptEntries.size(), 2);
    EXPECT_EQ(other->companion->memory().workingContext.completeSnapshot().recentEvents.size(), 2);
}

TEST_F(ConversationTest, AnInterruptedTalkIsFoundAtTheNextStart)
{
    const QTemporaryDir folder;
    const QString path = folder.filePath("unsent.sqlite");
    const Json ada = gate.signIn("ada@example.org");
    {
        const auto stage = program(ada, path);
        ASSERT_TRUE(startTalking(*stage));
        EXPECT_TRUE(type(*stage, "remember the milk", ""));
        ASSERT_TRUE(stage->runUntil([&] {
            return !stage->companion->session().state().latestOutputTranscript().isEmpty();
        }));
        stage->run(3s);
        EXPECT_TRUE(type(*stage, "compare two databases", ""));
        ASSERT_TRUE(stage->runUntil([&] {
            return stage->companion->memory().workingContext.promptText().contains("Deep Thinking");
        }));
        for (const char* text : {"and the eggs", "that is all"}) type(*stage, text, "");
        stage->run(3s);
    }
    for (int start = 0; start < 2; ++start) { // the second one finds it on the server
        const auto stage = program(ada, path);
        const auto& entries = stage->companion->memory().sessionHistory.entries();
        ASSERT_EQ(entries.size(), 1);
        EXPECT_EQ(entries[0]->endReason, "interrupted");
        EXPECT_EQ(entries[0]->transcriptEntries.at(0).text, "remember the milk");
        ASSERT_EQ(stage->projects().liveRuns().size(), 1);
        EXPECT_EQ(stage->projects().liveRuns()[0].endReason, "interrupted");
        EXPECT_EQ(
            textsOf(*stage, QuillfernProjectMessageKind::LiveTranscript).count("remember the milk"),
            1);
        EXPECT_EQ(textsOf(*stage, QuillfernProjectMessageKind::AssistantText).size(), 1);
        EXPECT_EQ(workingSummary(stage->projects().projects()[0]).count("remember the milk"), 1);
        finish(*stage);
    }

    // What ended as it should is there once.
    {
        const auto stage = program(ada, path);
        ASSERT_TRUE(startTalking(*stage));
        EXPECT_TRUE(type(*stage, "goodbye", ""));
        stage->run(3s);
        stage->companion->stop();
    }
    const auto stage = program(ada, path);
    std::multiset<QString> reasons; // each program has a time of its own, so in any order
    for (const auto& entry : stage->companion->memory().sessionHistory.entries())
        reasons.insert(entry->endReason);
    EXPECT_EQ(reasons, (std::multiset<QString>{"interrupted", "user_stopped"}));
}
