#include "BarStates.h"
#include "bar/control/AdaptiveBarPageState.h"
#include "projects/ProjectContext.h"

namespace {

TEST(AdaptiveBarCardsTest, GuideCardShowsItsTexts)
{
    AdaptiveBarState state = connectedBar();
    applyGuideDirective(state, {.copyableText = "make", .shouldShowPanel = true});
    EXPECT_EQ(state.content.mode, Mode::RichCard);
    EXPECT_EQ(state.content.card.source, Source::ActionCard);
    EXPECT_EQ(state.content.content, "");
    EXPECT_EQ(minimizedText(state), "make");
}

TEST(AdaptiveBarCardsTest, HidingTheGuideCardShowsThePlanBelow)
{
    AdaptiveBarState state = barWithPlan();
    applyGuideDirective(state, guideCard("Card"));
    applyGuideDirective(state, {.shouldHidePanel = true});
    EXPECT_EQ(state.content.card.bodyText, "Task 2");
    applyGuideDirective(state, {.shouldHidePanel = true}); // no guide card over it any more
    EXPECT_TRUE(state.plan.isPlanRestoredForResume);
    EXPECT_EQ(state.content.mode, Mode::Minimized);
    EXPECT_TRUE(state.position.isVisible);
}

TEST(AdaptiveBarCardsTest, APinnedCardStays)
{
    AdaptiveBarState state = barWithScreenAnswer();
    const AdaptiveBarState before = state;
    applyGuideDirective(state, guideCard("Other"));
    applyGuideDirective(state, {.shouldHidePanel = true});
    EXPECT_EQ(state, before);
}

TEST(AdaptiveBarCardsTest, TheEndOfAPinOpensNoMinimizedBar)
{
    AdaptiveBarState state = barWithScreenAnswer();
    AdaptiveBarState minimized = state;
    endRichCardPin(state);
    EXPECT_EQ(state.content.card.bodyText, "Task 2");
    EXPECT_EQ(state.content.selectedSurface, Tab::Plan);

    minimize(minimized);
    endRichCardPin(minimized);
    EXPECT_EQ(minimized.content.mode, Mode::Minimized);
    EXPECT_EQ(minimized.content.card.bodyText, "Answer");
    EXPECT_FALSE(minimized.content.isRichCardPinned);
}

TEST(AdaptiveBarCardsTest, APlanTakesOnlyThePlaceOfTheGreetingATaskOrNothing)
{
    const auto plan = planOf(tasks({TaskStatus::Active, TaskStatus::Pending}));
    struct Case {
        const char* name;
        AdaptiveBarRichCard card;
        bool isReplaced;
    };
    for (const Case& c : std::vector<Case>{{"nothing", {}, true},
             {"greeting", {.titleText = "Hi", .source = Source::SessionStart}, true},
             {"guide", {.titleText = "Do", .source = Source::ActionCard}, false},
             {"answer", {.titleText = "So", .source = Source::ScreenAnalysis}, false},
             {"other texts", {.titleText = "?"}, false}}) {
        AdaptiveBarState state = connectedBar();
        state.content.card = c.card;
        applyTodoPlanDirective(state, plan);
        EXPECT_EQ(state.plan.planTasks.size(), 2u);
        EXPECT_EQ(state.content.card.source == Source::PlanTask, c.isReplaced) << c.name;
        EXPECT_EQ(state.plan.isStepsExpanded, c.isReplaced) << c.name;
    }
}

TEST(AdaptiveBarCardsTest, ACardStaysBehindWithItsProject)
{
    const auto say = [](AdaptiveBarState& state, qint64 id) {
        auto entries = state.content.transcriptEntries;
        entries.push_back({id, GeminiLiveTranscriptSpeaker::User, "Now a plan for a blog"});
        updateLiveTranscriptEntries(state, entries);
    };
    const auto plan = planOf(tasks({TaskStatus::Active, TaskStatus::Pending}));
    for (const bool isCardNew : {false, true}) {
        AdaptiveBarState state = connectedBar();
        say(state, 1);
        applyGuideDirective(state, guideCard("Former"));
        say(state, 2);
        if (isCardNew) applyGuideDirective(state, guideCard("New"));
        leaveFormerProject(state);
        applyTodoPlanDirective(state, plan);
        EXPECT_EQ(state.content.card.source, isCardNew ? Source::ActionCard : Source::PlanTask);
    }
}

TEST(AdaptiveBarCardsTest, LaterPlansUpdateTheirOwnCardOnly)
{
    AdaptiveBarState state = barWithPlan();
    const auto next = planOf(tasks({TaskStatus::Done, TaskStatus::Done, TaskStatus::Active}));
    AdaptiveBarState following = state; // a plan that was changed elsewhere
    followPlan(following, next.plan);
    EXPECT_TRUE(following.plan.isStepsExpanded);
    applyTodoPlanDirective(state, next);
    EXPECT_EQ(state.content.card.bodyText, "Task 3");

    state.content.card = {};
    state.content.selectedSurface = Tab::Now;
    applyTodoPlanDirective(state, next);
    EXPECT_FALSE(state.content.card.hasContent());

    applyTodoPlanDirective(state, {.shouldHidePlan = true});
    EXPECT_TRUE(state.plan.planTasks.empty());
}

TEST(AdaptiveBarCardsTest, APlanThatWasChangedElsewhereHidesNoAnswer)
{
    const auto next = planOf(tasks({TaskStatus::Done, TaskStatus::Active})).plan;
    const auto other = planOf({{.id = "1", .labelText = "Sow"}}).plan;
    for (const auto& [open, plan, expected] : {std::tuple(Tab::Transcript, next, Tab::Transcript),
             {Tab::Plan, next, Tab::Plan}, {Tab::Transcript, other, Tab::Plan}}) {
        AdaptiveBarState state;
        followPlan(state, planOf(tasks({TaskStatus::Active, TaskStatus::Pending})).plan);
        presentScreenQuestionAnswer(state, {.questionText = "What?", .answerText = "A lamp"});
        selectSurfaceByUser(state, open);
        followPlan(state, plan);
        EXPECT_EQ(state.content.selectedSurface, expected);
    }
}

TEST(AdaptiveBarCardsTest, OnlyAnotherPlanOpensTheMinimizedBar)
{
    AdaptiveBarState state = barWithPlan();
    minimize(state);
    const auto next = planOf(tasks({TaskStatus::Done, TaskStatus::Done, TaskStatus::Active}));
    applyTodoPlanDirective(state, next);
    EXPECT_EQ(state.content.mode, Mode::Minimized);
    EXPECT_EQ(minimizedText(state), "Task 3");
    applyGuideDirective(state, guideCard("Card"));
    minimize(state);
    EXPECT_EQ(minimizedText(state), "Card");
    applyTodoPlanDirective(state, planOf(tasks({TaskStatus::Done, TaskStatus::Active})));
    EXPECT_EQ(minimizedText(state), "Task 2");
    EXPECT_EQ(state.content.mode, Mode::Minimized);
    applyGuideDirective(state, {.shouldHidePanel = true});
    minimize(state);
    applyTodoPlanDirective(state, planOf({{.id = "1", .labelText = "Sow"}}));
    EXPECT_EQ(state.content.mode, Mode::RichCard);
}

TEST(AdaptiveBarCardsTest, OnlyWhatHasChangedInAPlanIsNews)
{
    AdaptiveBarState state = barWithPlan();
    applyGuideDirective(state, guideCard("Card"));
    selectSurfaceByUser(state, Tab::Now);
    const GeminiLiveTodoPlan same{
        .titleText = *state.plan.planTitle, .tasks = state.plan.planTasks};
    applyTodoPlanDirective(state, {.plan = same});
    updateLiveTranscriptEntries(state, {{.id = 1, .text = "Why?"}});
    EXPECT_TRUE(tabsWithNews(state).empty());
    applyTodoPlanDirective(state, planOf(tasks({TaskStatus::Done, TaskStatus::Done})));
    EXPECT_EQ(tabsWithNews(state), std::set{Tab::Plan});
}

TEST(AdaptiveBarCardsTest, AnAnswerStandsBelowTheCardUntilTheNextOne)
{
    using enum GeminiLiveTranscriptSpeaker;
    AdaptiveBarState state = connectedBar();
    const auto below = [&state] {
        QStringList texts;
        for (const auto& entry : exchangeBelowCard(state)) texts += entry.text;
        return texts.join(' ');
    };
    std::vector<GeminiLiveTranscriptEntry> said{{1, User, "How?"}};
    updateLiveTranscriptEntries(state, said);
    applyGuideDirective(state, guideCard("Card"));
    said.push_back({2, Gemini, "So."});
    updateLiveTranscriptEntries(state, said);
    EXPECT_EQ(below(), "") << "the card is the answer";
    said.insert(said.end(), {{3, User, "Why?"}, {4, Gemini, "Well."}, {5, Gemini, "Because."}});
    updateLiveTranscriptEntries(state, said);
    EXPECT_EQ(below(), "Why? Because.");
    state.content.inFlightTranscriptEntryID = 5;
    EXPECT_EQ(below(), "Why? Well.");
    applyGuideDirective(state, guideCard("Next"));
    EXPECT_EQ(below(), "");
}

TEST(AdaptiveBarCardsTest, TheTalkGoesOnBelowTheAnswerToATypedQuestion)
{
    using enum GeminiLiveTranscriptSpeaker;
    AdaptiveBarState state = barWithPlan();
    std::vector<GeminiLiveTranscriptEntry> said;
    const auto belowAfter = [&](GeminiLiveTranscriptSpeaker speaker, const char* text) {
        said.push_back({std::ssize(said), speaker, text});
        updateLiveTranscriptEntries(state, said);
        QStringList texts;
        for (const auto& entry : talkBelowAnswer(state)) texts += entry.text;
        return texts.join(' ');
    };
    belowAfter(User, "Hello");
    presentScreenQuestionAnswer(state, {"What is this?", "Looking", true});
    EXPECT_EQ(belowAfter(User, "And?"), "And?");
    EXPECT_EQ(belowAfter(Gemini, "Wait."), "And? Wait.");
    presentScreenQuestionAnswer(state, {"What is this?", "An editor.", false});
    EXPECT_EQ(minimizedText(state), "An editor.");
    EXPECT_EQ(belowAfter(Gemini, "It is an editor."), "") << "said already";
    EXPECT_EQ(belowAfter(User, "Done"), "Done");
    applyTodoPlanDirective(
        state, planOf(tasks({TaskStatus::Done, TaskStatus::Done, TaskStatus::Active})));
    EXPECT_EQ(belowAfter(Gemini, "Well done."), "Done Well done.");

    updateLiveTranscriptEntries(state, {}); // another session
    said.clear();
    EXPECT_EQ(belowAfter(User, "Hello"), "Hello");
}

TEST(AdaptiveBarCardsTest, AnAnswerThatThePlanHidesGivesTheTranscriptALeaf)
{
    AdaptiveBarState state = barWithPlan();
    std::vector<GeminiLiveTranscriptEntry> said{{1, GeminiLiveTranscriptSpeaker::User, "Why?"}};
    updateLiveTranscriptEntries(state, said);
    EXPECT_TRUE(tabsWithNews(state).empty());
    said.push_back({2, GeminiLiveTranscriptSpeaker::Gemini, "Because."});
    updateLiveTranscriptEntries(state, said);
    EXPECT_EQ(tabsWithNews(state), std::set{Tab::Transcript});
    selectSurfaceByUser(state, Tab::Transcript);
    updateLiveTranscriptEntries(state, said);
    EXPECT_TRUE(tabsWithNews(state).empty());
}

TEST(AdaptiveBarCardsTest, TheTranscriptHasALeafWhileTheLastWordsCanBeReadOnlyThere)
{
    using Edit = std::function<void(AdaptiveBarState&)>;
    const auto words = [](GeminiLiveTranscriptSpeaker speaker, bool isSpoken) -> Edit {
        return [=](AdaptiveBarState& state) {
            auto said = state.content.transcriptEntries;
            said.push_back({std::ssize(said), speaker, "Words"});
            if (isSpoken) state.content.inFlightTranscriptEntryID = said.back().id;
            updateLiveTranscriptEntries(state, said);
        };
    };
    const Edit ask = words(GeminiLiveTranscriptSpeaker::User, false);
    const Edit say = words(GeminiLiveTranscriptSpeaker::Gemini, false);
    const Edit speak = words(GeminiLiveTranscriptSpeaker::Gemini, true);
    const Edit fallSilent = [](auto& state) {
        state.content.inFlightTranscriptEntryID = std::nullopt;
        updateLiveTranscriptEntries(state, state.content.transcriptEntries);
    };
    const Edit greet = [](auto& state) { presentSessionStartCard(state, {}); };
    const Edit show = [](auto& state) { applyGuideDirective(state, guideCard("Card")); };
    const Edit hide = [](auto& state) { applyGuideDirective(state, {.shouldHidePanel = true}); };
    const auto turnTo = [](Tab tab) -> Edit {
        return [tab](AdaptiveBarState& state) { selectSurfaceByUser(state, tab); };
    };
    const Edit end = [](auto& state) {
        state.liveControl.latestSessionSummary.emplace();
        applyLiveStatus(state, Status::Disconnected, {});
    };
    const Edit restart = [](auto& state) {
        updateLiveTranscriptEntries(state, {});
        applyLiveStatus(state, Status::Connected, {});
    };
    const struct {
        const char* name;
        std::vector<Edit> events;
        bool hasLeaf;
    } cases[] = {
        {"the voice speaks first", {greet, say}, true},
        {"only the user has spoken", {greet, ask}, false},
        {"words, then a card", {greet, ask, say, show}, true},
        {"a card, then words", {greet, ask, show, say}, true},
        {"words, but no card", {turnTo(Tab::Now), ask, say}, false},
        {"words that a card takes from Transcript", {ask, say, show}, true},
        {"the next answer is still being spoken", {ask, show, ask, speak}, true},
        {"it stands below the card", {ask, show, ask, speak, fallSilent}, false},
        {"and the user goes on", {ask, show, ask, say, ask}, false},
        {"the card goes", {ask, show, say, hide}, false},
        {"read", {ask, say, show, turnTo(Tab::Transcript), turnTo(Tab::Now)}, false},
        {"read as they came", {ask, show, turnTo(Tab::Transcript), say, turnTo(Tab::Now)}, false},
        {"only another tab was looked at", {ask, say, show, turnTo(Tab::Plan)}, true},
        {"new words since", {ask, say, show, turnTo(Tab::Transcript), turnTo(Tab::Now), say}, true},
        {"the session is over", {ask, say, show, end}, false},
        {"the next session's first words",
            {ask, say, show, turnTo(Tab::Transcript), turnTo(Tab::Now), end, restart, say}, true},
    };
    for (const auto& [name, events, hasLeaf] : cases) {
        AdaptiveBarState state = connectedBar();
        for (const Edit& happen : events) happen(state);
        EXPECT_EQ(tabsWithNews(state).contains(Tab::Transcript), hasLeaf) << name;
    }
}

TEST(AdaptiveBarCardsTest, TheSmallBarHasTheNewestAnswerUntilSomethingNewerComes)
{
    using enum GeminiLiveTranscriptSpeaker;
    AdaptiveBarState state = barWithPlan();
    minimize(state);
    std::vector<GeminiLiveTranscriptEntry> said;
    const auto lineAfter = [&](GeminiLiveTranscriptSpeaker speaker, const char* text, Phase phase) {
        said.push_back({std::ssize(said), speaker, text});
        state.content.inFlightTranscriptEntryID = said.back().id;
        updateLiveTranscriptEntries(state, said);
        applyInteractionPhase(state, phase);
        return minimizedText(state);
    };
    EXPECT_EQ(lineAfter(Gemini, "Welcome.", Phase::Speaking), "Task 2");
    EXPECT_EQ(lineAfter(User, "Why?", Phase::Thinking),
        liveActivityTitleText(AdaptiveBarLiveActivity::Thinking, Ellipsis::With));
    EXPECT_EQ(lineAfter(Gemini, "Because.", Phase::Speaking), "Because.");
    EXPECT_EQ(lineAfter(User, "Done", Phase::Idle), "Because.");
    EXPECT_EQ(state.content.mode, Mode::Minimized);

    const auto opensOn = [](AdaptiveBarState opened) {
        expand(opened);
        return opened.content.selectedSurface;
    };
    EXPECT_EQ(opensOn(state), Tab::Transcript);

    applyTodoPlanDirective(
        state, planOf(tasks({TaskStatus::Done, TaskStatus::Done, TaskStatus::Active})));
    EXPECT_EQ(lineAfter(Gemini, "On we go.", Phase::Speaking), "Task 3");
    presentThoughtOutAnswer(state, "Which one?", "The smaller.", {});
    EXPECT_EQ(minimizedText(state), "The smaller.");
    EXPECT_EQ(opensOn(state), Tab::Now);
    presentScreenQuestionAnswer(state, {"What is this?", "An editor.", false});
    minimize(state);
    EXPECT_EQ(minimizedText(state), "An editor.");
}

TEST(AdaptiveBarCardsTest, APlanThatIsStillToDoWaitsInTheBarAfterTheSession)
{
    for (const auto leave : {dismissSessionSummary, resetToIdleMinimized, hideAndReset}) {
        AdaptiveBarState state = barWithPlan();
        showNextTask(state); // only looked at
        applyLiveStatus(state, Status::Disconnected, {.canAsk = true});
        leave(state);
        EXPECT_EQ(state.content.mode, Mode::Minimized);
        EXPECT_EQ(minimizedText(state), std::nullopt) << "the line offers a start";
        expand(state);
        EXPECT_EQ(state.content.selectedSurface, Tab::Plan);
        EXPECT_EQ(state.plan.planTasks.size(), 3u);
        EXPECT_EQ(state.plan.currentTaskIndex, 1);
    }
}

TEST(AdaptiveBarCardsTest, AStepOutOfSightOnlyChangesTheNumbers)
{
    AdaptiveBarState state = barWithPlan();
    GeminiLiveTodoPlan plan = shownPlan(state);
    plan.tasksAbove = 3;
    followPlan(state, plan);
    showNextTask(state);
    const qsizetype lookedAt = state.plan.currentTaskIndex;
    plan.tasksBelow = 2;
    followPlan(state, plan);
    EXPECT_EQ(state.plan.currentTaskIndex, lookedAt);
    const Json page = adaptiveBarPageState(state, {}, false)["plan"];
    EXPECT_EQ(page["tasksAbove"], 3);
    EXPECT_EQ(page["taskCount"], 8);
}

TEST(AdaptiveBarCardsTest, HidingThePlanTakesItsCardAway)
{
    AdaptiveBarState state = barWithPlan();
    applyTodoPlanDirective(state, {.shouldHidePlan = true});
    EXPECT_EQ(state.content.mode, Mode::Minimized);
    EXPECT_FALSE(state.content.card.hasContent());
    EXPECT_EQ(minimizedText(state), std::nullopt);
}

TEST(AdaptiveBarCardsTest, FindsTheCurrentTask)
{
    using enum TaskStatus;
    struct Case {
        std::vector<GeminiLiveTodoTask> plan;
        std::optional<QString> active;
        qsizetype index;
    };
    for (const Case& c : std::vector<Case>{{{}, {}, 0}, {tasks({Done, Done, Skipped}), {}, 2},
             {tasks({Done, Pending, Active}), {}, 2}, {tasks({Pending, Blocked}), {}, 1},
             {tasks({Pending, Active}), "1", 0}, {tasks({Done, Pending}), "nobody", 1}})
        EXPECT_EQ(currentPlanTaskIndex(c.plan, c.active), c.index);
}

TEST(AdaptiveBarCardsTest, GreetsASessionWithWhatItIsAbout)
{
    using enum QuillfernProjectSourceType;
    struct Case {
        std::optional<QuillfernProject> project;
        QString title;
        QString body;
    };
    const QString anyBody = "Ask a question, describe what you want to learn or achieve, and say "
                            "what you need help with.";
    const auto project = [](QString title, auto source, std::optional<QString> summary = {}) {
        QuillfernProject project;
        project.title = std::move(title);
        project.summary = std::move(summary);
        project.sourceType = source;
        project.sourceSlug = "garden";
        return project;
    };
    auto guided = project("Guide", GuidedTemplate);
    guided.context = withInstructions({}, {.text = "Dig"});
    for (const Case& c : std::vector<Case>{{{}, "New Session", anyBody},
             {project("Mine", Blank, "Summary"), "New Session", anyBody},
             {project("Garden", Generated, "Summary"), "Garden", "Summary"},
             {project("Garden", GuidedTemplate), "Garden", anyBody},
             {project("", Generated), "New Session", anyBody},
             {guided, "Guide",
                 "Your guided session is starting — Quillfern will walk you through each step."}}) {
        AdaptiveBarState state = connectedBar();
        presentSessionStartCard(state, c.project);
        EXPECT_EQ(state.content.card.titleText, c.title);
        EXPECT_EQ(state.content.card.bodyText, c.body);
        EXPECT_EQ(state.content.mode, Mode::RichCard);
    }
    AdaptiveBarState state = barWithPlan();
    minimize(state);
    const AdaptiveBarState before = state;
    presentSessionStartCard(state, {});
    EXPECT_EQ(state, before);
}

TEST(AdaptiveBarCardsTest, AnAnswerComesToTheFrontOnceAQuestion)
{
    AdaptiveBarState state = barWithPlan();
    presentScreenQuestionAnswer(state, {"Why?", "Looking", true});
    EXPECT_EQ(state.content.selectedSurface, Tab::Transcript);
    selectSurfaceByUser(state, Tab::Plan);
    presentScreenQuestionAnswer(state, {" Why? ", "So", false});
    EXPECT_EQ(state.content.selectedSurface, Tab::Plan);
    EXPECT_EQ(tabsWithNews(state), std::set{Tab::Transcript});
    for (const char* question : {"And now?", "And now?"}) {
        presentScreenQuestionAnswer(state, {question, "Looking", true});
        EXPECT_EQ(state.content.selectedSurface, Tab::Transcript);
        selectSurfaceByUser(state, Tab::Plan);
    }
}

TEST(AdaptiveBarCardsTest, ProgressNamesItsSteps)
{
    using Kind = AdaptiveBarDeepThinkingProgressKind;
    using Progress = AdaptiveBarDeepThinkingProgressPhase;
    struct Case {
        Kind kind;
        Progress phase;
        std::optional<qint64> sources;
        const char* title;
        const char* detail;
        const char* steps; // the first letter of each status
        bool isHandedBack = false;
    };
    for (const Case& c : std::vector<Case>{{Kind::Planning, Progress::ReadingSources, 3,
                                               "Deep Thinking", "Reading 3 sources.", "ddappp"},
             {Kind::Planning, Progress::ReadingSources, 0, "Deep Thinking",
                 "Reading relevant sources.", "ddappp"},
             {Kind::Reasoning, Progress::Done, {}, "Answer ready", "Ready to hand back to Live.",
                 "dddddd", true},
             {Kind::Reasoning, Progress::Failed, {}, "Deep Thinking stopped",
                 "Could not finish the deeper pass.", "fppppp"},
             {Kind::ScreenAnalysis, Progress::Searching, {}, "Reading screen",
                 "Working on the careful screen read.", "ppppp"},
             {Kind::ScreenAnalysis, Progress::Drafting, {}, "Handing back to Live",
                 "Sending the answer back to Live.", "dddda", true}}) {
        const auto progress = AdaptiveBarDeepThinkingProgress::of(c.kind, c.phase, c.sources);
        QString steps;
        for (const auto& step : progress.steps) steps += nameOf(step.status).at(0);
        EXPECT_EQ(steps, c.steps);
        EXPECT_EQ(progress.titleText, c.title);
        EXPECT_EQ(progress.detailText, c.detail);
        EXPECT_EQ(progress.hasReachedHandoff(), c.isHandedBack);
    }
}

}
