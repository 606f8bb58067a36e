#include "bar/control/AdaptiveBarAnswers.h"
#include "challenges/ChallengeCurriculumLibrary.h"
#include "projects/ProjectContext.h"
#include "service/Service.h"
#include "support/LiveCompanionStage.h"

#include <gmock/gmock.h>

#include <random>

using namespace std::chrono_literals;
using Kind = ProjectPlanAppliedSummary::Kind;

namespace {

// Whole programs at the local service, whose live model is a stand-in.
class PlanningTest : public testing::Test {
protected:
    PlanningTest() { qputenv("QUILLFERN_WEBSITE_BASE_URL", address.toString().toUtf8()); }

    std::unique_ptr<LiveCompanionStage> program()
    {
        return std::make_unique<LiveCompanionStage>(
            service.signIn().newSession("ada@example.org"), address);
    }
    std::unique_ptr<LiveCompanionStage> loadedProgram()
    {
        auto stage = program();
        EXPECT_TRUE(
            waitUntil([&] { return !stage->companion->storage().bootstrap().isLoading(); }));
        return stage;
    }
    static void finish(LiveCompanionStage& stage)
    {
        runTask([&](std::stop_token stop) { return stage.companion->finish(stop); });
    }
    static ProjectPlanResult plan(LiveCompanionStage& stage, const QString& goal,
        ProjectPlanRequestKind kind = ProjectPlanRequestKind::Plan)
    {
        return runTask([&](std::stop_token stop) {
            return stage.companion->planning().requestProjectPlan(
                {.goal = goal, .background = "Nothing yet", .requestKind = kind}, {}, stop);
        });
    }
    static auto apply(LiveCompanionStage& stage, const QString& goal,
        ProjectPlanRequestKind kind = ProjectPlanRequestKind::Plan)
    {
        return apply(stage, plan(stage, goal, kind), goal);
    }
    static std::optional<ProjectPlanAppliedSummary> apply(
        LiveCompanionStage& stage, const ProjectPlanResult& result, const QString& goal)
    {
        return stage.companion->planning().applyProjectPlanResult(
            result, goal, stage.companion->memory().atWork.place());
    }
    static std::optional<QuillfernWorkingPlan> workingPlan(LiveCompanionStage& stage)
    {
        return stage.companion->memory().workingContext.currentSnapshot().activePlan;
    }
    static QString labelsOf(const std::vector<QuillfernProjectPlanItem>& items)
    {
        QStringList labels;
        for (const auto& item : items) labels += item.title;
        return labels.join(", ");
    }

