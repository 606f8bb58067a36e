#include "ServiceFixture.h"

#include "backend/GeminiContextTurnClient.h"
#include "backend/GeminiScreenAnalysisClient.h"
#include "backend/ProjectIntakeClient.h"
#include "backend/ProjectPlanClient.h"
#include "backend/WorkingSessionSummaryClient.h"
#include "base/JsonText.h"
#include "projects/PlanSteps.h"
#include "service/answers/ScreenAnswer.h"

#include <QBuffer>
#include <QDir>
#include <QFile>
#include <QImage>
#include <QPainter>
#include <QScopeGuard>
#include <QTemporaryDir>

#include <gmock/gmock.h>

namespace {

using testing::AllOf, testing::HasSubstr;

const auto English = GeminiResolvedResponseLanguage::English;

QByteArray jpegOf(const QImage& image)
{
    QByteArray jpeg;
    QBuffer buffer(&jpeg);
    image.save(&buffer, "jpeg");
    return jpeg;
}

QByteArray emptyScreen()
{
    QImage image(64, 48, QImage::Format_RGB32);
    image.fill(Qt::white);
    return jpegOf(image);
}

// It is larger than the letters of the heading.
QByteArray withIconBesideSmallText(const QByteArray& screen)
{
    QImage image = QImage::fromData(screen).convertToFormat(QImage::Format_RGB32);
    QPainter painter(&image);
    painter.setPen(QPen(Qt::white, 3));
    painter.drawEllipse(258, 96, 32, 32);
    painter.end();
    return jpegOf(image);
}

class AnswersTest : public SignedInTest {
protected:
    enum class Reply { Stream, Whole };
    ProjectPlanResult plan(const ProjectPlanGoal& goal, Reply reply = Reply::Whole)
    {
        phases.clear();
        const ProjectPlanClient client(backend);
        HttpRequest request = client.makeRequest(goal, token);
        if (reply == Reply::Whole)
            std::erase_if(
                request.headers, [](const auto& header) { return header.first == "Accept"; });
        return runTask([&](std::stop_token stop) {
            return client.requestPlan(
                request, [this](ProjectPlanPhase phase) { phases += nameOf(phase); }, stop);
        });
    }

