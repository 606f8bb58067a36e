#include "support/LiveCompanionStage.h"

#include <gmock/gmock.h>

using namespace std::chrono_literals;
using Status = GeminiLiveSessionStatus;

namespace {

// Live sessions with a stand-in for the model, without a network.
class LiveModeTest : public testing::Test {
protected:
    void talk(const QString& text)
    {
        stage.model().onInterrupted(); // the last answer
        stage.model().onInputTranscript(text);
        stage.model().onOutputTranscript("Very well.");
        stage.run(1s);
    }
    std::vector<QuillfernProjectMessage> messages() { return stage.projects().messages(); }
    QuillfernProjectSelection addPlannedProject(const QString& title)
    {
        return stage.companion->projects().addProject({.title = title},
            {{.id = QUuid::createUuid(),
                .title = title + "'s step",
                .status = QuillfernProjectPlanItemStatus::Active,
                .createdAt = stage.clock.now(),
                .updatedAt = stage.clock.now()}});
    }

    LiveCompanionStage stage;
    CompanionManager& companion = *stage.companion;
};

TEST_F(LiveModeTest, ASessionIsKeptInItsProject)
{
    EXPECT_TRUE(stage.shown().position.isVisible);
    companion.startLiveMode();
    stage.run();
    EXPECT_EQ(stage.status(), Status::Connected);
    EXPECT_EQ(stage.shown().content.card.source, AdaptiveBarRichCardSource::SessionStart);
    EXPECT_FALSE(companion.liveMode().startLiveMode()) << "one at a time";
    const QUuid project = *stage.projects().selectedProjectID();
    talk("How do I begin?");

    // What is selected meanwhile is only looked at.
    addPlannedProject("Another");
    companion.stopSession();
    ASSERT_EQ(messages().size(), 3) << "two lines, and the other project's plan";
    const auto runs = stage.projects().liveRuns();
    ASSERT_EQ(runs.size(), 1);
    EXPECT_EQ(runs[0].endReason, "user_stopped");
    EXPECT_EQ(runs[0].usageMetrics.at("duration_seconds"), 1);
    std::vector<QString> said;
    for (const auto& message : messages()) {
        if (message.projectID != project) continue;
        EXPECT_EQ(message.liveRunID, runs[0].id);
        EXPECT_EQ(message.sequence, qint64(said.size()));
        said.push_back(message.text);
    }
    EXPECT_THAT(said, testing::ElementsAre("How do I begin?", "Very well."));
    EXPECT_EQ(companion.state().sessionHistoryEntries().size(), 1);
    EXPECT_EQ(stage.shown().content.mode, AdaptiveBarMode::Minimized);
}

TEST_F(LiveModeTest, ALostSessionGoesOnInItsProject)
{
    companion.startQuickLiveMode();
    stage.run();
    const auto project = stage.projects().selectedProjectID();
    talk("Remember this");
    for (int loss = 0; loss < 3; ++loss) {
        stage.model().onError(QuillfernLiveClientError("Gone"));
        stage.run(3s);
    }
    stage.run(12s);
    const auto live = stage.shown().liveControl;
    ASSERT_EQ(stage.status(), Status::Disconnected);
    EXPECT_TRUE(live.isConnectionLost);
    ASSERT_TRUE(live.latestSessionSummary);
    EXPECT_FALSE(live.latestSessionSummary->displayText().contains("Remember this"));
    EXPECT_EQ(stage.projects().selectedProject()->title, "Untitled project");

    companion.bar().continueLostSession();
    stage.run();
    EXPECT_EQ(stage.status(), Status::Connected);
    EXPECT_EQ(companion.memory().atWork.selection()->projectID, project);
    EXPECT_FALSE(stage.shown().liveControl.isConnectionLost);
    EXPECT_FALSE(stage.shown().liveControl.latestSessionSummary);
}

TEST_F(LiveModeTest, AFailedQuestionGoesBackIntoItsField)
{
    stage.picture.clear();
    ASSERT_TRUE(companion.bar().sendComposerMessage("Which one?"));
    stage.run();
    const auto returned = stage.shown().content.returnedQuestion;
    ASSERT_TRUE(returned);
    EXPECT_EQ(returned->text, "Which one?");
    ASSERT_TRUE(companion.bar().sendComposerMessage("Which one?"));
    stage.run();
    const auto& again = stage.shown().content.returnedQuestion;
    ASSERT_TRUE(again);
    EXPECT_NE(again->id, returned->id) << "the page has to notice";
}

TEST_F(LiveModeTest, AQuestionThatFailsWithTheLineIsStillAboutTheScreen)
{
    companion.startLiveMode();
    stage.run();
    companion.bar().toggleTextPromptMode();
    ASSERT_TRUE(companion.bar().sendComposerMessage("Which one?"));
    stage.confirmsAtOnce = false;
    stage.model().onError(QuillfernLiveClientError("Gone"));
    stage.run(3s);
    ASSERT_TRUE(stage.shown().liveControl.isReconnecting);
    ASSERT_TRUE(stage.runUntil([&] { return stage.shown().content.returnedQuestion; }));
    EXPECT_EQ(stage.shown().content.textPromptMode, AdaptiveBarTextPromptMode::ScreenAnalysis);
}

TEST_F(LiveModeTest, APlanIsGoneOnWithInItsProject)
{
    using Status = GeminiLiveTodoTaskStatus;
    const auto showPlan = [&](Status draft, Status publish) {
        stage.model().onToolCall(GeminiLiveTodoPlanDirective{
            .plan = GeminiLiveTodoPlan{.titleText = "Blog",
                .tasks = {{"1", "Draft", {}, draft}, {"2", "Publish", {}, publish}}}});
    };
    const auto statuses = [&] {
        std::vector<QuillfernProjectPlanItemStatus> statuses;
        for (const auto& step : stage.shown().plan.planTasks) statuses.push_back(step.status);
        return statuses;
    };
    using enum QuillfernProjectPlanItemStatus;
    const auto blog = companion.projects().addProject({.title = "Blog"});
    companion.startLiveMode();
    stage.run();
    showPlan(Status::Active, Status::Pending);
    showPlan(Status::Done, Status::Active);
    EXPECT_TRUE(messages().back().text.startsWith("Checked off: Draft"));

    // What is selected meanwhile doesn't get it.
    const auto other = companion.projects().addProject({.title = "Other"});
    showPlan(Status::Done, Status::Active);
    EXPECT_TRUE(stage.projects().planItemsForProject(other.projectID).empty());
    companion.stopSession();
    stage.run();

    EXPECT_EQ(stage.projects().selectedProjectID(), blog.projectID);
    companion.startLiveMode();
    stage.run();
    EXPECT_THAT(statuses(), testing::ElementsAre(Done, Active));
    showPlan(Status::Done, Status::Done);
    companion.stopSession();
    stage.run();
    companion.startLiveMode();
    stage.run();
    EXPECT_THAT(statuses(), testing::IsEmpty()) << "room for the next plan";
}

TEST_F(LiveModeTest, StartBesideAPlanGoesOnWithIt)
{
    AdaptiveBarManager& bar = companion.bar();
    const auto garden = addPlannedProject("Garden");
    stage.run();
    const auto goesOn = [&] {
        bar.toggleLiveSession();
        stage.run();
        EXPECT_EQ(stage.status(), Status::Connected);
        const bool isSame = companion.memory().atWork.is(garden.projectID);
        companion.stopSession();
        stage.run();
        return isSame;
    };
    bar.change(expand);
    EXPECT_TRUE(goesOn());
    EXPECT_FALSE(goesOn()) << "the small bar only offers a start";
}

TEST_F(LiveModeTest, ARestartGoesOnInTheOtherProject)
{
    companion.startLiveMode();
    stage.run();
    talk("First");
    const auto other = addPlannedProject("Other");
    EXPECT_TRUE(companion.liveMode().startLiveMode(LiveMode::WhenRunning::Restart, other));
    stage.run();
    talk("Second");
    companion.stopSession();
    std::map<bool, QStringList> said; // in the other project?
    for (const auto& message : messages())
        if (message.kind == QuillfernProjectMessageKind::LiveTranscript)
            said[message.projectID == other.projectID] += message.text;
    EXPECT_EQ(said[false], QStringList({"First", "Very well."}));
    EXPECT_EQ(said[true], QStringList({"Second", "Very well."}));
    EXPECT_EQ(stage.projects().liveRuns().size(), 2);
    EXPECT_EQ(companion.state().sessionHistoryEntries().size(), 2);
}

TEST_F(LiveModeTest, NothingStartsWithoutPermissions)
{
    stage.settings.set("hasScreenContentPermission", false);
    CompanionManager fresh(stage.services());
    fresh.start();
    EXPECT_FALSE(fresh.liveMode().startLiveMode());
    fresh.startQuickLiveMode();
    EXPECT_TRUE(fresh.memory().projects.projects().empty());
}

TEST_F(LiveModeTest, ADeveloperDiscardsASessionWithItsProject)
{
    companion.projects().addProject({.title = "Kept"});
    companion.startQuickLiveMode();
    stage.run();
    talk("Only a try");
    EXPECT_FALSE(companion.canDiscardSessionWithoutSummary()) << "not for everybody";
    companion.stopSession();
    EXPECT_EQ(stage.projects().projects().size(), 2);
    EXPECT_EQ(companion.state().sessionHistoryEntries().size(), 1);

    LiveCompanionStage developer({{"access_token", "token"}, {"refresh_token", "refresh"},
        {"user", {{"id", "dev"}, {"email", "developer@quillfern.example"}}}});
    auto& other = *developer.companion;
    developer.account->setDeveloperModeEnabled(true);
    other.projects().addProject({.title = "Kept"});
    other.startQuickLiveMode();
    developer.run();
    developer.model().onInputTranscript("Only a try");
    EXPECT_TRUE(other.canDiscardSessionWithoutSummary());
    other.discardSessionWithoutSummary();
    EXPECT_FALSE(other.canDiscardSessionWithoutSummary());
    ASSERT_EQ(other.memory().projects.projects().size(), 1);
    EXPECT_EQ(other.memory().projects.projects()[0].title, "Kept");
    EXPECT_TRUE(other.state().sessionHistoryEntries().empty());
}

TEST_F(LiveModeTest, TheTalkKeyWorksInBothModes)
{
    const auto press = [](CompanionManager& companion, ShortcutTransition transition) {
        companion.shortcuts().geminiLivePushToTalkPublisher(transition);
    };
    using enum ShortcutTransition;
    press(companion, Pressed); // nobody listens yet
    companion.startLiveMode();
    stage.run();
    for (const bool isPaused : {true, false}) {
        press(companion, Pressed);
        press(companion, Released);
        EXPECT_EQ(companion.session().state().isLivePaused(), !isPaused); // not for us, yet
        press(companion, Tapped);
        EXPECT_EQ(companion.session().state().isLivePaused(), isPaused);
    }
    stage.confirmsAtOnce = false;
    stage.model().onError(QuillfernLiveClientError("Connection lost (code: 1006)"));
    stage.run(4s);
    EXPECT_EQ(companion.session().state().status(), GeminiLiveSessionStatus::Connecting);
    press(companion, Tapped);
    stage.client->confirmation.resolve(true);
    stage.run();
    EXPECT_TRUE(companion.session().state().isConnected());
    EXPECT_TRUE(companion.session().state().isLivePaused());
    EXPECT_TRUE(stage.microphone.isMuted);
    stage.confirmsAtOnce = true;
    companion.stopSession();

    stage.settings.set("geminiLiveListeningMode", "pushToTalk");
    CompanionManager other(stage.services());
    other.start();
    other.liveMode().startLiveMode();
    stage.run();
    for (const bool isHeard : {true, false}) {
        press(other, isHeard ? Pressed : Released);
        stage.run();
        EXPECT_EQ(stage.microphone.isMuted, !isHeard);
        EXPECT_EQ(other.bar().state().liveControl.isListening, isHeard);
    }
}

TEST_F(LiveModeTest, ADeletedProjectTakesNoMoreMessages)
{
    companion.startLiveMode();
    stage.run();
    talk("Lost");
    companion.projects().deleteProject(*stage.projects().selectedProjectID());
    companion.stopSession();
    EXPECT_TRUE(messages().empty());
    EXPECT_TRUE(stage.projects().projects().empty());
    EXPECT_EQ(companion.state().sessionHistoryEntries().size(), 1);
}

}