    Service service{":memory:"};
    const QUrl address{QString("http://127.0.0.1:%1").arg(service.listen(0))};
};

TEST_F(PlanningTest, APlanBecomesAStoredProject)
{
    const auto first = loadedProgram();
    auto& store = first->projects();
    const auto summary = apply(*first, "Build a small blog");
    ASSERT_TRUE(summary);
    EXPECT_EQ(summary->kind, Kind::Plan);
    EXPECT_GT(summary->stepCount, 1);
    EXPECT_FALSE(summary->verification) << "the local service looks nothing up";
    const QUuid blog = *store.selectedProjectID();
    const QString blogPlan = labelsOf(store.planItemsForProject(blog));
    EXPECT_EQ(store.planItemsForProject(blog).size(), summary->stepCount);
    EXPECT_EQ(store.project(blog)->title, summary->title);
    EXPECT_EQ(first->shown().plan.planTasks.size(), summary->stepCount);
    EXPECT_TRUE(first->shown().position.isVisible);

    // The next one has nothing of it, and is a project of its own even with the same words.
    first->run(1s);
    apply(*first, "Make a short product video");
    EXPECT_NE(store.selectedProjectID(), blog);
    EXPECT_EQ(workingPlan(*first)->version, 1);
    EXPECT_EQ(labelsOf(store.planItemsForProject(blog)), blogPlan);
    finish(*first);

    const auto second = loadedProgram();
    EXPECT_EQ(second->projects().projects().size(), 2);
    EXPECT_EQ(labelsOf(second->projects().planItemsForProject(blog)), blogPlan);
    EXPECT_EQ(workingPlan(*second)->titleText, workingPlan(*first)->titleText);
}

TEST_F(PlanningTest, AGuidedProjectIsMadeOnce)
{
    const auto stage = loadedProgram();
    const auto instructions = [&] { return stage->companion->session().settings().instructions(); };
    for (int time = 0; time < 2; ++time) {
        const auto summary =
            apply(*stage, "Build a small blog", ProjectPlanRequestKind::GuidedProject);
        ASSERT_TRUE(summary);
        EXPECT_EQ(summary->kind, Kind::GuidedProject);
        EXPECT_EQ(stage->projects().projects().size(), 1);
        EXPECT_EQ(instructions().guide->name, summary->title);
    }
    EXPECT_FALSE(stage->companion->memory().userProfile.snapshot().facts.empty());

    auto result = std::get<ProjectPlanGuidedProject>(
        plan(*stage, "Make a short product video", ProjectPlanRequestKind::GuidedProject));
    const auto before = instructions();
    result.sessionTemplate.slug = "Not A Slug";
    EXPECT_FALSE(apply(*stage, result, "Goal"));
    EXPECT_EQ(instructions(), before);
    EXPECT_EQ(stage->projects().projects().size(), 1);
}

TEST_F(PlanningTest, TheNextClientGetsAProjectOfTheirOwn)
{
    const auto stage = loadedProgram();
    const auto begin = [&](const QString& background) {
        const auto result = runTask([&](std::stop_token stop) {
            return stage->companion->planning().requestProjectPlan(
                {.goal = "A website for a client",
                    .background = background,
                    .requestKind = ProjectPlanRequestKind::GuidedProject},
                {}, stop);
        });
        apply(*stage, result, "A website for a client");
        stage->run(1s);
        EXPECT_THAT(sessionInstructions(*stage->projects().selectedProject()).text.toStdString(),
            testing::HasSubstr(background.toStdString()));
        return *stage->projects().selectedProjectID();
    };
    const QUuid bakery = begin("For a bakery");
    const QUuid dentist = begin("For a dentist");
    EXPECT_NE(bakery, dentist);
    EXPECT_EQ(begin("For a bakery"), bakery);
    EXPECT_EQ(begin("For a dentist"), dentist);
    EXPECT_EQ(stage->projects().projects().size(), 2);
}

TEST_F(PlanningTest, ANewPlanGoesIntoNoOtherProject)
{
    const auto stage = loadedProgram();
    const auto kitchen = stage->companion->projects().addProject({.title = "Kitchen"});
    apply(*stage, "Build a small blog", ProjectPlanRequestKind::Plan);
    EXPECT_EQ(stage->projects().projects().size(), 2);
    EXPECT_TRUE(stage->projects().planItemsForProject(kitchen.projectID).empty());
}

TEST_F(PlanningTest, ANewPlanTakesTheLastSummarysPlace)
{
    const auto stage = loadedProgram();
    stage->companion->startLiveMode();
    stage->run();
    stage->model().onInputTranscript("Is this summed up?");
    stage->companion->summarizeAndEndSession();
    ASSERT_TRUE(stage->runUntil([&] { return showsSessionSummarySurface(stage->shown()); }));
    apply(*stage, "Build a small blog", ProjectPlanRequestKind::GuidedProject);
    const QUuid blog = *stage->projects().selectedProjectID();
    EXPECT_FALSE(showsSessionSummarySurface(stage->shown()));
    EXPECT_TRUE(showsOpenPlan(stage->shown()));
    stage->companion->bar().toggleLiveSession();
    stage->run();
    EXPECT_TRUE(stage->companion->memory().atWork.is(blog));
}

// The clock may be behind.
TEST_F(PlanningTest, ARefusedTokenIsRenewedOnce)
{
    const auto stage = loadedProgram();
    const auto token = [&] { return stage->account->storedAccessToken(); };
    const auto refuse = [&](const QString& path, int times) {
        stage->run(10min);
        service.http().addRule({.path = path, .times = times, .status = 401});
    };
    auto last = token();
    refuse("project-plan", 1);
    EXPECT_TRUE(std::holds_alternative<ProjectPlanWorkingPlan>(plan(*stage, "Build a small blog")));
    EXPECT_NE(std::exchange(last, token()), last);

    refuse("context-turn", 1);
    stage->companion->askScreenQuestion("What is this?");
    EXPECT_TRUE(stage->runUntil(
        [&] { return stage->companion->state().screenQuestionHistoryEntries().size() == 1; }));
    EXPECT_NE(std::exchange(last, token()), last);

    stage->companion->startLiveMode();
    stage->run();
    stage->model().onInputTranscript("The door is blue");
    stage->model().onModelTurnComplete();
    refuse("working-session-summary", 1);
    stage->companion->summarizeAndEndSession();
    EXPECT_TRUE(
        stage->runUntil([&] { return stage->status() == GeminiLiveSessionStatus::Disconnected; }));
    EXPECT_NE(std::exchange(last, token()), last);

    refuse("project-plan", 2);
    EXPECT_THROW(plan(*stage, "Build a small blog"), ProjectPlanClientError);
    EXPECT_NE(token(), last);
    EXPECT_TRUE(stage->account->isGoogleSignedIn());

    const auto next = program();
    last = next->account->storedAccessToken();
    service.http().addRule({.path = "challenge/list", .status = 401});
    EXPECT_TRUE(runTask([&](std::stop_token stop) {
        return next->companion->storage().bootstrap().hasChallengesAndProjects(stop);
    }));
    EXPECT_NE(next->account->storedAccessToken(), last);
}

TEST_F(PlanningTest, AChallengeIsKeptAsATree)
{
    const auto stage = loadedProgram();
    auto& challenges = stage->companion->memory().challenges;
    const auto result = plan(*stage, "Build a small blog", ProjectPlanRequestKind::Challenge);
    const auto& received = std::get<ProjectPlanChallenge>(result).challenge;
    const auto& milestone = received.milestones.at(0);
    const auto items = [&] {
        return stage->projects().planItemsForProject(*stage->projects().selectedProjectID());
    };
    EXPECT_EQ(apply(*stage, result, "Goal")->stepCount, received.milestones.size());
    EXPECT_TRUE(challenges.isCurrentChallenge(received.id));
    EXPECT_EQ(items()[0].title, milestone.title);
    EXPECT_EQ(items()[0].status, QuillfernProjectPlanItemStatus::Active);
    EXPECT_EQ(items()[1].parentID, items()[0].id);
    EXPECT_EQ(items()[2].parentID, items()[1].id);

    // What the user has done counts, not what comes again.
    challenges.updateProgress({.completedStepIDs = {milestone.checkpoints[0].steps[0].id}});
    EXPECT_EQ(items()[2].status, QuillfernProjectPlanItemStatus::Done);
    const auto size = items().size();
    apply(*stage, result, "Goal");
    EXPECT_EQ(stage->projects().projects().size(), 1);
    EXPECT_EQ(items().size(), size);
    EXPECT_EQ(items()[2].status, QuillfernProjectPlanItemStatus::Done);
}

TEST_F(PlanningTest, ARefusedSignInEndsOnlyForWhoAsked)
{
    const auto stage = loadedProgram();
    auto& planning = stage->companion->planning();
    const ProjectPlanClientError refusal(
        "", {.statusCode = 401, .serverErrorCode = "supabase_access_token_required"});
    plan(*stage, "Build a small blog");
    planning.endRefusedSignIn(ProjectPlanClientError("", {.statusCode = 500}));
    EXPECT_TRUE(stage->account->isGoogleSignedIn());
    const auto user = stage->settings.text("betaAccessUserID");
    stage->settings.set("betaAccessUserID", "somebody else");
    planning.endRefusedSignIn(refusal);
    EXPECT_TRUE(stage->account->isGoogleSignedIn());
    stage->settings.set("betaAccessUserID", user);
    stage->account->signInWithGoogle();
    planning.endRefusedSignIn(refusal);
    EXPECT_TRUE(stage->account->isGoogleSignedIn());
    stage->account->cancelSignIn();
    planning.endRefusedSignIn(refusal);
    EXPECT_FALSE(stage->account->isGoogleSignedIn());
    EXPECT_FALSE(stage->companion->isStarted());
    EXPECT_EQ(stage->account->validationErrorMessage(), "Sign in again to create a project plan.");
}

// The renewal is refused, too.
TEST_F(PlanningTest, ATalkEndsWhereAPlanLearnsThatTheSignInIsOver)
{
    const auto stage = loadedProgram();
    stage->companion->startLiveMode();
    stage->run(3s);
    runTask([&](std::stop_token stop) {
        return stage->tokens->saveTokens("spent", "spent too", stop);
    });
    stage->model().onToolCall(GeminiLiveDeepThinkingRequest{.id = QUuid::createUuid(),
        .questionText = "Build a small blog",
        .intent = GeminiLiveDeepThinkingIntent::Plan});
    ASSERT_TRUE(stage->runUntil([&] { return !stage->companion->isStarted(); }));
    EXPECT_EQ(stage->status(), GeminiLiveSessionStatus::Disconnected);
    EXPECT_EQ(stage->account->validationErrorMessage(), "Sign in again to create a project plan.");
}

TEST_F(PlanningTest, ARequestEndsWithTheAccount)
{
    const auto stage = loadedProgram();
    bool hasPhase = false;
    EXPECT_THROW(runTask([&](std::stop_token stop) {
        return stage->companion->planning().requestProjectPlan(
            {.goal = "Build a small blog", .background = "Nothing yet"},
            [&](ProjectPlanPhase) {
                if (!std::exchange(hasPhase, true)) later([&] { stage->companion->signOut(); });
            },
            stop);
    }),
        Cancelled);
    EXPECT_TRUE(hasPhase);
}

TEST_F(PlanningTest, TheLiveModelHasAPlanDrawnUp)
{
    const auto stage = loadedProgram();
    stage->companion->startLiveMode();
    stage->run();
    const auto ask = [&](GeminiLiveDeepThinkingIntent intent) {
        stage->run(3s);
        return stage->model().onToolCall(GeminiLiveDeepThinkingRequest{
            .id = QUuid::createUuid(), .questionText = "Build a small blog", .intent = intent});
    };
    const auto isThinking = [&] { return stage->shown().content.deepThinkingProgress.has_value(); };
    const auto resultIsSent = [&] {
        return stage->client->texts.filter("[quillfern delegated deep thinking result]").size();
    };

    stage->model().onInputTranscript("Build a small blog");
    ask(GeminiLiveDeepThinkingIntent::Plan);
    EXPECT_TRUE(isThinking());
    ASSERT_TRUE(stage->runUntil([&] { return resultIsSent() == 1; }));
    EXPECT_FALSE(isThinking());
    EXPECT_THAT(stage->client->lastText().toStdString(),
        testing::AllOf(testing::HasSubstr("Speakable answer: I drafted a "),
            testing::HasSubstr("already applied the detailed planner output"),
            testing::EndsWith("[/quillfern delegated deep thinking result]")));
    const auto project = *stage->projects().selectedProjectID();
    EXPECT_EQ(
        stage->projects().planItemsForProject(project).size(), workingPlan(*stage)->steps.size());
    EXPECT_EQ(stage->projects().projects().size(), 1) << "no project of its own";

    // The next card takes an answer's place.
    ask(GeminiLiveDeepThinkingIntent::Answer);
    ASSERT_TRUE(stage->runUntil([&] { return resultIsSent() == 2; }));
    const QString shown = *stage->shown().content.card.bodyText;

    // After the session nobody waits any more, and the bar stays away.
    ask(GeminiLiveDeepThinkingIntent::Answer);
    EXPECT_TRUE(isThinking());
    stage->companion->stop();
    const auto messages =
        stage->projects().messagesForSession(*stage->projects().selectedSessionID());
    ASSERT_GE(messages.size(), 2);
    EXPECT_EQ(messages[messages.size() - 2].text, "Build a small blog");
    EXPECT_EQ(messages.back().kind, QuillfernProjectMessageKind::AssistantText);
    EXPECT_TRUE(messages.back().text.startsWith(shown));
    EXPECT_FALSE(stage->shown().position.isVisible);
    int turns = 0;
    stage->runUntil([&] { return ++turns > 300 || stage->shown().position.isVisible; });
    EXPECT_FALSE(stage->shown().position.isVisible);
}

// Where it was given in the talk, and on the card. The voice gets its beginning.
TEST_F(PlanningTest, AThoughtOutAnswerIsKeptWhole)
{
    const std::string answer(1600, 'a');
    const std::string detail = "if cheap:\n    take()" + std::string(8000, 'b') + "\n\nend";
    std::string beyond;
    service.http().route(
        "POST", "/functions/v1/quillfern-api/project-plan", [&](const ServiceRequest&) {
            return ServiceReply::json({{"mode", "answer"}, {"model", "model"},
                {"answer_text", answer}, {"detail_text", beyond}});
        });
    const auto stage = loadedProgram();
    stage->companion->startLiveMode();
    stage->run();
    std::vector<std::string> expected;
    for (const auto& [given, kept] : {std::pair(detail, answer + "\n\n" + detail),
             std::pair(answer, answer), std::pair(std::string(), answer)}) {
        beyond = given;
        stage->run(3s);
        stage->model().onInterrupted(); // the last answer
        stage->model().onInputTranscript("Which one?");
        stage->model().onOutputTranscript("One moment.");
        stage->model().onModelTurnComplete();
        stage->model().onToolCall(GeminiLiveDeepThinkingRequest{.id = QUuid::createUuid(),
            .questionText = "Which one?",
            .intent = GeminiLiveDeepThinkingIntent::Answer});
        expected.insert(expected.end(), {"Which one?", "One moment.", kept});
        ASSERT_TRUE(stage->runUntil(
            [&] { return stage->client->texts.size() == qsizetype(expected.size() / 3); }));
        EXPECT_TRUE(stage->client->lastText().contains("only the beginning of a long answer"));
        const auto& card = stage->shown().content.card;
        const QString seen = *card.bodyText + "\n\n" + card.answerDetailText.value_or(QString());
        EXPECT_EQ(seen.trimmed().toStdString(), kept);
        for (const QString& told :
            {stage->client->lastText(), *visibleBarContextText(stage->shown())})
            EXPECT_LE(told.count('b'), 1900);
    }
    EXPECT_TRUE(stage->projects().messages().empty());
    stage->companion->stop();
    std::vector<std::string> texts;
    for (const auto& message :
        stage->projects().messagesForSession(*stage->projects().selectedSessionID()))
        texts.push_back(message.text.toStdString());
    EXPECT_EQ(texts, expected);
}

TEST_F(PlanningTest, TheVoiceLearnsWhereTheRestOfALongAnswerIs)
{
    service.http().route(
        "POST", "/functions/v1/quillfern-api/project-plan", [](const ServiceRequest&) {
            return ServiceReply::json(
                {{"mode", "answer"}, {"model", "model"}, {"answer_text", std::string(1600, 'a')}});
        });
    const auto stage = loadedProgram();
    stage->companion->startLiveMode();
    for (const bool isCardKeptAway : {false, true}) {
        stage->run(3s);
        const qsizetype count = stage->client->texts.size();
        stage->model().onToolCall(GeminiLiveDeepThinkingRequest{.id = QUuid::createUuid(),
            .questionText = "Which one?",
            .intent = GeminiLiveDeepThinkingIntent::Answer});
        if (isCardKeptAway) stage->companion->askScreenQuestion("  "); // brings a message
        ASSERT_TRUE(stage->runUntil([&] { return stage->client->texts.size() > count; }));
        const bool isOnBar = stage->client->lastText().contains("The card on the bar has all");
        EXPECT_NE(isOnBar, isCardKeptAway);
    }
}

TEST_F(PlanningTest, ALetterOutlastsItsCard)
{
    const auto stage = loadedProgram();
    stage->companion->startLiveMode();
    stage->run();
    stage->model().onInputTranscript("Write to Ann");
    const QString letter = QString("Dear Ann, ").repeated(500).trimmed();
    for (const QString& text : {letter, letter, QString("ls"), letter + " Yours"})
        stage->model().onToolCall(
            GeminiQuillfernDirective{.copyableText = text, .shouldShowPanel = true});
    stage->companion->stop();
    QStringList texts;
    for (const auto& message :
        stage->projects().messagesForSession(*stage->projects().selectedSessionID()))
        texts += message.text;
    EXPECT_EQ(texts, (QStringList{"Write to Ann", letter, letter + " Yours"}));
}

TEST_F(PlanningTest, ALinkedProjectTakesTheSessionThatRuns)
{
    const auto stage = loadedProgram();
    auto& guided = stage->companion->guidedProjects();
    const auto& state = stage->companion->state().sessionInstructionTemplateImportState;
    stage->companion->startLiveMode();
    stage->run();
    const QUuid old = *stage->projects().selectedProjectID();

    guided.importSessionInstructionTemplate(QUrl("quillfern://projects/no-such-project"));
    ASSERT_TRUE(waitUntil([&] { return std::holds_alternative<TemplateImportFailure>(state()); }));
    EXPECT_EQ(
        std::get<TemplateImportFailure>(state()).message, "This guided project is not available.");

    // Only the last of two links counts.
    guided.importSessionInstructionTemplate(QUrl("quillfern://projects/system-design-interview"));
    guided.importSessionInstructionTemplate(
        QUrl("quillfern://projects/weekly-product-video?launch_id=mail"));
    ASSERT_TRUE(
        waitUntil([&] { return std::holds_alternative<SessionInstructionTemplate>(state()); }));
    EXPECT_EQ(stage->projects().selectedProjectID(), old);
    guided.applySessionInstructionTemplateImport();
    stage->run();
    EXPECT_TRUE(std::holds_alternative<std::monostate>(state()));
    const auto project = *stage->projects().selectedProject();
    EXPECT_EQ(project.sourceSlug, "weekly-product-video");
    EXPECT_EQ(stage->companion->session().settings().instructions().guide->launchID, "mail");
    ASSERT_EQ(stage->projects().liveRuns().size(), 2);
    EXPECT_EQ(stage->projects().liveRuns()[0].projectID, project.id);
    EXPECT_EQ(stage->projects().liveRuns()[1].projectID, old);
}

TEST_F(PlanningTest, ALinkAtLaunchGoesOnWithTheChallenge)
{
    const QString slug = "vibe-code-launch-saas";
    const QUrl link("quillfern://challenges/" + slug);
    const auto open = [&](LiveCompanionStage& stage) {
        stage.companion->guidedProjects().startChallengeFromURL(link);
        EXPECT_TRUE(
            stage.runUntil([&] { return stage.status() == GeminiLiveSessionStatus::Connected; }));
    };

    const auto first = program();
    open(*first);
    const auto shown = workingPlan(*first);
    EXPECT_EQ(shown ? shown->sourceChallengeID : std::nullopt, slug);
    auto& challenges = first->companion->memory().challenges;
    const auto step = challenges.record(slug)->milestones[0].checkpoints[0].steps[0].id;
    challenges.updateProgress({.completedStepIDs = {step}});
    const auto project = first->projects().selectedProject();
    EXPECT_EQ(project->sourceSlug, slug);
    EXPECT_GT(first->projects().planItemsForProject(project->id).size(),
        challenges.record(slug)->milestones.size())
        << "with their parts";
    challenges.pause(slug);
    finish(*first);

    for (const bool wasPaused : {true, false}) {
        const auto next = program();
        open(*next);
        const auto record = next->companion->memory().challenges.record(slug);
        EXPECT_EQ(record->status, ChallengeStatus::Active) << wasPaused;
        EXPECT_EQ(record->completedStepIDs, std::set<QString>{step}) << wasPaused;
        EXPECT_EQ(next->projects().projects().size(), 1);
        finish(*next);
    }
}

TEST_F(PlanningTest, AChallengeThatMayBeStoredIsNotStarted)
{
    LiveCompanionStage offline;
    offline.companion->guidedProjects().startChallengeFromURL(
        QUrl("quillfern://challenges/vibe-code-launch-saas"));
    EXPECT_FALSE(runTask([&](std::stop_token stop) {
        return offline.companion->storage().bootstrap().hasChallengesAndProjects(stop);
    }));
    offline.run();
    EXPECT_TRUE(offline.companion->memory().challenges.allChallenges().empty());
    EXPECT_TRUE(offline.projects().projects().empty());
}

TEST_F(PlanningTest, Onboarding)
{
    LiveCompanionStage stage;
    auto& guided = stage.companion->guidedProjects();
    guided.hideAdaptiveBarForOnboarding();
    EXPECT_FALSE(stage.shown().position.isVisible);
    guided.startFreeformOnboardingFirstProject();
    EXPECT_EQ(stage.companion->session().settings().instructions().text.size(), 713);
    EXPECT_EQ(stage.projects().selectedProject()->title, "First project");

    stage.settings.set("hasCompletedGeminiLiveOnboarding", false);
    CompanionManager fresh(stage.services());
    EXPECT_FALSE(fresh.state().hasCompletedOnboarding());
    fresh.guidedProjects().completeOnboarding();
    EXPECT_TRUE(fresh.state().hasCompletedOnboarding());
    EXPECT_TRUE(stage.settings.flag("hasCompletedGeminiLiveOnboarding"));
}

TEST_F(PlanningTest, WhoDeletesTheSelectedProjectSeesTheNextOnesPlan)
{
    LiveCompanionStage stage;
    auto& projects = stage.companion->projects();
    const auto add = [&](const QString& title) {
        stage.run(1s);
        const auto selection = projects.addProject({.title = title},
            {{.id = QUuid::createUuid(),
                .title = title,
                .status = QuillfernProjectPlanItemStatus::Active}});
        return selection.projectID;
    };
    add("First");
    const QUuid second = add("Second");
    const QUuid third = add("Third");
    projects.deleteProject(second);
    EXPECT_EQ(workingPlan(stage)->titleText, "Third");
    projects.deleteProject(third);
    EXPECT_EQ(workingPlan(stage)->titleText, "First");
    stage.run();
    EXPECT_EQ(stage.shown().plan.planTitle, "First");
    projects.deleteAllProjects();
    EXPECT_FALSE(workingPlan(stage));
    stage.run();
    EXPECT_TRUE(stage.shown().plan.planTasks.empty());
}

// Without a network. Commands come in any order, some while a session starts or ends.
TEST_F(PlanningTest, RandomCommands)
{
    std::mt19937 random(5);
    LiveCompanionStage stage;
    auto& companion = *stage.companion;
    auto& challenges = companion.memory().challenges;
    const auto number = [&] { return QString::number(random() % 4); };
    const auto patch = [&] {
        QuillfernWorkingPlanPatch patch{.titleText = "Plan " + number()};
        if (random() % 2) patch.action = QuillfernWorkingPlanPatchAction::Replace;
        for (int step = 0; step < 12; ++step)
            if (random() % 2)
                patch.steps.push_back({.id = "step-" + QString::number(step),
                    .labelText = "Step " + number(),
                    .status = GeminiLiveTodoTaskStatus(random() % 5)});
        return patch;
    };
    const auto challenge = [&] {
        const auto& slugs = ChallengeCurriculumLibrary::templateSlugs();
        return *ChallengeCurriculumLibrary::record(
            slugs[random() % slugs.size()], stage.clock.now());
    };
    const auto apply = [&](const ProjectPlanResult& result) {
        PlanningTest::apply(stage, result, "Goal");
    };
    const auto anyProject = [&] {
        const auto& projects = stage.projects().projects();
        return projects.empty() ? QUuid() : projects[random() % projects.size()].id;
    };
    const std::function<void()> commands[] = {
        [&] { apply(ProjectPlanWorkingPlan{.planPatch = patch()}); },
        [&] {
            apply(ProjectPlanGuidedProject{.sessionTemplate = {.slug = "guide-" + number(),
                                               .name = "Guide",
                                               .sessionInstructions = "Do"},
                .planPatch = patch()});
        },
        [&] { apply(ProjectPlanChallenge{.challenge = challenge()}); },
        [&] {
            companion.projects().applyTurn(
                companion.memory().atWork.place(), {"?", "!", {}, patch()});
        },
        [&] { companion.projects().deleteProject(anyProject()); },
        [&] {
            if (random() % 5 == 0) companion.projects().deleteAllProjects();
        },
        [&] { stage.projects().selectProject(anyProject()); },
        [&] { challenges.pause(challenge().id); }, [&] { challenges.resume(challenge().id); },
        [&] { companion.startLiveMode(); }, [&] { companion.startQuickLiveMode(); },
        [&] { companion.stopSession(); }, [&] { stage.run(std::chrono::seconds(random() % 5)); },
        [&] {
            if (stage.status() == GeminiLiveSessionStatus::Connected)
                stage.model().onToolCall(GeminiLiveDeepThinkingRequest{
                    .id = QUuid::createUuid(), .questionText = "What now?"});
        }};

    for (int turn = 0; turn < 3000; ++turn) {
        commands[random() % std::size(commands)]();
        const auto& store = stage.projects();
        std::set<QUuid> ids;
        for (const auto& item : store.planItems()) {
            ASSERT_TRUE(ids.insert(item.id).second) << turn;
            ASSERT_TRUE(store.project(item.projectID)) << turn;
        }
        for (const auto& item : store.planItems())
            ASSERT_TRUE(!item.parentID || ids.contains(*item.parentID)) << turn;
        ASSERT_EQ(store.selectedProjectID().has_value(), !store.projects().empty()) << turn;
        for (const auto& project : store.projects()) {
            const auto items = store.planItemsForProject(project.id);
            const bool isChallenge =
                project.sourceType == QuillfernProjectSourceType::ChallengeTemplate;
            ASSERT_TRUE(!isChallenge || items.size() > 9) << turn << " a challenge lost its tree";
        }
    }
}

}