    QStringList phases;
};

TEST_F(AnswersTest, PlansWhatIsAskedFor)
{
    ProjectPlanGoal goal{.goal = "build a blog", .background = "I write well"};
    const auto working = std::get<ProjectPlanWorkingPlan>(plan(goal, Reply::Stream));
    EXPECT_EQ(phases.join(' '), "extracting drafting routing done");
    EXPECT_TRUE(working.planPatch.steps.front().labelText.contains("blog"));
    EXPECT_EQ(working.planPatch.activeStepID, working.planPatch.steps.front().id);
    EXPECT_FALSE(working.verification) << "nothing was looked up";

    goal.requestKind = ProjectPlanRequestKind::GuidedProject;
    goal.constraints = "No cookies";
    goal.background = "A website. For a dentist\nA website";
    goal.clarificationAnswers = {{"When?", "Soon"}};
    const auto guided = std::get<ProjectPlanGuidedProject>(plan(goal));
    const auto& shown = guided.sessionTemplate;
    EXPECT_EQ(shown.validated(shown.slug, 12000).name, "Build a blog");
    EXPECT_TRUE(shown.sessionInstructions.contains("No cookies"));
    EXPECT_EQ(shown.summary, "A website. For a dentist. Soon.") << "tells it from the next website";

    goal.requestKind = ProjectPlanRequestKind::Challenge;
    const auto challenge = std::get<ProjectPlanChallenge>(plan(goal)).challenge;
    EXPECT_EQ(challenge.milestones.size(), 4u);
    EXPECT_EQ(challenge.activeMilestoneNumber, 1);

    goal.requestKind = ProjectPlanRequestKind::Answer;
    EXPECT_TRUE(std::get<ProjectPlanAnswer>(plan(goal)).detailText.contains("blog"));

    goal = {.goal = "blog", .background = "none"};
    EXPECT_EQ(std::get<ProjectPlanClarification>(plan(goal)).questions.size(), 2u);
    goal.forcePlan = true;
    EXPECT_TRUE(std::holds_alternative<ProjectPlanWorkingPlan>(plan(goal)));
}

TEST_F(AnswersTest, ChangesThePlanThatItIsToldOf)
{
    // Behind the steps stand their details, as far as there is room.
    const char* const background =
        "Active plan v1: Pie\n1. [done] Buy flour\n2. [active current] Bake it\n3. [pending] Eat it"
        "\n\nWorking summary: Pie.\n\nActive plan v1: Pie\n1. [done] Buy flour\n2. [active "
        "current] Bake it - Hot\n3. [pending] Eat";
    for (const auto& [wish, expected] : {std::pair("can you make it simpler",
                                             "Buy flour, Prepare this: Bake it, Finish this: Bake "
                                             "it, Prepare this: Eat it, Finish this: Eat it"),
             {"Split step 3", "Buy flour, Bake it, Prepare this: Eat it, Finish this: Eat it"},
             {"Add a step: ask mum", "Buy flour, Bake it, Eat it, Ask mum"},
             {"Add a step: buy flour", "Buy flour, Bake it, Eat it, Buy flour"},
             {"Remove the last step", "Buy flour, Bake it"}}) {
        const auto result = plan({.goal = wish, .background = background});
        const auto& patch = std::get<ProjectPlanWorkingPlan>(result).planPatch;
        EXPECT_FALSE(std::get<ProjectPlanWorkingPlan>(result).contextPatch) << "the old one holds";
        EXPECT_EQ(patch.titleText, "Pie");
        EXPECT_EQ(patch.steps[1].detailText, "Hot");
        QStringList steps;
        for (const auto& step : patch.steps) steps += step.labelText;
        EXPECT_EQ(steps.join(", ").toStdString(), expected);
    }
    const auto books = plan({.goal = "Add a step: read Emma",
        .background =
            "Active plan v1: Books\n1. [done] Read Dune - part 1\n2. [active current] Read "
            "Dune - part 2\n\nActive plan v1: Books\n1. [done] Read Dune - part 1 - "
            "Slowly\n2. [active current] Read Dune - part 2\n3. [pending] Rest"});
    const auto& steps = std::get<ProjectPlanWorkingPlan>(books).planPatch.steps;
    ASSERT_EQ(steps.size(), 3u);
    EXPECT_EQ(steps[0].labelText, "Read Dune - part 1");
    EXPECT_EQ(steps[0].detailText, "Slowly");
    EXPECT_EQ(steps[1].labelText, "Read Dune - part 2");
    EXPECT_FALSE(steps[1].detailText);

    const auto refused = plan({.goal = "Remove the slides step", .background = background});
    EXPECT_EQ(std::get<ProjectPlanClarification>(refused).questions.front().question,
        "I find no open step about \"slides\".");
}

TEST_F(AnswersTest, AsksUntilAProjectIsClear)
{
    const ProjectIntakeClient client(backend);
    std::vector<ProjectIntakeTurn> turns{{ProjectIntakeTurn::Role::User, "A plan"}};
    ProjectIntakeTurnResult result;
    int questions = 0;
    while (!result.ready && questions < 9) {
        result = runTask([&](std::stop_token stop) {
            return client.sendProjectIntakeTurn(
                turns, result.updatedSlots, true, token, English, stop);
        });
        ++questions;
        turns.push_back({ProjectIntakeTurn::Role::Assistant, result.assistantMessage});
        if (!result.suggestedChips.empty())
            turns.push_back({ProjectIntakeTurn::Role::User, result.suggestedChips.front().text});
    }
    EXPECT_EQ(questions, 4);
    ASSERT_TRUE(result.resolvedProject);
    EXPECT_TRUE(result.resolvedProject->title.contains("blog", Qt::CaseInsensitive))
        << qPrintable(result.resolvedProject->title);
}

TEST_F(AnswersTest, ReadsTheScreen)
{
    QFile file(SCREEN); // red letters in a dark window, dark ones above it
    ASSERT_TRUE(file.open(QFile::ReadOnly));
    const QByteArray screen = file.readAll();
    const GeminiContextTurnClient client(backend);
    const auto ask = [&](const QString& question, const QByteArray& image) {
        return runTask([&](std::stop_token stop) {
            return client.requestTurn({question, image}, {}, token, stop);
        });
    };
    const auto answer = [&](const QString& question, const QByteArray& image) {
        return ask(question, image).screenAnalysisResult.answerText.toStdString();
    };
    EXPECT_THAT(answer("What does this error say?", screen),
        AllOf(HasSubstr("Error: Cannot find module"), HasSubstr("not installed")));
    QFile terminal(TERMINAL); // its first line lies right below a lighter ground
    ASSERT_TRUE(terminal.open(QFile::ReadOnly));
    EXPECT_THAT(
        answer("What does this error say?", terminal.readAll()), HasSubstr("command not found"));
    EXPECT_THAT(answer("What's on my screen?", screen),
        AllOf(HasSubstr("not pictures"), HasSubstr("says \"Getting started with")));
    EXPECT_THAT(answer("What's on my screen?", withIconBesideSmallText(screen)),
        HasSubstr("says \"Getting started with"));
    EXPECT_THAT(answer("What's on my screen?", emptyScreen()), HasSubstr("nothing on your screen"));

    EXPECT_THAT(answer("螢幕上有什麼？", screen), HasSubstr("英文"));

    {
        // Without its data tesseract starts, writes nothing and fails.
        const QTemporaryDir nothing;
        qputenv("TESSDATA_PREFIX", nothing.path().toUtf8());
        const auto restore = qScopeGuard([] { qunsetenv("TESSDATA_PREFIX"); });
        EXPECT_THAT(answer("What's on my screen?", emptyScreen()), HasSubstr("could not read"));
    }

    try {
        ask("What is this?", "no picture");
        ADD_FAILURE() << "No picture was accepted";
    } catch (const GeminiContextTurnClientError& error) {
        EXPECT_EQ(error.serverErrorCode, "invalid_image_data");
    }
}

TEST_F(AnswersTest, ChangesThePlanWithoutASession)
{
    using enum GeminiLiveTodoTaskStatus;
    const QDateTime now = SystemClock().now();
    const QByteArray screen = emptyScreen();
    const GeminiContextTurnClient client(backend);
    PlanItems items = itemsOf(
        {{"idea", "Choose an idea", {}, Done}, {"write", "Write the post", "Rough is fine", Active},
            {"share", "Share it", {}, Pending}},
        "Blog", now);
    QuillfernWorkingContextSnapshot context;
    // One after the other, as somebody types them
    for (const auto& [said, answer, steps] : {std::tuple("What's next?", "Next: Write the post.",
                                                  "+Choose an idea, Write the post, Share it"),
             {"Let's work on the blog", "Next: Write the post.",
                 "+Choose an idea, Write the post, Share it"},
             {"I have finished this, what now?", "Well done. Next: Share it.",
                 "+Choose an idea, +Write the post, Share it"},
             {"I haven't done that", "I took that back. Next: Write the post.",
                 "+Choose an idea, Write the post, Share it"},
             {"I haven't done that", "I find nothing", "+Choose an idea, Write the post, Share it"},
             {"Add a step: ask a friend", "I added \"Ask a friend\" to \"Blog\".",
                 "+Choose an idea, Write the post, Share it, Ask a friend"},
             {"Remove the share step", "I removed \"Share it\".",
                 "+Choose an idea, Write the post, Ask a friend"},
             {"What's next?", "Next: Write the post.",
                 "+Choose an idea, Write the post, Ask a friend"},
             {"Say that again", "Next: Write the post.",
                 "+Choose an idea, Write the post, Ask a friend"},
             {"Undo", "That stays as it is.", "+Choose an idea, Write the post, Ask a friend"},
             {"Go back a step", "I took that back. Next: Choose an idea.",
                 "Choose an idea, Write the post, Ask a friend"},
             {"I want to write about bread",
                 "If that is your answer, say \"Done\" for the next step. For a new plan, say "
                 "\"Make a plan for a blog\", for example.",
                 "Choose an idea, Write the post, Ask a friend"},
             {"Done", "Well done. Next: Write the post.",
                 "+Choose an idea, Write the post, Ask a friend"},
             {"Split the plan", "The steps are smaller now. Next: Prepare this: Write the post.",
                 "+Choose an idea, Prepare this: Write the post, Finish this: Write the post, "
                 "Prepare this: Ask a friend, Finish this: Ask a friend"},
             {"Show my plan", "Next: Prepare this: Write the post.", nullptr},
             {"Hide the plan", "The plan is gone.", nullptr},
             {"Make a plan", "What do you want to make or learn?", nullptr},
             {"My thesis", "Here is a plan. It begins with: Write down what done looks like.",
                 nullptr}}) {
        const auto plan = visiblePlan({}, items);
        context.activePlan = QuillfernWorkingPlan{
            .titleText = plan->titleText, .activeStepID = plan->activeTaskID, .steps = plan->tasks};
        const auto turn = runTask([&](std::stop_token stop) {
            return client.requestTurn({said, screen}, context, token, stop);
        });
        const QString text = turn.screenAnalysisResult.answerText;
        EXPECT_TRUE(text.startsWith(answer)) << said << " -> " << qPrintable(text);
        if (text.startsWith("I find nothing"))
            EXPECT_NE(turn.screenAnalysisResult.detailText, text);
        else
            EXPECT_EQ(turn.screenAnalysisResult.detailText, text) << "the screen's";
        context.recentEvents.push_back({.kind = QuillfernWorkingContextEventKind::AssistantAnswer,
            .text = text,
            .createdAt = now});
        if (!steps) continue;
        if (turn.planPatch) items = *patchedSince(items, items, *turn.planPatch, now);
        QStringList titles;
        for (const auto& item : items) titles += (isComplete(item.status) ? "+" : "") + item.title;
        EXPECT_EQ(titles.join(", ").toStdString(), steps) << said;
    }

    // The voice may have asked for it.
    context = {.recentEvents = {{.text = "You: A plan\nQuillfern: " + Wish::askingForGoal}}};
    const auto turn = runTask([&](std::stop_token stop) {
        return client.requestTurn({"My thesis", screen}, context, token, stop);
    });
    EXPECT_TRUE(turn.planPatch);
}

TEST(ScreenAnswer, ClaimsOnlyWhatItRead)
{
    struct Case {
        const char* question;
        std::vector<ScreenLine> lines;
        const char* answer; // a part
    };
    for (const Case& c : {Case{"What does this error say?",
                              {{"error: one", 10}, {"Address already in use", 10}, {"ready", 40}},
                              "It says \"Address already in use\". Another program"},
             {"What's wrong here?", {{"Build failed with 3 errors", 10}},
                 "It says \"Build failed with 3 errors\". I don't know more"},
             {"What's wrong here?", {{"Holiday photos", 10}}, "I recognize no error"},
             {"Can you take a look at this?", {{"Pay", 30}, {"Your card was declined.", 10}},
                 "It says \"Your card was declined.\" The payment"},
             {"What do you see?", {{"a", 10}, {"b", 30}, {"c", 20}, {"d", 5}},
                 "says \"b\", \"c\", \"a\"."}})
        EXPECT_THAT(answerFrom(c.lines, c.question).text.toStdString(), HasSubstr(c.answer));
}

TEST(ScreenAnswer, TellsFailuresFromGoodNews)
{
    const std::pair<const char*, const char*> cases[] = {
        {"This site can’t be reached", "no connection"}, {"Your card was declined", "payment"},
        {"Incorrect password", "Caps Lock"}, {"Your session has expired", "Sign in again"},
        {"Type 'string' is not assignable to type 'number'.", "another type"},
        {"Cannot find name 'user'. ts(2304)", "nothing defines"},
        {"TS2554: Expected 2 arguments, but got 1.", "don't know more"},
        {"The file couldn’t be saved", "isn't saved"}, {"Found 10 errors", "don't know more"},
        {"3 failed, 0 errors", "don't know more"}, {"Compiled with 0 errors", "recognize no"},
        {"12 passed, O failed", "recognize no"}, {"Errors: 0", "recognize no"},
        {"No errors found", "recognize no"}, {"setTimeout(show, 404)", "recognize no"},
        {"Buy a gift certificate", "recognize no"}};
    for (const auto& [line, answer] : cases)
        EXPECT_THAT(answerFrom({{line, 10}}, "Why won't this go on?").text.toStdString(),
            HasSubstr(answer));
}

TEST_F(AnswersTest, SumsUpASessionWithoutAnAccount)
{
    const WorkingSessionSummaryClient client(backend);
    const GeminiLiveTodoPlan plan{.titleText = "Set up",
        .activeTaskID = "b",
        .tasks = {{"a", "Install Claude Code", {}, GeminiLiveTodoTaskStatus::Done},
            {"b", "Ask about the folder", "Anything", GeminiLiveTodoTaskStatus::Active}}};
    const auto summary = runTask([&](std::stop_token stop) {
        return client.summarize(
            {.durationText = "5 minutes",
                .currentTodoPlanSummaryText = plan.summaryText(),
                .fullSessionTranscriptText = "You: I am a designer\nQuillfern: Hello."},
            {}, stop);
    });
    EXPECT_EQ(summary.titleText, "Set up");
    EXPECT_EQ(
        summary.summaryText, "You began with \"I am a designer\". The last answer was \"Hello.\"");
    EXPECT_EQ(summary.completedItems, QStringList("Install Claude Code"));
    EXPECT_EQ(summary.nextSteps, QStringList("Ask about the folder"));
    EXPECT_EQ(summary.memoryUpdate->completedMilestoneIDs, QStringList("claude-code-installed"));
    EXPECT_EQ(summary.profileFacts.front().value, "designer");

    GeminiLiveTodoPlan longer{.titleText = "Bake"};
    for (const char* label : {"Mix", "Knead", "Rest", "Shape", "Heat", "Bake", "Cool"})
        longer.tasks.push_back({label, label, {}, GeminiLiveTodoTaskStatus::Done});
    const auto next = runTask([&](std::stop_token stop) {
        return client.summarize({.currentTodoPlanSummaryText = longer.summaryText(),
                                    .currentWorkflowMemoryText =
                                        "Cakes: I use an oven (2027-01-04) — As of 2027-01-03 — "
                                        "You began with \"I am a designer\""},
            {}, stop);
    });
    EXPECT_EQ(next.profileFacts.size(), 1) << "what a former summary tells may have changed since";
    EXPECT_EQ(next.profileFacts.front().value, "an oven");
    EXPECT_EQ(next.completedItems, QStringList({"Knead", "Rest", "Shape", "Heat", "Bake", "Cool"}))
        << "what was done last is among them";
}

TEST_F(AnswersTest, PublishesProjectsThatTheProgramCanOpen)
{
    const QStringList files = QDir(":/website/projects").entryList();
    EXPECT_TRUE(files.contains("claude-code-linkedin-personal-website.json"));
    QString english;
    for (const QString& file : files)
        for (const auto& locale :
            {std::optional<QString>(), std::optional<QString>("zh-Hant-TW")}) {
            const QString slug = file.chopped(5);
            const QUrl url = SessionInstructionTemplate::remoteURL(slug, locale, address);
            const HttpReply reply = runTask([&](std::stop_token stop) {
                return http.send({.method = "GET", .url = url}, stop);
            });
            ASSERT_EQ(reply.status, 200);
            const QString name = SessionInstructionTemplate::decode(reply.body, slug, 12000).name;
            if (locale)
                EXPECT_NE(name, english);
            else
                english = name;
        }
}

}
