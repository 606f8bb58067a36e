#include "SessionTest.h"

namespace {

using SummaryState = GeminiLiveSessionSummaryState;

class SummaryTest : public SessionTest {
protected:
    void end()
    {
        session->endSessionWithSummary();
        run();
    }
    static GeminiLiveSessionSummary summaryOf(const QString& text)
    {
        GeminiLiveSessionSummary summary;
        summary.summaryText = text;
        return summary;
    }
};

TEST_F(SummaryTest, AsksTheModelThenTheServiceAndKeepsTheResult)
{
    const auto& facts = companion.facts;
    const auto& memory = companion.workflowMemory;
    goLive();
    userSays("We set up the editor");
    modelSays("Indeed", 10s);
    run(125s);
    end();
    EXPECT_EQ(status(), Status::Stopping);
    EXPECT_EQ(playback.queued, 0);
    EXPECT_TRUE(microphone.isMuted);
    EXPECT_TRUE(client->lastText().startsWith("[quillfern end-of-session context supplement"));
    modelSays("and another thing"); // nobody listens any more
    model().onToolCall(GeminiLiveAdaptiveBarQuickActionsDirective{});
    EXPECT_EQ(playback.queued, 0);
    EXPECT_EQ(phase(), Phase::Thinking);

    model().onToolCall(GeminiLiveSessionContextSupplement{.visualContextNotes = {"An editor"}});
    run();
    EXPECT_EQ(summaryRequest.liveContextSupplement->visualContextNotes, QStringList{"An editor"});
    EXPECT_EQ(summaryRequest.durationText, "2 min 5 sec");
    EXPECT_TRUE(summaryRequest.fullSessionTranscriptText.startsWith("You: We set up the editor"));
    EXPECT_EQ(
        summaryRequest.currentTodoPlanSummaryText, "No native todo plan is currently visible.");

    auto summary = summaryOf("The editor works.");
    const QString milestone =
        GeminiLiveWorkflowMilestone::catalog(GeminiLiveSessionWorkflowID::LocalSetup)[0].id;
    summary.memoryUpdate = {{milestone}, "Write"};
    summary.profileFacts.resize(1);
    canonicalSummary.resolve(summary);
    run();
    EXPECT_EQ(status(), Status::Disconnected);
    EXPECT_EQ(session->state().sessionSummaryState().phase, SummaryState::Available);
    ASSERT_EQ(history.size(), 1u);
    EXPECT_EQ(history[0].endReason, "user_summarized");
    EXPECT_EQ(history[0].summary->summaryText, "The editor works.");
    EXPECT_EQ(facts.size(), 1u);
    ASSERT_EQ(memory.size(), 1u);
    EXPECT_EQ(memory[0].completedMilestoneIDs, QStringList{milestone});
    expectAllClosed();

    goLive();
    EXPECT_TRUE(client->setup.sessionContextText.contains(memory[0].workflowMemoryPromptText()))
        << "the next session builds on it";
    session->workflowMemory().clear(LiveWorkflowMemory::Stored::Clear);
    run();
    EXPECT_TRUE(memory.empty()) << "and on the server";
}

TEST_F(SummaryTest, FallsBackToWhatThisComputerKnows)
{
    struct Case {
        const char* name;
        bool hasTranscript;
        std::function<void()> service;
        QString endReason;
        SummaryState::Phase phase;
    };
    for (const Case& c :
        {Case{"late", true, [&] { run(12s); }, "summary_fallback", SummaryState::Available},
            {"failed", true, [&] { canonicalSummary.fail(std::runtime_error("500")); },
                "summary_canonical_failed", SummaryState::Available},
            {"given up", true, [&] { canonicalSummary.fail(Cancelled{}); }, "summary_fallback",
                SummaryState::Available},
            {"nothing known", false, [&] { run(12s); }, "summary_timeout", SummaryState::Failed}}) {
        canonicalSummary = {};
        history.clear();
        goLive();
        if (c.hasTranscript)
            userSays("Hello");
        else
            session->requests().requestNextStep();
        model().onToolCall(GeminiLiveTodoPlanDirective{.plan = c.hasTranscript
                ? std::optional(GeminiLiveTodoPlan{
                      "Plan", {}, {{"t1", "Test", {}, GeminiLiveTodoTaskStatus::Done}}})
                : std::nullopt});
        end();
        model().onModelTurnComplete(); // without calling the tool
        run();
        c.service();
        run();
        EXPECT_EQ(status(), Status::Disconnected) << c.name;
        EXPECT_EQ(session->state().sessionSummaryState().phase, c.phase) << c.name;
        EXPECT_EQ(lastUsage["end_reason"], c.endReason.toStdString()) << c.name;
        if (c.hasTranscript) {
            EXPECT_EQ(history[0].summary->completedItems, QStringList{"Test"}) << c.name;
        } else {
            EXPECT_TRUE(history.empty()) << c.name;
            EXPECT_EQ(session->state().sessionSummaryState().message,
                "Gemini Live did not return a text summary before the session closed.");
        }
        canonicalSummary.resolve(summaryOf("too late"));
        run(20s);
    }
}

TEST_F(SummaryTest, NeedsNoConnection)
{
    goLive();
    userSays("Hello");
    confirmsAtOnce = false;
    loseConnection();
    run(3s);
    ASSERT_EQ(status(), Status::Connecting);
    end();
    EXPECT_EQ(summaryRequest.fullSessionTranscriptText, "You: Hello");
    canonicalSummary.resolve(summaryOf("A greeting."));
    run();
    EXPECT_EQ(status(), Status::Disconnected);
    EXPECT_EQ(history.at(0).summary->summaryText, "A greeting.");
    expectAllClosed();
}

TEST_F(SummaryTest, ALostLineStaysSoDuringIt)
{
    goLive();
    userSays("Hello");
    loseConnection();
    end();
    run(5s);
    EXPECT_EQ(status(), Status::Stopping);
    EXPECT_EQ(clientCount, 1);
    EXPECT_TRUE(microphone.isMuted);
}

TEST_F(SummaryTest, SecondCommandIsAPlainStop)
{
    goLive();
    userSays("Hello");
    end();
    session->endSessionWithSummary();
    EXPECT_EQ(status(), Status::Disconnected);
    EXPECT_EQ(session->state().sessionSummaryState(), SummaryState());
    EXPECT_EQ(history.at(0).endReason, "user_stopped");
    EXPECT_EQ(history.at(0).summary, std::nullopt);
    run(20s);
    EXPECT_EQ(history.size(), 1u);
}

TEST_F(SummaryTest, DiscardedSessionLeavesNoHistory)
{
    goLive();
    userSays("Forget it");
    session->discardSession();
    EXPECT_TRUE(history.empty());
    EXPECT_EQ(lastUsage["end_reason"], "developer_discarded");
}

TEST_F(SummaryTest, ASessionInWhichNothingHappenedEndsQuietly)
{
    display.plan = GeminiLiveTodoPlan{"From before", {}, {{"t1", "Test"}}};
    goLive();
    run(4s);
    modelSays("What do you want to work on?");
    end();
    EXPECT_EQ(status(), Status::Disconnected);
    EXPECT_EQ(session->state().sessionSummaryState(), SummaryState());
    EXPECT_TRUE(history.empty());
    EXPECT_EQ(session->state().lastErrorMessage(), std::nullopt);

    goLive();
    model().onToolCall(
        GeminiLiveTodoPlanDirective{.plan = display.plan}); // a guide begins by itself
    end();
    EXPECT_EQ(status(), Status::Stopping);
}

TEST_F(SummaryTest, ClearingTheSummaryEndsASessionThatWaitedForIt)
{
    goLive();
    userSays("Hello");
    end();
    session->clearSessionSummary();
    EXPECT_EQ(status(), Status::Disconnected);
    expectAllClosed();
}

}
