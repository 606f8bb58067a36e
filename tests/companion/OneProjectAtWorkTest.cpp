#include "WorkFixture.h"
#include "bar/control/AdaptiveBarAnswers.h"
#include "challenges/ChallengeCurriculumLibrary.h"
#include "live/providers/LiveToolCalls.h"
#include "projects/ProjectContext.h"
#include "projects/ProjectTitles.h"

#include <gmock/gmock.h>

#include <random>

using Status = GeminiLiveSessionStatus;
using testing::AllOf, testing::HasSubstr, testing::Not;

namespace {

class OneProjectAtWorkTest : public WorkFixture { };

TEST_F(OneProjectAtWorkTest, WhatIsDoneCountsWhereTheTalkIs)
{
    const auto other = add("Other", "Sing Dance");
    const auto blog = add("Blog", "Draft Publish");
    resume(blog);
    stage->projects().selectProject(other.projectID);
    stage->run();
    EXPECT_EQ(shownSteps(), "Draft Publish");
    show("Blog", "Draft* Publish");
    EXPECT_EQ(shownSteps(), "Draft* Publish");
    expectPlans({{"Blog", "Draft* Publish"}, {"Other", "Sing Dance"}});
}

TEST_F(OneProjectAtWorkTest, WhoResumesAnotherProjectTakesTheSessionThere)
{
    const auto other = add("Other", "Sing Dance");
    companion().projects().instruct("Sing with me");
    const auto blog = add("Blog", "Draft Publish");
    companion().projects().instruct("Write with me");
    resume(blog);
    EXPECT_EQ(stage->client->setup.workflowID, std::nullopt);
    EXPECT_THAT(stage->client->setup.sessionContextText.toStdString(), HasSubstr("Write with me"));
    talk("About the blog");
    stage->model().onToolCall(
        GeminiQuillfernDirective{.titleText = "Next step", .shouldShowPanel = true});
    ASSERT_EQ(stage->shown().content.card.titleText, "Next step");

    resume(other);
    const std::string context = stage->client->setup.sessionContextText.toStdString();
    EXPECT_THAT(context, testing::AllOf(HasSubstr("Sing with me"), HasSubstr("Dance")));
    EXPECT_THAT(context, testing::Not(HasSubstr("Write with me")));
    EXPECT_EQ(shownSteps(), "Sing Dance");
    EXPECT_EQ(stage->shown().content.card.bodyText, "Sing") << "not what the blog needs next";
    EXPECT_EQ(stage->shown().content.mode, AdaptiveBarMode::RichCard);
    talk("About songs");
    show("Other", "Sing* Dance");
    companion().stopSession();
    EXPECT_EQ(said(blog), QStringList("About the blog"));
    EXPECT_EQ(said(other), QStringList("About songs"));
    expectPlans({{"Blog", "Draft Publish"}, {"Other", "Sing* Dance"}});
}

TEST_F(OneProjectAtWorkTest, APlanForSomethingElseGetsAProjectOfItsOwn)
{
    const auto setup = add("Setup", "Open* Check* Install* Start Sign Ask Rest");
    resume(setup);
    const auto* const client = stage->client;
    talk("How far am I?");
    show("Blog", "Draft Publish");
    EXPECT_EQ(titleAtWork(), "Blog");
    EXPECT_EQ(shownSteps(), "Draft Publish");
    talk("Now the blog");

    // As the planner answers, by voice or by typing.
    const PlanSteps video = planOf("", "Write Record Cut").tasks;
    drawUp({.titleText = "Video", .steps = video}, PlanPurpose::New);
    EXPECT_EQ(titleAtWork(), "Video");
    EXPECT_EQ(stage->client, client) << "the talk goes on";
    const auto place = *companion().memory().atWork.selection();
    talk("Now the video");

    // The talk comes back to an earlier plan.
    show("Blog", "Draft* Publish");
    EXPECT_EQ(titleAtWork(), "Blog");
    companion().stopSession();
    EXPECT_EQ(said(setup), QStringList("How far am I?"));
    EXPECT_EQ(said(place), QStringList("Now the video"));
    EXPECT_EQ(titleAtWork(), "Blog");
    expectPlans({{"Setup", "Open* Check* Install* Start Sign Ask Rest"}, {"Blog", "Draft* Publish"},
        {"Video", "Write Record Cut"}});
}

TEST_F(OneProjectAtWorkTest, AnUntitledProjectTakesTheNameOfItsFirstPlan)
{
    const auto untitled = add(defaultProjectTitle());
    const auto named = add("Garden");
    resume(untitled);
    show("Blog", "Draft Publish");
    EXPECT_EQ(titleAtWork(), "Blog");
    resume(named);
    show("Roses", "Dig Plant");
    EXPECT_EQ(titleAtWork(), "Garden");
    expectPlans({{"Blog", "Draft Publish"}, {"Garden", "Dig Plant"}});
}

TEST_F(OneProjectAtWorkTest, APlanFromTheIdleBarReplacesNoOther)
{
    add("Setup", "Open* Check Install");
    ASSERT_TRUE(companion().bar().sendComposerMessage("Make a plan for a small blog"));
    ASSERT_TRUE(stage->runUntil(
        [&] { return !companion().state().screenQuestionHistoryEntries().empty(); }));
    EXPECT_NE(titleAtWork(), "Setup");
    EXPECT_FALSE(companion().memory().atWork.plan()->tasks.empty());
    EXPECT_EQ(stage->projects().projects().size(), 2);
    EXPECT_EQ(plansIn(stage->projects())["Setup"], "Open* Check Install");
}

TEST_F(OneProjectAtWorkTest, AChangedPlanStaysInItsProject)
{
    const auto blog = add("Blog", "Draft* Publish");
    for (const bool isInSession : {false, true}) {
        if (isInSession) resume(blog);
        const QString steps = isInSession ? "Uno Dos" : "Begin Think Print";
        drawUp({.steps = planOf("", steps).tasks}, PlanPurpose::Change);
        EXPECT_EQ(plansIn(stage->projects()), (Plans{{"Blog", "Draft* " + steps}})) << isInSession;
        EXPECT_EQ(shownSteps(), "Draft* " + steps);
    }
    expectPlans({{"Blog", "Draft* Uno Dos"}});
}

TEST_F(OneProjectAtWorkTest, AHiddenPlanStaysInItsProject)
{
    resume(add("Blog", "Draft* Publish"));
    const QString seen = companion().memory().atWork.plan()->summaryText();
    const Json answer = answerToolCall(
        LiveTool::UpdateTodoPlan, {{"hidePlan", true}}, stage->model(), stage->clock.now());
    stage->run(1s);
    EXPECT_EQ(answer.value("kept_plan", ""), seen.toStdString());
    EXPECT_EQ(shownSteps(), "");
    drawUp({.action = QuillfernWorkingPlanPatchAction::Clear}, PlanPurpose::Change);
    expectPlans({{"Blog", "Draft* Publish"}});
}

TEST_F(OneProjectAtWorkTest, APlanThatIsShownOrHiddenIsAmongItsProjectsEvents)
{
    const auto events = [this] {
        return companion().memory().workingContext.promptText().section("Recent events:", 1);
    };
    const auto other = add("Other");
    resume(add("Blog", "Draft Publish"));
    show("Blog", "Draft* Publish");
    show("Blog", "Draft* Publish*"); // nothing new
    stage->model().onToolCall(GeminiLiveTodoPlanDirective{.shouldHidePlan = true});
    stage->run(1s);
    EXPECT_EQ(events(),
        "\n- [plan_update] The current task plan is now: Blog."
        "\n- [plan_update] The visible task plan was cleared.");
    resume(other);
    EXPECT_EQ(events(), " None.");
}

TEST_F(OneProjectAtWorkTest, ABlankSummaryKeepsTheOldOne)
{
    const auto blog = add("Blog");
    for (const char* summary : {"Half way", " "})
        companion().projects().applyTurn(companion().memory().atWork.place(),
            {"How far am I?", "Look", QuillfernWorkingContextPatch{.summaryText = summary}, {},
                {}});
    EXPECT_EQ(workingSummary(*stage->projects().project(blog.projectID)), "Half way");
}

TEST_F(OneProjectAtWorkTest, ATalkStaysWhereNoPlanIsCalledAsItSays)
{
    resume(add("Kitchen"));
    havePlanned({{"question", "Add a shelf"}, {"planAction", "modify"}, {"plan", "Shelves"}},
        newPlan("Shelves", "Saw Drill"));
    EXPECT_EQ(titleAtWork(), "Kitchen");
    letAnswerIn();
    EXPECT_EQ(titleAtWork(), "Kitchen");
}

TEST_F(OneProjectAtWorkTest, WhoLooksIntoAnotherProjectStaysAtWorkInTheirs)
{
    const auto other = add("Other", "Sing Dance");
    const auto blog = add("Blog", "Draft Publish");
    const auto look = [&] {
        stage->projects().selectProject(other.projectID);
        stage->run();
        EXPECT_EQ(titleAtWork(), "Blog");
    };
    resume(blog);
    look();
    companion().session().settings().setResponseLanguagePreference(
        GeminiResponseLanguagePreference::TraditionalChineseTaiwan); // restarts the session
    stage->run();
    EXPECT_EQ(stage->status(), Status::Connected);
    EXPECT_EQ(stage->projects().liveRuns().front().projectID, blog.projectID);
    EXPECT_EQ(shownSteps(), "Draft Publish");
    look();
    companion().stopSession();
    EXPECT_EQ(titleAtWork(), "Blog");
    stage->run();
    companion().startLiveMode();
    stage->run();
    EXPECT_EQ(titleAtWork(), "Blog");
    EXPECT_EQ(shownSteps(), "Draft Publish");
}

TEST_F(OneProjectAtWorkTest, AFinishedPlanKeepsItsProject)
{
    resume(add("Blog", "Draft* Publish*"));
    show("Video", "Write Record");
    EXPECT_EQ(titleAtWork(), "Video");
    drawUp(newPlan("Song", "Hum Sing"), PlanPurpose::New);
    EXPECT_EQ(titleAtWork(), "Song");
    show("", "Think");
    EXPECT_EQ(titleAtWork(), "Untitled project");
    show("", "Think*");
    show("Poem", "Rhyme");
    expectPlans({{"Blog", "Draft* Publish*"}, {"Video", "Write Record"}, {"Song", "Hum Sing"},
        {"Untitled project", "Think*"}, {"Poem", "Rhyme"}});
}

TEST_F(OneProjectAtWorkTest, AFinishedChallengeKeepsItsItems)
{
    auto& challenges = companion().memory().challenges;
    companion().guidedProjects().startChallengeFromURL(
        QUrl("quillfern://challenges/vibe-code-launch-saas"));
    ASSERT_TRUE(stage->runUntil([&] { return stage->status() == Status::Connected; }));
    const QString challenge = titleAtWork();
    EXPECT_EQ(companion().session().settings().instructions(), SessionInstructions());
    ChallengeProgressUpdate everything{.challengeID = challenges.activeChallenge()->challengeID};
    for (const auto& milestone : challenges.activeChallenge()->milestones)
        for (const auto& checkpoint : milestone.checkpoints)
            everything.completedCheckpointIDs += checkpoint.id;
    challenges.updateProgress(everything);
    const QString items = plansIn(stage->projects())[challenge];
    show("Blog", "Draft Publish");
    EXPECT_EQ(titleAtWork(), "Blog");
    expectPlans({{challenge, items}, {"Blog", "Draft Publish"}});
}

// A message stays for a while, and then the model must not speak of a card that nobody sees.
TEST_F(OneProjectAtWorkTest, TheModelLearnsThatAMessageHasKeptItsCardAway)
{
    resume(add("Blog", "Draft"));
    const GeminiQuillfernDirective card{.copyableText = "ls", .shouldShowPanel = true};
    const auto isShown = [&] {
        const Json answer = stage->model().onToolCall(card);
        EXPECT_EQ(answer["result"], "ok") << "or it calls again at once";
        return answer.value("is_shown", true);
    };
    const auto seen = [&] { return stage->shown().content.card.copyableText; };
    EXPECT_TRUE(isShown());
    companion().askScreenQuestion("  ");
    EXPECT_FALSE(isShown());
    EXPECT_EQ(seen(), std::nullopt);
    stage->run(20s);
    EXPECT_TRUE(isShown());
    EXPECT_EQ(seen(), "ls");
}

TEST_F(OneProjectAtWorkTest, InstructionsBelongToTheirProject)
{
    const auto instructions = [&] { return companion().session().settings().instructions().text; };
    const auto blog = add("Blog", "Draft");
    const QString long12000 = QString("Be kind. ").repeated(1400).left(12000);
    companion().projects().instruct(long12000);
    EXPECT_EQ(instructions(), long12000);

    auto& guided = companion().guidedProjects();
    guided.importSessionInstructionTemplate(QUrl("quillfern://projects/weekly-product-video"));
    const auto& state = companion().state().sessionInstructionTemplateImportState;
    ASSERT_TRUE(
        waitUntil([&] { return std::holds_alternative<SessionInstructionTemplate>(state()); }));
    const QString guide = std::get<SessionInstructionTemplate>(state()).sessionInstructions;
    resume(blog);
    stage->model().onToolCall(
        GeminiQuillfernDirective{.titleText = "For the blog", .shouldShowPanel = true});
    guided.applySessionInstructionTemplateImport();
    stage->run();
    EXPECT_EQ(instructions(), guide);
    EXPECT_NE(stage->shown().content.card.titleText, "For the blog");
    companion().stopSession();
    const auto video = *companion().memory().atWork.selection();

    companion().startQuickLiveMode();
    stage->run();
    EXPECT_EQ(instructions(), "");
    talk("Something new");
    resume(blog);
    EXPECT_EQ(instructions(), long12000);
    EXPECT_FALSE(companion().memory().workingContext.promptText().contains("Be kind"));
    runTask([&](std::stop_token stop) { return companion().finish(stop); });

    startProgram();
    EXPECT_EQ(instructions(), long12000) << "after a restart";
    resume(video);
    EXPECT_EQ(instructions(), guide);
}

TEST_F(OneProjectAtWorkTest, OlderInstructionsMoveToTheirProject)
{
    using namespace UserDefaultsKeyCatalog;
    const auto guide = companion().projects().addProject({.title = "Guide",
        .sourceType = QuillfernProjectSourceType::GuidedTemplate,
        .sourceSlug = "weekly-product-video"});
    const auto blog = add("Blog");
    runTask([&](std::stop_token stop) { return companion().finish(stop); });
    for (const char* slug : {"weekly-product-video", ""}) {
        stage->settings.set(geminiLiveSessionContextText, "Be " + QString(slug));
        stage->settings.set(geminiLiveSessionSourceTemplateSlug, slug);
        stage->companion = nullptr;
        stage->companion = std::make_unique<CompanionManager>(stage->services());
        companion().start();
        ASSERT_TRUE(waitUntilLoaded(*stage));
        const auto& place = *slug ? guide : blog;
        EXPECT_EQ(sessionInstructions(*stage->projects().project(place.projectID)).text,
            "Be " + QString(slug));
        EXPECT_EQ(stage->settings.text(geminiLiveSessionContextText), "");
    }
}

TEST_F(OneProjectAtWorkTest, AnOlderPlanWithoutAProjectGetsOne)
{
    const QuillfernWorkingContextSnapshot context{.summaryText = "Half way",
        .activePlan = QuillfernWorkingPlan{.titleText = "Blog",
            .steps = planOf("", "Draft* Publish").tasks,
            .version = 3,
            .updatedAt = stage->clock.now()}};
    runTask([&](std::stop_token stop) -> Task<> {
        co_await companion().storage().finish(stop); // or its own context might arrive later
        const auto token = *co_await stage->account->validAccessToken(stop);
        const GeminiLiveServerStorageClient client(stage->backend);
        co_await client.post(StorageRoutes::workingContextSync, {context}, token, stop);
    });
    for (int start = 0; start < 2; ++start) {
        startProgram();
        EXPECT_EQ(titleAtWork(), "Blog");
        EXPECT_EQ(companion().memory().workingContext.currentSnapshot().summaryText, "Half way");
        expectPlans({{"Blog", "Draft* Publish"}});
    }
    startProgram();
    companion().projects().deleteAllProjects();
    companion().signOut(); // the working context at the server keeps the plan
    runTask([&](std::stop_token stop) { return companion().storage().finish(stop); });
    startProgram();
    expectPlans({});
}

TEST_F(OneProjectAtWorkTest, AStepIsDoneJustAfterThePlanWasDrawnUp)
{
    companion().startLiveMode();
    stage->run();
    stage->model().onToolCall(GeminiLiveDeepThinkingRequest{.id = QUuid::createUuid(),
        .questionText = "Build a small blog",
        .intent = GeminiLiveDeepThinkingIntent::Plan});
    ASSERT_TRUE(stage->runUntil([&] { return companion().memory().atWork.plan().has_value(); }));
    auto plan = *companion().memory().atWork.plan();
    plan.tasks[0].status = GeminiLiveTodoTaskStatus::Done;
    stage->model().onToolCall(GeminiLiveTodoPlanDirective{.plan = plan});
    EXPECT_TRUE(isComplete(companion().memory().atWork.plan()->tasks[0].status));

    const Plans before = plansIn(stage->projects());
    show("Other", "Sing Dance");
    EXPECT_EQ(plansIn(stage->projects()), before) << "not so soon";
    stage->run(20s);
    show("Other", "Sing Dance");
    EXPECT_EQ(plansIn(stage->projects()).size(), 2);
}

TEST_F(OneProjectAtWorkTest, ATalkWhoseProjectIsDeletedIsInTheHistoryAlone)
{
    const auto other = add("Other", "Sing Dance");
    resume(add("Blog", "Draft Publish"));
    talk("Lost");
    companion().projects().deleteProject(companion().memory().atWork.project()->id);
    talk("Still there");
    show("Blog", "Draft* Publish");
    companion().askScreenQuestion("What is this?");
    stage->confirmsAtOnce = false;
    stage->model().onError(QuillfernLiveClientError("lost"));
    stage->run(600s);
    EXPECT_FALSE(companion().session().state().isActive());
    EXPECT_EQ(companion().state().sessionHistoryEntries().size(), 1);
    EXPECT_EQ(said(other), QStringList());
    expectPlans({{"Other", "Sing Dance"}});
}

TEST_F(OneProjectAtWorkTest, ASilentSessionLeavesNothing)
{
    for (const bool isSummedUp : {true, false}) {
        add("Blog");
        companion().startQuickLiveMode();
        stage->run(6s); // the model has been asked to invite them
        EXPECT_EQ(stage->projects().projects().size(), 2);
        stage->model().onOutputTranscript("What do you want to work on?");
        stage->run(1s);
        if (isSummedUp)
            companion().bar().summarizeAndEndLiveSession();
        else
            companion().stopSession();
        stage->run(1s);
        EXPECT_EQ(stage->status(), Status::Disconnected);
        EXPECT_FALSE(shouldShowSessionEndSurface(stage->shown()));
        EXPECT_EQ(companion().session().state().lastErrorMessage(), std::nullopt);
        EXPECT_TRUE(companion().state().sessionHistoryEntries().empty());
        EXPECT_EQ(titleAtWork(), "Blog");
        companion().projects().deleteProject(companion().memory().atWork.project()->id);
    }
    companion().startLiveMode(); // without any project
    stage->run(1s);
    companion().stopSession();
    expectPlans({});
}

TEST_F(OneProjectAtWorkTest, AGuidedProjectThatIsOpenedSignedOutWaitsForWhoSignsIn)
{
    add("Ada's");
    auto& guided = companion().guidedProjects();
    const auto& state = companion().state().sessionInstructionTemplateImportState;
    const QUrl link("quillfern://projects/weekly-product-video");
    const auto isReady = [&] {
        return std::holds_alternative<SessionInstructionTemplate>(state());
    };

    guided.importSessionInstructionTemplate(link);
    ASSERT_TRUE(waitUntil(isReady));
    companion().signOut();
    stage->signIn(gate.signIn("bob@example.org"));
    EXPECT_FALSE(isReady()) << "it was Ada's";

    companion().signOut();
    guided.importSessionInstructionTemplate(link);
    ASSERT_TRUE(waitUntil(isReady));
    stage->signIn(gate.signIn("cleo@example.org"));
    ASSERT_TRUE(waitUntilLoaded(*stage));
    ASSERT_TRUE(isReady());
    guided.applySessionInstructionTemplateImport();
    EXPECT_EQ(stage->projects().projects().size(), 1);
}

TEST_F(OneProjectAtWorkTest, LikeStepsMakeNoPlanTheSame)
{
    const Plans both{{"Garden", "Decide* List Begin"}, {"Wedding", "Decide List Begin"}};
    const Plans garden{{"Garden", "Decide* List Begin"}};
    const auto planned = [this](std::optional<QString> title, std::optional<PlanPurpose> purpose) {
        return [=, this] {
            havePlanned("A plan", newPlan(title, "Decide List Begin"), purpose);
            letAnswerIn();
        };
    };
    const struct {
        const char* name;
        std::function<void()> act;
        Plans plans;
        QString atWork;
    } cases[] = {
        {"asked for as new", planned("Wedding", PlanPurpose::New), both, "Wedding"},
        {"another title", planned("Wedding", {}), both, "Wedding"},
        {"the same title", planned("Plan for the garden", {}), garden, "Garden"},
        {"no title", planned({}, {}), garden, "Garden"},
        {"asked for as a change", planned("Roses", PlanPurpose::Change), garden, "Garden"},
        {"typed",
            [&] {
                type("A party", newPlan("Garden party", "Decide List Begin"));
                letAnswerIn();
            },
            {{"Garden", "Decide* List Begin"}, {"Garden party", "Decide List Begin"}},
            "Garden party"},
        {"shown", [&] { show("Wedding", "Decide List Begin"); }, both, "Wedding"},
        {"shown anew", [&] { show("Garden plan", "Decide List Begin"); }, garden, "Garden"},
        {"shown under way", [&] { show("Outdoors", "Decide* List* Begin"); },
            {{"Garden", "Decide* List* Begin"}}, "Garden"},
        {"shown, and back",
            [&] {
                show("Wedding", "Decide List Begin");
                show("Garden", "Decide* List* Begin");
            },
            {{"Garden", "Decide* List* Begin"}, {"Wedding", "Decide List Begin"}}, "Garden"},
        {"sketched while it is planned",
            [&] {
                havePlanned("A plan", newPlan("Wedding", "Decide List Begin"), PlanPurpose::New);
                show("Wedding", "Propose Marry");
                letAnswerIn();
            },
            both, "Wedding"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        companion().projects().deleteAllProjects();
        resume(add("Garden", "Decide* List Begin"));
        each.act();
        EXPECT_EQ(plansIn(stage->projects()), each.plans);
        EXPECT_EQ(stage->projects().projects().size(), each.plans.size());
        EXPECT_EQ(titleAtWork(), each.atWork);
        EXPECT_EQ(shownSteps(), each.plans.at(each.atWork));
    }
    expectPlans(both);
}

TEST_F(OneProjectAtWorkTest, AnAnswerGoesWhereItWasAskedFor)
{
    QuillfernProjectSelection other, blog;
    const auto select = [&] { stage->projects().selectProject(other.projectID); };
    const Plans done{{"Blog", "Draft* Publish*"}, {"Other", "Sing Dance"}};
    const Plans video{{"Blog", "Draft Publish"}, {"Other", "Sing Dance"}, {"Video", "Film Cut"}};
    const struct {
        const char* name;
        QuillfernWorkingPlanPatch patch;
        std::function<void()> meanwhile;
        Plans plans;
        QString atWork;
        QStringList filedIn;
    } cases[] = {
        {"another is selected", allDone, select, done, "Other", {"Blog"}},
        {"a talk begins elsewhere", allDone, [&] { resume(other); }, done, "Other", {"Blog"}},
        {"a talk begins there", allDone, [&] { resume(blog); }, done, "Blog", {"Blog"}},
        {"it is deleted", allDone, [&] { companion().projects().deleteProject(blog.projectID); },
            {{"Other", "Sing Dance"}}, "Other", {}},
        {"it is rewritten", allDone,
            [&] { drawUp(newPlan({}, "Think Print"), PlanPurpose::Change); },
            {{"Blog", "Think Print"}, {"Other", "Sing Dance"}}, "Blog", {"Blog"}},
        {"a plan is hidden", {.action = QuillfernWorkingPlanPatchAction::Clear}, select,
            {{"Blog", "Draft Publish"}, {"Other", "Sing Dance"}}, "Other", {"Blog"}},
        {"a new plan", newPlan("Video", "Film Cut"), [] {}, video, "Video", {"Video"}},
        {"a new plan, and another is selected", newPlan("Video", "Film Cut"), select, video,
            "Other", {"Video"}},
        {"a new plan, and a talk begins", newPlan("Video", "Film Cut"), [&] { resume(blog); },
            video, "Blog", {"Video"}},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        companion().stopSession();
        companion().projects().deleteAllProjects();
        other = add("Other", "Sing Dance");
        blog = add("Blog", "Draft Publish");
        type(each.name, each.patch);
        each.meanwhile();
        stage->run();
        letAnswerIn();
        EXPECT_EQ(plansIn(stage->projects()), each.plans);
        EXPECT_EQ(titleAtWork(), each.atWork);
        EXPECT_EQ(shownSteps(), each.plans.at(each.atWork));
        EXPECT_EQ(whereIs(each.name), each.filedIn);
        EXPECT_EQ(
            stage->shown().content.screenQuestionAnswerPreview.value().answerText, "Very well.");
        const bool isHere = each.filedIn.contains(each.atWork);
        EXPECT_EQ(companion().memory().workingContext.promptText().contains(each.name), isHere);
        if (stage->status() == Status::Connected)
            EXPECT_EQ(stage->client->texts.filter(each.name).size(), isHere);
        for (const auto& project : stage->projects().projects())
            EXPECT_EQ(
                workingSummary(project).contains(each.name), each.filedIn.contains(project.title));
    }
    expectPlans(video);
}

TEST_F(OneProjectAtWorkTest, AThoughtOutAnswerStaysInThePartOfTheTalkThatAskedForIt)
{
    resume(add("Blog", "Draft Publish"));
    talk("Which database?");
    holdAnswer("project-plan",
        {{"mode", "answer"}, {"model", "model"}, {"answer_text", "The small one."}}, [&] {
            stage->model().onToolCall(
                GeminiLiveDeepThinkingRequest{QUuid::createUuid(), "Which database?"});
        });
    show("Video", "Write Record");
    talk("Now the video");
    gate.release();
    ASSERT_TRUE(stage->runUntil([&] { return !stage->client->texts.empty(); }));
    companion().stopSession();
    EXPECT_EQ(whereIs("The small one."), QStringList("Blog"));
    EXPECT_EQ(whereIs("Now the video"), QStringList("Video"));
}

TEST_F(OneProjectAtWorkTest, AQuestionTakesAlongThePlanThatItWasAskedOf)
{
    const auto other = add("Other", "Sing Dance");
    add("Blog", "Draft Publish");
    holdAnswer("context-turn", {}, [&] {
        companion().askScreenQuestion("I have finished this step");
        stage->projects().selectProject(other.projectID); // before the picture is taken
    });
    const auto request =
        std::ranges::find(gate.requests, *gate.heldRoute, &ServiceGate::Request::route);
    EXPECT_THAT(request->body.toStdString(), HasSubstr("Publish"));
}

TEST_F(OneProjectAtWorkTest, ALateStepCountsForItsOwnChallenge)
{
    auto& challenges = companion().memory().challenges;
    const auto begin = [&](const QString& slug) {
        companion().planning().applyProjectPlanResult(
            ProjectPlanChallenge{
                .challenge = *ChallengeCurriculumLibrary::record(slug, stage->clock.now())},
            "Goal", companion().memory().atWork.place());
    };
    const auto& slugs = ChallengeCurriculumLibrary::templateSlugs();
    begin(slugs[0]);
    type("All done", allDone);
    begin(slugs[1]);
    letAnswerIn();
    EXPECT_FALSE(challenges.record(slugs[0])->completedStepIDs.empty());
    EXPECT_TRUE(challenges.record(slugs[1])->completedStepIDs.empty());
    EXPECT_TRUE(challenges.isCurrentChallenge(slugs[1]));
}

TEST_F(OneProjectAtWorkTest, ThePlannerChangesThePlanThatItWasAskedToChange)
{
    resume(add("Blog", "Draft Publish"));
    havePlanned("Split the plan", newPlan("Blog", "Think Draft Publish"), PlanPurpose::Change);
    show("Video", "Film Cut");
    letAnswerIn();
    EXPECT_EQ(titleAtWork(), "Video");
    EXPECT_EQ(shownSteps(), "Film Cut");
    EXPECT_THAT(
        stage->client->lastText().toStdString(), HasSubstr("project that it was asked for"));

    stage->run(3s);
    havePlanned("Simpler", newPlan("Video", "Snap"), PlanPurpose::Change);
    companion().projects().deleteProject(companion().memory().atWork.project()->id);
    letAnswerIn();
    EXPECT_THAT(stage->client->lastText().toStdString(), HasSubstr("did not apply"));
    expectPlans({{"Blog", "Think Draft Publish"}});

    stage->run(3s);
    show("Blog", "Think Draft Publish");
    havePlanned("Simpler", newPlan("Blog", "Write"), PlanPurpose::Change);
    companion().projects().applyTurn(companion().memory().atWork.place(),
        {.planPatch = newPlan("Blog", "Film Cut"), .purpose = PlanPurpose::Change});
    letAnswerIn();
    EXPECT_THAT(stage->client->lastText().toStdString(),
        AllOf(HasSubstr("Speakable answer: The plan was changed or deleted meanwhile"),
            HasSubstr("did not apply")));
    EXPECT_THAT(companion().memory().workingContext.promptText().toStdString(),
        Not(HasSubstr("Created a detailed plan with 1 steps")));
    EXPECT_EQ(shownSteps(), "Film Cut");
}

TEST_F(OneProjectAtWorkTest, APlanOutlivesTheConnectionOnWhichItWasAskedFor)
{
    const auto hasPlan = [this] { return shownSteps() == "Dig Plant"; };
    for (const auto& when : {0s, 3s, 4s}) { // lost, connecting, connected
        SCOPED_TRACE(when.count());
        resume(add("Garden"));
        talk("Plan my garden");
        havePlanned("A garden", newPlan("Garden", "Dig Plant"), PlanPurpose::New);
        stage->confirmsAtOnce = false;
        stage->model().onError(QuillfernLiveClientError("Connection lost (code: 1006)"));
        const auto connect = [&] {
            stage->run(3s);
            stage->client->confirmation.resolve(true);
            stage->run();
        };
        if (when == 3s) stage->run(3s);
        if (when == 4s) connect();
        gate.release();
        ASSERT_TRUE(stage->runUntil(hasPlan));
        if (when < 4s) connect();
        EXPECT_THAT(stage->client->lastText().toStdString(), HasSubstr("A garden"));
        EXPECT_EQ(stage->status(), Status::Connected);
        companion().stopSession();
        stage->confirmsAtOnce = true;
    }
}

TEST_F(OneProjectAtWorkTest, ATalkThatIsBeingSummedUpKeepsItsProject)
{
    QuillfernProjectSelection other;
    const auto quickStart = [&] { companion().startQuickLiveMode(); };
    const std::function<void()> starts[] = {quickStart,
        [&] { companion().liveMode().startLiveMode(LiveMode::WhenRunning::Restart, other); }};
    for (const auto& start : starts) {
        other = add("Other");
        quickStart();
        stage->run();
        const auto first = *companion().memory().atWork.selection();
        talk("First");
        companion().session().endSessionWithSummary();
        stage->run();
        ASSERT_EQ(stage->status(), Status::Stopping);
        start();
        const auto second = *companion().memory().atWork.selection();
        stage->run();
        EXPECT_TRUE(companion().memory().atWork.isInSession());
        talk("Second");
        companion().stopSession();
        EXPECT_EQ(said(first), QStringList("First"));
        EXPECT_EQ(said(second), QStringList("Second"));
    }
    runTask([&](std::stop_token stop) { return companion().finish(stop); });
    startProgram();
    EXPECT_EQ(stage->projects().projects().size(), 5);
}

TEST_F(OneProjectAtWorkTest, WhatComesDuringASummaryLeavesItInItsProject)
{
    const auto blog = add("Blog", "Draft Publish");
    resume(blog);
    talk("About the blog");
    type("A video", newPlan("Video", "Film Cut"));
    const WorkPlace asked = companion().memory().atWork.place();
    companion().session().endSessionWithSummary();
    letAnswerIn();
    companion().planning().applyProjectPlanResult(
        ProjectPlanWorkingPlan{.planPatch = newPlan("Song", "Hum Sing")}, "A song", asked);
    EXPECT_EQ(titleAtWork(), "Blog");
    ASSERT_TRUE(stage->runUntil([&] { return stage->status() == Status::Disconnected; }));
    stage->run();
    EXPECT_EQ(stage->projects().messagesForSession(blog.sessionID).back().kind,
        QuillfernProjectMessageKind::SessionSummary);
    EXPECT_EQ(titleAtWork(), "Song");
}

TEST_F(OneProjectAtWorkTest, ALatePlanOrLinkTakesOverNoTalkThatHasBegunSince)
{
    const QString slug = "vibe-code-launch-saas";
    gate.heldRoute = "projects/list";
    stage = std::make_unique<LiveCompanionStage>(gate.signIn("ada@example.org"), gate.address());
    companion().guidedProjects().startChallengeFromURL(QUrl("quillfern://challenges/" + slug));
    const WorkPlace asked = companion().memory().atWork.place();
    resume(add("Blog", "Draft Publish"));
    talk("Before");

    gate.release();
    ASSERT_TRUE(
        stage->runUntil([&] { return companion().memory().challenges.record(slug).has_value(); }));
    companion().planning().applyProjectPlanResult(
        ProjectPlanWorkingPlan{.planPatch = newPlan("Video", "Film Cut")}, "A video", asked);
    stage->run();
    EXPECT_EQ(titleAtWork(), "Blog");
    EXPECT_EQ(shownSteps(), "Draft Publish");
    EXPECT_FALSE(companion().memory().workingContext.promptText().contains("A video"));
    EXPECT_TRUE(companion().state().sessionHistoryEntries().empty()) << "the talk goes on";
    EXPECT_EQ(stage->projects().projects().size(), 3);
}

TEST_F(OneProjectAtWorkTest, ATalkThatMovesWhileItConnectsHasOneRun)
{
    for (const bool isDeleted : {false, true}) {
        companion().projects().deleteAllProjects();
        add("Blog", "Draft Publish");
        stage->confirmsAtOnce = false;
        companion().startLiveMode();
        stage->run();
        stage->client->confirmation.resolve(true);
        // In the turn in which it is connected, before the companion hears of that.
        std::function<void()> move = [&] {
            if (stage->status() != Status::Connected) return later(move);
            companion().projects().showPlan(
                planOf("Video", "Film Cut"), CompanionProjects::News::PlansAndSteps);
            if (isDeleted)
                companion().projects().deleteProject(companion().memory().atWork.project()->id);
        };
        later(move);
        stage->run();
        ASSERT_EQ(titleAtWork(), isDeleted ? "" : "Video");
        talk("Hello");
        companion().stopSession();
        EXPECT_EQ(stage->projects().liveRuns().size(), isDeleted ? 0 : 1);
        EXPECT_EQ(whereIs("Hello"), isDeleted ? QStringList() : QStringList("Video"));
    }
}

TEST_F(OneProjectAtWorkTest, NobodyHearsOfAProjectWithAnothersPlan)
{
    const auto other = add("Other", "Sing Dance");
    const auto blog = add("Blog", "Draft Publish");
    const auto& atWork = companion().memory().atWork;
    QStringList heard;
    const auto note = [&](const auto&) {
        EXPECT_TRUE(atWork.selection() == other || atWork.selection() == blog);
        heard += atWork.project()->title + ": " + atWork.plan()->titleText;
    };
    const Observation observations[] = {
        atWork.project.observeChanges(note), atWork.plan.observeChanges(note)};
    stage->projects().selectProject(other.projectID);
    EXPECT_EQ(heard, QStringList(2, "Other: Other"));
}

TEST_F(OneProjectAtWorkTest, APlanThatHasTheProjectsNameIsRenamedWithIt)
{
    const auto garden = add("Garden");
    resume(garden);
    show("Roses", "Dig Plant");
    companion().projects().renameProject(garden.projectID, "Yard");
    EXPECT_EQ(companion().memory().atWork.plan()->titleText, "Roses");

    const auto blog = add("Blog", "Draft Publish");
    resume(blog);
    talk("Hello");
    havePlanned("Split the plan", newPlan("Blog", "Think Draft Publish"), PlanPurpose::Change);
    companion().projects().renameProject(blog.projectID, "Diary");
    stage->run();
    EXPECT_EQ(stage->shown().plan.planTitle, "Diary");
    // Neither the planner nor the model knows of it.
    letAnswerIn();
    stage->run(21s);
    show("Blog", "Think Draft Publish");
    EXPECT_EQ(stage->shown().plan.planTitle, "Diary");

    companion().session().endSessionWithSummary();
    stage->run(3s);
    ASSERT_TRUE(waitUntil([&] { return stage->status() == Status::Disconnected; }));
    EXPECT_EQ(companion().session().state().latestSessionSummary()->titleText, "Diary");
    expectPlans({{"Diary", "Think Draft Publish"}, {"Yard", "Dig Plant"}});
    startProgram();
    EXPECT_EQ(planTitle(stage->projects().planItemsForProject(blog.projectID)), "Diary");
}

// Whatever somebody does, and however late an answer comes, each step and each word stays in the
// project where it belongs. Plain lists beside the program know what each project should hold.
class RandomPlans : public OneProjectAtWorkTest {
protected:
    using Steps = std::vector<std::pair<QString, bool>>; // labels, and whether they are done

    void step()
    {
        static constexpr void (RandomPlans::* steps[])() = {&RandomPlans::select,
            &RandomPlans::select, &RandomPlans::resumeAny, &RandomPlans::startOrStop,
            &RandomPlans::startOrStop, &RandomPlans::plan, &RandomPlans::plan, &RandomPlans::finish,
            &RandomPlans::finish, &RandomPlans::finish, &RandomPlans::rewrite, &RandomPlans::hide,
            &RandomPlans::deleteAny, &RandomPlans::changeUser, &RandomPlans::say,
            &RandomPlans::sumUp, &RandomPlans::askOrAnswer, &RandomPlans::askOrAnswer,
            &RandomPlans::askOrAnswer, &RandomPlans::askOrAnswer, &RandomPlans::askOrAnswer};
        (this->*steps[below(std::size(steps))])();
        stage->run(21s); // so that the model may replace a plan again
        std::erase_if(expected, [](const auto& entry) { return entry.second.empty(); });
        EXPECT_EQ(held(stage->projects()), expected);
    }
    // After a new start of the program
    void expectEverythingStored()
    {
        stop();
        runTask([&](std::stop_token stop) { return companion().finish(stop); });
        startProgram();
        EXPECT_EQ(held(stage->projects()), expected);
        for (const auto& session : std::vector(stage->projects().sessions()))
            runTask([&](std::stop_token stop) {
                return companion().storage().loadProjectMessages(session.id, stop);
            });
        std::multimap<QString, QUuid> words;
        for (const auto& message : stage->projects().messages())
            if (message.role == QuillfernProjectMessageRole::User)
                words.emplace(message.text, message.projectID);
        EXPECT_EQ(words, expectedWords);
    }
    static std::map<QUuid, Steps> held(const QuillfernProjectStore& store)
    {
        std::map<QUuid, Steps> plans;
        for (const auto& project : store.activeProjects())
            for (const auto& item : store.planItemsForProject(project.id))
                plans[project.id].emplace_back(item.title, isComplete(item.status));
        return plans;
    }

    std::map<QUuid, Steps> expected;
    std::multimap<QString, QUuid> expectedWords;
    std::mt19937 random;

private:
    struct Question {
        enum class Wish { Finish, Rewrite, Plan } wish;
        QString text;
        bool isTyped; // else the model has asked the planner
        QUuid project;
        Steps seen;
        Steps brought;
        int talkCount;
    };

    std::size_t below(std::size_t count) { return random() % count; }
    bool isTalking() const { return stage->status() == Status::Connected; }
    std::optional<QUuid> idAtWork()
    {
        if (!isTalking() && stage->status() != Status::Stopping)
            return stage->projects().selectedProjectID();
        return m_talkingIn && stage->projects().project(*m_talkingIn) ? m_talkingIn : std::nullopt;
    }
    std::optional<QuillfernProjectSelection> any()
    {
        auto projects = stage->projects().activeProjects();
        if (projects.empty()) return std::nullopt;
        // Not by their last change, which may be a summary that came when it liked.
        std::ranges::stable_sort(projects, {}, &QuillfernProject::createdAt);
        return stage->projects().selectProject(projects[below(projects.size())].id);
    }
    Steps newSteps()
    {
        Steps steps;
        for (std::size_t count = 1 + below(4); count > 0; --count)
            steps.emplace_back("step" + QString::number(++m_count), false);
        return steps;
    }
    static PlanSteps tasksOf(const Steps& steps)
    {
        PlanSteps tasks;
        for (const auto& [label, isDone] : steps)
            tasks.push_back({QString::number(tasks.size() + 1), label, {},
                isDone ? GeminiLiveTodoTaskStatus::Done : GeminiLiveTodoTaskStatus::Pending});
        return tasks;
    }

    // A planner sees nine steps, of which four may lie before the next one.
    static bool isSeenToTheEnd(const Steps& steps)
    {
        const auto next = std::ranges::find(steps, false, &Steps::value_type::second);
        return steps.size() <= 9 || steps.end() - next <= 5;
    }

    void select() { any(); }
    void resumeAny()
    {
        const auto place = any();
        if (!place) return;
        resume(*place);
        m_talkingIn = place->projectID;
        ++m_talkCount;
    }
    void startOrStop() { isTalking() ? stop() : start(); }
    void start()
    {
        const bool isQuick = below(2);
        isQuick ? companion().startQuickLiveMode() : companion().startLiveMode();
        ASSERT_TRUE(stage->runUntil([this] { return isTalking(); }));
        m_talkingIn = companion().memory().atWork.project()->id;
        ++m_talkCount;
        for (const auto& [text, project] : expectedWords)
            EXPECT_FALSE(isQuick && project == m_talkingIn) << text.toStdString();
    }
    void stop()
    {
        companion().stopSession();
        m_question = std::nullopt;
        gate.release();
    }
    void say()
    {
        if (!isTalking()) return;
        const QString text = "Word " + QString::number(++m_count);
        if (const auto current = idAtWork()) expectedWords.emplace(text, *current);
        talk(text);
    }
    // The next thing may not wait for the summary.
    void sumUp()
    {
        if (!isTalking()) return;
        say();
        companion().session().endSessionWithSummary();
        stage->run();
        if (below(2)) answer();
        if (below(2)) return below(2) ? start() : resumeAny();
        ASSERT_TRUE(stage->runUntil([&] { return stage->status() == Status::Disconnected; }));
    }
    void askOrAnswer() { m_question ? answer() : ask(); }
    void ask()
    {
        using enum Question::Wish;
        const auto current = idAtWork();
        if (!current) return;
        const Steps seen = expected[*current];
        const Question asked{.wish = seen.empty() ? Plan
                : isSeenToTheEnd(seen)            ? Question::Wish(below(3))
                                                  : Finish,
            .text = "Question " + QString::number(++m_count) + "?",
            .isTyped = !isTalking() || below(2),
            .project = *current,
            .seen = seen,
            .brought = newSteps(),
            .talkCount = m_talkCount};
        QuillfernWorkingPlanPatch patch{
            .action = QuillfernWorkingPlanPatchAction::Update, .steps = tasksOf(asked.brought)};
        if (asked.wish == Finish) patch = allDone;
        if (asked.wish == Plan) patch = {.titleText = asked.text, .steps = patch.steps};
        asked.isTyped ? type(asked.text, patch) : havePlanned(asked.text, patch, {});
        m_question = asked;
    }
    void answer()
    {
        using enum Question::Wish;
        const auto asked = std::exchange(m_question, std::nullopt);
        if (!asked) return;
        const bool isSameTalk = asked->talkCount == m_talkCount;
        if (!asked->isTyped && !(isSameTalk && isTalking())) return gate.release(); // nobody waits

        const bool isEnding = stage->status() == Status::Stopping;
        auto atWork = idAtWork();
        std::optional<QUuid> target;
        if (stage->projects().project(asked->project)) target = asked->project;
        letAnswerIn();

        Steps& steps = expected[asked->project];
        const auto isLeft = [&](const auto& step) {
            return std::ranges::count(steps, step.first, &Steps::value_type::first);
        };
        if (asked->wish == Plan) {
            if (!target || !steps.empty()) {
                target = stage->projects().projects().front().id;
                EXPECT_FALSE(expected.contains(*target));
                if (isSameTalk && !isEnding && (!atWork || atWork == asked->project))
                    atWork = m_talkingIn = target;
            }
            expected[*target] = asked->brought;
        } else if (std::ranges::all_of(asked->seen, isLeft)) {
            const auto wasSeen = [&](const auto& step) {
                return std::ranges::count(asked->seen, step.first, &Steps::value_type::first);
            };
            const auto added = std::ranges::find_if_not(steps, wasSeen);
            Steps changed(steps.begin(), added);
            for (auto& step : changed) step.second |= asked->wish == Finish;
            std::erase_if(changed, [](const auto& step) { return !step.second; });
            if (asked->wish == Rewrite)
                changed.insert(changed.end(), asked->brought.begin(), asked->brought.end());
            changed.insert(changed.end(), added, steps.end());
            steps = changed;
        }
        if (asked->isTyped && target) expectedWords.emplace(asked->text, *target);
        const auto& project = companion().memory().atWork.project();
        EXPECT_EQ(project ? std::optional(project->id) : std::nullopt, atWork);
    }
    void plan()
    {
        const Steps steps = newSteps();
        const QString title = "Plan " + steps[0].first;
        const auto current = idAtWork();
        const bool isEmpty = current && expected[*current].empty();
        const bool isShown = isTalking() && below(2);
        // The planner is drawing one up.
        const bool isIgnored =
            isShown && m_question && !m_question->isTyped && m_question->talkCount == m_talkCount;
        if (isShown)
            stage->model().onToolCall(GeminiLiveTodoPlanDirective{
                .plan = GeminiLiveTodoPlan{.titleText = title, .tasks = tasksOf(steps)}});
        else
            drawUp({.titleText = title, .steps = tasksOf(steps)}, PlanPurpose::New);
        if (isIgnored) return;
        const QUuid id = companion().memory().atWork.project()->id;
        EXPECT_EQ(id == current, isEmpty);
        EXPECT_TRUE(isEmpty || !expected.contains(id));
        expected[id] = steps;
        m_talkingIn = id;
    }
    void finish()
    {
        const auto current = idAtWork();
        if (!isTalking() || !current || expected[*current].empty()) return;
        Steps& steps = expected[*current];
        steps[below(steps.size())].second = true;
        stage->model().onToolCall(GeminiLiveTodoPlanDirective{
            .plan = GeminiLiveTodoPlan{.titleText = "In other words", .tasks = tasksOf(steps)}});
    }
    void rewrite()
    {
        const auto current = idAtWork();
        if (!current || expected[*current].empty() || !isSeenToTheEnd(expected[*current])) return;
        Steps& steps = expected[*current];
        std::erase_if(steps, [](const auto& step) { return !step.second; });
        const Steps added = newSteps();
        steps.insert(steps.end(), added.begin(), added.end());
        drawUp({.steps = tasksOf(added)}, PlanPurpose::Change);
    }
    void hide()
    {
        if (isTalking())
            stage->model().onToolCall(GeminiLiveTodoPlanDirective{.shouldHidePlan = true});
    }
    void deleteAny()
    {
        const auto place = below(2) ? any() : std::nullopt;
        if (!place) return;
        companion().projects().deleteProject(place->projectID);
        expected.erase(place->projectID);
        std::erase_if(
            expectedWords, [&](const auto& word) { return word.second == place->projectID; });
    }
    void changeUser()
    {
        m_question = std::nullopt;
        const auto signIn = [this](const QString& email) {
            companion().signOut();
            gate.release();
            stage->signIn(gate.signIn(email));
            ASSERT_TRUE(waitUntilLoaded(*stage));
        };
        if (below(2)) {
            signIn("bob@example.org");
            EXPECT_TRUE(stage->projects().projects().empty());
        }
        signIn("ada@example.org");
    }

    std::optional<QUuid> m_talkingIn;
    int m_talkCount = 0;
    std::optional<Question> m_question; // whose answer is out
    int m_count = 0;
};

TEST_F(RandomPlans, NoStepMovesToAnotherProject)
{
    const int sequences = std::max(8, qEnvironmentVariableIntValue("SEQUENCES"));
    const int first = qEnvironmentVariableIntValue("FIRST_SEQUENCE");
    for (int seed = first; seed < first + sequences && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        random.seed(unsigned(seed));
        for (int step = 0; step < 80 && !HasFailure(); ++step) {
            SCOPED_TRACE(step);
            this->step();
        }
        expectEverythingStored();
        companion().projects().deleteAllProjects();
        // Each program's clock starts anew, and a full history drops what looks oldest.
        companion().screenQuestions().clearScreenQuestionHistory();
        expected.clear();
        expectedWords.clear();
    }
}

}
