#include "BarStates.h"
#include "support/AdaptiveBarStage.h"

#include <random>

using namespace std::chrono_literals;

namespace {

using Kind = AdaptiveBarDeepThinkingProgressKind;
using Progress = AdaptiveBarDeepThinkingProgressPhase;
using Summary = GeminiLiveSessionSummaryState;

class RandomBarTest : public testing::Test, protected AdaptiveBarStage {
protected:
    bool chance(int outOf) { return random() % unsigned(outOf) == 0; }
    template <typename T>
    T any(std::initializer_list<T> choices)
    {
        return choices.begin()[random() % choices.size()];
    }
    std::vector<GeminiLiveTodoTask> anyTasks()
    {
        std::vector<GeminiLiveTodoTask> all;
        for (unsigned count = random() % 4; count > 0; --count)
            all.push_back({.id = QString::number(count),
                .labelText = "Task",
                .status = TaskStatus(random() % 5)});
        return all;
    }

    void expectSound() const
    {
        const AdaptiveBarLiveControlModel& live = shown().liveControl;
        const AdaptiveBarPlanModel& plan = shown().plan;
        EXPECT_EQ(live.liveSessionStatus, status());
        EXPECT_GE(plan.currentTaskIndex, 0);
        EXPECT_LT(plan.currentTaskIndex, std::max<qsizetype>(1, std::ssize(plan.planTasks)));
        EXPECT_LE(visibleQuickActions(shown()).size(), 3u);
        EXPECT_FALSE(shown().content.unreadSurfaceTabs.contains(shown().content.selectedSurface));
        if (!live.isRunning()) {
            EXPECT_FALSE(live.isEndLiveSessionConfirmationPresented);
            EXPECT_FALSE(live.idleAutoEndWarningRemainingSeconds);
        }
        if (live.isIdle()) {
            EXPECT_NE(live.sessionSummaryState.phase, Summary::Summarizing);
        }
        if (plan.pendingQuickActionLabelText && !shouldShowSessionEndSurface(shown())) {
            EXPECT_TRUE(live.isConnected() && phase() != Phase::Listening)
                << "a chip that nobody answers";
        }
    }

    // As a user would, with what the bar offers.
    void goOnToTheNextSession()
    {
        if (shown().liveControl.isRunning()) {
            bar.toggleLiveSession();
            EXPECT_TRUE(shown().liveControl.isEndLiveSessionConfirmationPresented);
            bar.summarizeAndEndLiveSession();
        }
        run(300s);
        EXPECT_TRUE(shown().liveControl.isIdle());
        if (shouldShowSessionEndSurface(shown())) bar.change(dismissSessionSummary);
        run();
        EXPECT_FALSE(shouldShowSessionEndSurface(shown()));
        bar.toggleLiveSession();
        run();
        EXPECT_TRUE(shown().liveControl.isConnected());
    }

    std::mt19937 random{20261225};
};

// Whatever happens in whatever order, nothing stays that nobody ends, and there is a way on.
TEST_F(RandomBarTest, EveryStateHasAWayOn)
{
    const std::vector<std::function<void()>> events{[&] { bar.toggleLiveSession(); },
        [&] { bar.toggleLiveSession(); }, [&] { bar.summarizeAndEndLiveSession(); },
        [&] { bar.change(cancelEndLiveSessionConfirmation); },
        [&] { bar.change(dismissSessionSummary); }, [&] { bar.discardLiveSessionWithoutSummary(); },
        [&] { companion.stopSession(); }, [&] { session->recordUserActivity(); },
        [&] { session->setLivePaused(chance(2)); }, [&] { bar.closeFromSideControl(); },
        [&] { bar.change(expand); }, [&] { bar.minimize(); }, [&] { bar.toggleExpandOrMinimize(); },
        [&] { bar.change(setMinimizedTextCollapsed, chance(2)); },
        [&] { bar.selectSurfaceFromPage(any({Tab::Now, Tab::Plan, Tab::Transcript})); },
        [&] { bar.returnToPlanFromPage(); }, [&] { bar.showNextTask(); },
        [&] { bar.showPreviousTask(); }, [&] { bar.jumpToTask(qint64(random() % 5) - 1); },
        [&] { bar.toggleTranscriptExpanded(); }, [&] { bar.toggleScreenQuestionTranscript(); },
        [&] {
            if (const auto actions = visibleQuickActions(shown()); !actions.empty())
                bar.performQuickAction(actions[random() % actions.size()].id);
        },
        [&] { bar.sendComposerMessage("Why?"); }, [&] { bar.toggleTextPromptMode(); },
        [&] { bar.toggleMinimizedTextPrompt(); }, [&] { bar.toggleLiveStartChooser(); },
        [&] { bar.openProjectHistory(); }, [&] { bar.openProjectRoute(); },
        [&] { bar.change(applyGuideDirective, guideCard("Card", any({"", "Body"}))); },
        [&] { bar.change(applyGuideDirective, {.shouldShowPanel = true}); },
        [&] { bar.change(applyGuideDirective, {.shouldHidePanel = true}); },
        [&] {
            bar.change(applyTodoPlanDirective, planOf(anyTasks()),
                any({PlanOrigin::Live, PlanOrigin::RestoredForResume}));
        },
        [&] { bar.change(applyTodoPlanDirective, {.shouldHidePlan = true}, PlanOrigin::Live); },
        [&] { bar.change(applyQuickActions, {{{ActionID::Retry, "Again"}}}); },
        [&] { bar.change(presentSessionStartCard, {}); },
        [&] { bar.change(presentScreenQuestionAnswer, {any({"A?", "B?"}), "So", chance(2)}); },
        [&] { bar.change(clearScreenQuestionAnswerPreview); },
        [&] { bar.pinRichCard(std::chrono::seconds(random() % 30)); },
        [&] {
            bar.updateDeepThinkingProgressPhase(any({Kind::Planning, Kind::ScreenAnalysis}),
                any({Progress::Drafting, Progress::Done, Progress::Failed}));
        },
        [&] { bar.change(updateListeningState, chance(2)); }, [&] { companion.canAsk = chance(2); },
        [&] { confirmsAtOnce = chance(2); },
        [&] { run(std::chrono::milliseconds(random() % 5000)); },
        [&] { run(std::chrono::seconds(random() % 1000)); }};
    const std::vector<std::function<void()>> modelEvents{[&] { modelSays("words"); },
        [&] { userSays("words"); }, [&] { userSays("more words"); },
        [&] { model().onInterrupted(); }, [&] { model().onModelTurnComplete(); },
        [&] { loseConnection(); },
        [&] { model().onToolCall(GeminiLiveSessionContextSupplement{}); },
        [&] { client->confirmation.resolve(true); },
        [&] { canonicalSummary.resolve({.summaryText = "text"}), canonicalSummary = {}; }};

    int summaries = 0;
    for (int round = 0; round < 3000; ++round) {
        for (int event = 0; event < 25; ++event) {
            const bool isModelThere = client && openClients > 0;
            const auto& list = isModelThere && chance(3) ? modelEvents : events;
            list[random() % list.size()]();
            if (chance(2)) run();
        }
        run();
        expectSound();
        summaries += int(shown().liveControl.latestSessionSummary.has_value());
        confirmsAtOnce = companion.canAsk = true;
        goOnToTheNextSession();
        ASSERT_FALSE(HasFailure()) << "round " << round;
    }
    EXPECT_GT(summaries, 50);
}

}
