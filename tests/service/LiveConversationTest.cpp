#include "ServiceFixture.h"

#include "backend/ProjectPlanClient.h"
#include "live/providers/GeminiLiveClient.h"
#include "live/providers/OpenAIRealtimeClient.h"
#include "live/providers/ResponseLanguageRule.h"
#include "live/session/LivePrompts.h"
#include "service/live/CommandPhrases.h"
#include "service/live/Voice.h"
#include "support/SpokenWords.h"

namespace {

using Mode = GeminiLiveActivityDetectionMode;

// Writes down what a connection brings.
struct Listener : QuillfernLiveClientListener {
    void onAudioData(const QByteArray& sound) override { audioBytes += sound.size(); }
    void onInputTranscript(const QString& piece) override { heard += piece; }
    void onOutputTranscript(const QString& piece) override { said += piece; }
    void onModelProgress(GeminiLiveModelProgressKind) override { hasBegun = true; }
    void onInterrupted() override { events += "interrupted"; }
    void onError(const QuillfernLiveClientError& error) override { errors += error.what(); }
    void onGoAway(std::optional<double> seconds) override
    {
        events += "go away " + QString::number(seconds.value_or(-1));
    }
    void onSessionResumptionHandle(const QString& newHandle) override { handle = newHandle; }
    Json onToolCall(const LiveToolRequest& request) override
    {
        return std::visit([this](const auto& asked) { return take(asked); }, request);
    }
    Json take(const LiveDirective& directive)
    {
        if (const auto* guide = std::get_if<GeminiQuillfernDirective>(&directive)) {
            events += guide->shouldHidePanel ? "guide hidden" : "guide";
            if (guide->titleText == "Open a terminal") EXPECT_EQ(guide->copyableText, "xterm");
        } else if (const auto* todo = std::get_if<GeminiLiveTodoPlanDirective>(&directive)) {
            events += todo->plan ? "plan" : "plan hidden";
            if (todo->plan) plan = *todo->plan;
        } else {
            const auto& chips = std::get<GeminiLiveAdaptiveBarQuickActionsDirective>(directive);
            events += QString::number(chips.actions.size()) + " chips";
        }
        return {};
    }
    Json take(const ChallengeMilestoneDirective& directive)
    {
        const auto* challenge = std::get_if<ChallengeRecord>(&directive);
        events += challenge ? "challenge" : "progress";
        if (challenge)
            challengeID = challenge->id;
        else
            EXPECT_EQ(std::get<ChallengeProgressUpdate>(directive).challengeID, challengeID);
        return {};
    }
    Json take(const GeminiLiveSessionContextSupplement&)
    {
        events += "supplement";
        return {};
    }
    Json take(const GeminiLiveDeepScreenAnalysisRequest&)
    {
        events += "screen";
        return {{"result", "ok"}, {"status", "analysis_started"}};
    }
    Json take(const GeminiLiveDeepThinkingRequest& request)
    {
        events += "think: " + nameOf(request.intent);
        return {{"result", "ok"}, {"status", "thinking_started"}};
    }
    void onUsageSnapshot(const GeminiLiveUsageSnapshot&) override { ++usages; }

    QStringList events, errors;
    QString heard, said, handle, challengeID;
    GeminiLiveTodoPlan plan;
    qsizetype audioBytes = 0;
    int usages = 0;
    bool hasBegun = false;
};

class LiveConversationTest : public SignedInTest {
protected:
    std::unique_ptr<QuillfernLiveClient> makeClient(QuillfernLiveProvider provider, Mode mode)
    {
        const QuillfernLiveClientSetup setup{.liveSessionID = "session",
            .modelName =
                provider == QuillfernLiveProvider::Gemini ? "gemini-3.8-live" : "gpt-realtime-2",
            .sessionContextText = "Plan:\n1. Open a terminal: xterm\n2. Look around.",
            .activityDetectionMode = mode};
        std::unique_ptr<QuillfernLiveClient> made;
        if (provider == QuillfernLiveProvider::Gemini)
            made = std::make_unique<GeminiLiveClient>(
                setup, geminiTokens, geminiAccess, settings, clock);
        else
            made = std::make_unique<OpenAIRealtimeClient>(
                setup, openAITokens, openAIModel, &search, clock);
        made->setListener(listener);
        return made;
    }
    void connect(QuillfernLiveProvider provider, Mode mode, const QString& handle = {})
    {
        listener = {};
        client = makeClient(provider, mode);
        runTask([&](std::stop_token stop) { return client->connect(handle, stop); });
    }
    // Types a text and waits for the answer: what it brings, and a part of what is said.
    void expectAnswer(const QString& text, const QString& event, const QString& said)
    {
        listener.events.clear();
        listener.said.clear();
        client->sendText(text);
        EXPECT_TRUE(waitUntil([&] {
            listener.events.removeAll("interrupted"); // the answer before
            return listener.events.join(',') == event && listener.said.contains(said);
        })) << qPrintable(text + "\nbrought: " + listener.events.join(',')
            + "\nand said: " + listener.said);
    }

    SystemClock clock;
    // A conversation needs no account.
    const LiveService live{
        backend, [](std::stop_token) -> Task<std::optional<QString>> { co_return std::nullopt; }};
    GeminiLiveTokenProvider geminiTokens{live, {address}, clock};
    GeminiLiveAccess geminiAccess;
    BuiltInModel openAIModel{QuillfernLiveProvider::OpenAIRealtime};
    const OpenAIRealtimeTokenProvider openAITokens{live, {address}};
    const OpenAIRealtimeWebSearchClient search{live};
    Listener listener;
    std::unique_ptr<QuillfernLiveClient> client;
};

TEST_F(LiveConversationTest, TextsReachEveryTool)
{
    struct Case {
        const char* text;
        const char* event;
        const char* said; // a part
    };
    const std::vector<Case> cases{
        {"[quillfern guide start request]\nBegin.\n\nCurrent guide:\nName: Tour\n", "plan,guide",
            "Open a terminal"},
        {"make a plan for a blog", "think: plan", "plan"},
        {"split the plan into smaller steps", "think: plan", "changing"},
        {"show me a guide for a blog", "guide", "blog"}, {"what's on my screen?", "screen", "look"},
        {"show me the steps for a video", "plan", "message"},
        {"I don't understand this step", "guide", "message"}, {"done", "plan,guide", "script"},
        {"undo", "plan,guide", "message"}, {"done", "plan,guide", "script"},
        {"Please stop talking.", "", "right"}, {"show me some chips", "3 chips", "these"},
        {"compare two databases", "think: compare", "check"},
        {"start a challenge to learn Spanish", "challenge", "thirty days"},
        {"I have done a step of the challenge", "plan,guide", "Well done. Next: "},
        {"show me the steps for a blog", "plan", "blog"},
        {"I have done a step of the challenge", "progress", "one more step"},
        {"hide the plan", "plan hidden", "gone"}, {"hide the guide", "guide hidden", "gone"},
        {"hide the chips", "0 chips", "gone"},
        {"[quillfern end-of-session context supplement request]\nCall it.", "supplement", ""},
        {"[quillfern delegated deep thinking result]\nUse it.\nSpeakable answer: Use one table.\n"
         "Say only that.",
            "", "Use one table."},
        {"[quillfern delegated deep thinking result]\nSpeakable answer: It is there.\nSay only "
         "that.\n\nPlan: Pie\n\n1. Make dough - An hour before\n2. Bake it: 1.5 hours",
            "", "It is there."},
        {"done", "plan", "Next: Bake it: 1.5 hours."},
        {"[quillfern starter nudge]\nThis project has a plan under way.", "", "Next: Bake it"}};
    for (const auto provider :
        {QuillfernLiveProvider::Gemini, QuillfernLiveProvider::OpenAIRealtime}) {
        connect(provider, Mode::ClientManaged);
        for (const Case& c : cases) expectAnswer(c.text, c.event, c.said);
        // Without a key nothing is found, and nothing made up.
        if (provider == QuillfernLiveProvider::Gemini)
            expectAnswer("search the latest blog software", "guide", "can't search");
        else
            expectAnswer("search the latest blog software", "", "could not search");
        client->sendText(screenContextText("typed prompt", "Foreground app: Editor"));
        expectAnswer("hello", "", "practice voice");
        EXPECT_TRUE(listener.errors.isEmpty()) << qPrintable(listener.errors.join('\n'));
        EXPECT_GT(listener.audioBytes, 0);
    }
}

TEST_F(LiveConversationTest, UnderstandsSpeechAndStopsWhenInterrupted)
{
    for (const auto provider :
        {QuillfernLiveProvider::Gemini, QuillfernLiveProvider::OpenAIRealtime})
        for (const Mode mode : {Mode::ClientManaged, Mode::ServerAutomatic}) {
            const bool isGemini = provider == QuillfernLiveProvider::Gemini;
            connect(provider, mode);
            const auto say = [&](const QString& words) {
                listener.heard.clear();
                listener.said.clear();
                client->sendVoiceStopped(std::chrono::milliseconds(100));
                client->sendActivityStart();
                client->sendAudio(spokenWords(words, isGemini ? 16000 : Voice::sampleRate));
                client->sendAudio(QByteArray(Voice::sampleRate * 2, 0));
                client->sendActivityEnd();
            };
            say("What can you do?");
            ASSERT_TRUE(waitUntil([&] { return listener.said.contains("I can make"); }))
                << qPrintable(listener.heard + "\n" + listener.said);
            EXPECT_TRUE(listener.heard.startsWith("What can you do")) << qPrintable(listener.heard);

            say("Make a plan for a blog.");
            ASSERT_TRUE(waitUntil([&] { return listener.events.contains("think: plan"); }))
                << qPrintable(listener.heard + "\n" + listener.said);
            if (isGemini || mode == Mode::ServerAutomatic)
                EXPECT_TRUE(listener.events.contains("interrupted"));
            EXPECT_TRUE(listener.errors.isEmpty()) << qPrintable(listener.errors.join('\n'));
        }
}

// The program cuts off whoever speaks when a result comes.
TEST_F(LiveConversationTest, AnnouncesAPlanToTheEndBeforeItComes)
{
    const ProjectPlanClient planner(backend);
    for (const auto provider :
        {QuillfernLiveProvider::Gemini, QuillfernLiveProvider::OpenAIRealtime}) {
        connect(provider, Mode::ClientManaged);
        client->sendText("Make a plan for a blog");
        ASSERT_TRUE(waitUntil([&] { return listener.audioBytes > 0; }));
        const QDateTime start = clock.now();
        const HttpRequest request =
            planner.makeRequest({.goal = "Make a plan for a blog", .background = "none"}, token);
        runTask([&](std::stop_token stop) { return planner.requestPlan(request, {}, stop); });
        const std::chrono::milliseconds heard(start.msecsTo(clock.now()));
        EXPECT_TRUE(listener.said.contains("working on the plan.")) << qPrintable(listener.said);
        EXPECT_GE(heard, Voice::duration(QByteArray(listener.audioBytes, 0)));
    }
}

TEST_F(LiveConversationTest, AnswersWhatIsTypedWhileItStillListens)
{
    connect(QuillfernLiveProvider::OpenAIRealtime, Mode::ClientManaged);
    client->sendActivityStart();
    client->sendAudio(spokenWords("Good morning.", Voice::sampleRate));
    client->sendActivityEnd();
    ASSERT_TRUE(waitUntil([&] { return listener.hasBegun; }));
    expectAnswer("show me some chips", "3 chips", "these");
}

TEST(LiveModel, HasARuleForEachPhraseThatItsEarExpects)
{
    for (const QStringList& words : CommandPhrases::sentences(LiveModel::phrases(), 1000)) {
        LiveModel model;
        const QString speech = model.answer(words.join(' '))->speech;
        EXPECT_FALSE(speech.contains("no rule") || speech.startsWith("For that"))
            << qPrintable(words.join(' '));
    }
}

TEST(LiveModel, ShowsAStepAsACard)
{
    LiveModel model;
    model.prepare({}, {"update_live_guide_overlay"});
    const Json card = model.answer("Show me a guide for a blog")->calls.at(0).arguments;
    EXPECT_EQ(card["titleText"], "Choose the blog's subject");
    EXPECT_EQ(card["bodyText"], "One sentence: who reads it, and why they come back.");
}

TEST(LiveModel, GoesOnWithWhatTheBarShows)
{
    LiveModel model;
    model.prepare("Launch\n1. [active current] Ship the page", {"update_live_todo_plan"});
    const LiveTurn turn = *model.answer("done");
    EXPECT_EQ(turn.speech, "Well done, that was the last step.");
    const QString next =
        "Launch\n1. id=a [active current] Define the loop\n2. id=b [pending] Build it";
    EXPECT_EQ(model.speechAfter(turn, {{{"result", "ok"}, {"current_plan", toJson(next)}}}),
        "Well done. Next: Define the loop.");
    EXPECT_EQ(model.answer("done")->speech, "Well done. Next: Build it.");
}

TEST(LiveModel, TellsAPlanFromAPartOfTheChallenge)
{
    for (const auto& [title, end] :
        {std::pair("Launch", "This part is done."), {"Video", "All steps are done."}}) {
        LiveModel model;
        model.prepare(QString("- challengeID: launch\n- Title: \"Launch\"\n%1\n1. [active "
                              "current] Start it")
                          .arg(title),
            {"update_live_todo_plan", "update_live_guide_overlay"});
        model.answer("I don't understand this step"); // shows a card
        EXPECT_EQ(model.answer("done")->calls.at(1).arguments["bodyText"], end);
    }
}

TEST(LiveModel, KnowsAFinishedPlanThatIsOpenedAgain)
{
    const auto answerTo = [](const char* text, const char* challenge = "Launch") {
        LiveModel model;
        model.prepare(
            QString("Current project: Pie\n\nProject plan:\n- [done] Ask dad\n- [skipped] Bake\n\n"
                    "Active plan: None.\n\n- challengeID: a\n- Title: \"%1\"")
                .arg(challenge),
            {"draft_or_update_plan", "update_live_todo_plan", "update_live_guide_overlay"});
        return *model.answer(text);
    };
    const LiveTurn anew = answerTo("Start over");
    EXPECT_EQ(anew.speech, "Let us begin anew. Next: Ask dad.");
    EXPECT_EQ(anew.calls.at(0).arguments["titleText"], "Pie");
    EXPECT_EQ(anew.calls.at(0).arguments["tasks"][0]["status"], "active");
    EXPECT_EQ(answerTo("Add a step: buy candles").calls.at(0).name, "draft_or_update_plan");
    EXPECT_EQ(
        answerTo("[quillfern guide start request]\nName: Pie").speech.left(13), "Let us begin.");
    EXPECT_TRUE(answerTo("[quillfern starter nudge]").speech.endsWith("start the plan over."));
    EXPECT_TRUE(answerTo("Start over", "Pie").speech.startsWith("No step is open."))
        << "a challenge has only its weeks there";
}

TEST(LiveModel, ClaimsNoChangeThatWasRefused)
{
    LiveModel model;
    model.prepare("Pie\n1. id=a [done] Ask dad\n2. id=b [active current] Bake",
        {"draft_or_update_plan", "update_live_todo_plan"});
    model.answer("Add a step: buy candles");
    const LiveTurn second = *model.answer("Add a step: call mum"); // the planner is still at work
    EXPECT_EQ(model.speechAfter(second, {{{"result", "error"}}}), "That did not work.");
    const LiveTurn first = *model.answer(
        "[quillfern delegated deep thinking result]\nSpeakable answer: It has one step "
        "more.\nSay only that.\nPlan: Pie\n1. Ask dad\n2. Bake\n3. Buy candles");
    EXPECT_EQ(first.speech, "I added \"Buy candles\" to \"Pie\".");
    EXPECT_EQ(model.answer("Done")->speech, "Well done. Next: Buy candles.");
}

TEST(LiveModel, KeepsAStepWithADotWhole)
{
    LiveModel model;
    model.prepare("1. Check for Node.js: node --version\n2. Install Node.js 18. It is free.",
        {"update_live_todo_plan", "update_live_guide_overlay"});
    const auto calls = model.answer("[quillfern guide start request]\nName: Tour")->calls;
    EXPECT_EQ(calls.at(0).arguments["tasks"][0]["labelText"], "Check for Node.js");
    EXPECT_EQ(calls.at(0).arguments["tasks"][1]["labelText"], "Install Node.js 18");
    EXPECT_EQ(calls.at(1).arguments["copyableText"], "node --version");
}

TEST(LiveModel, TellsWhatItDidNotUnderstand)
{
    LiveModel model;
    EXPECT_TRUE(model.answerSpeech("").speech.contains("didn't catch"));
    EXPECT_TRUE(model.answerSpeech("The soup is cold").speech.contains("no rule"));
    model.prepare(responseLanguageRule(GeminiResolvedResponseLanguage::TraditionalChineseTaiwan),
        {"draft_or_update_plan"});
    EXPECT_FALSE(model.answerSpeech("Make a plan for a blog").calls.empty());
    EXPECT_TRUE(model.answerSpeech("").speech.contains("英文"));
    EXPECT_TRUE(model.answerSpeech("").speech.contains("didn't catch"));
}

TEST_F(LiveConversationTest, GeminiGoesOnWhereTheConnectionBroke)
{
    connect(QuillfernLiveProvider::Gemini, Mode::ClientManaged);
    expectAnswer("show me the steps for a blog", "plan", "blog");
    const QString handle = listener.handle;
    service.live().apply({.goAwaySeconds = 0.05});
    ASSERT_TRUE(waitUntil([&] { return !listener.errors.isEmpty(); }));
    EXPECT_TRUE(listener.events.contains("go away 0.05"));
    EXPECT_TRUE(listener.errors.first().contains("1001"));

    connect(QuillfernLiveProvider::Gemini, Mode::ClientManaged, handle);
    expectAnswer("what is next?", "", "blog");
    EXPECT_TRUE(waitUntil([&] { return listener.usages > 0; })); // when the sound has been played

    service.live().apply({.refuseResumptions = 1});
    EXPECT_THROW(connect(QuillfernLiveProvider::Gemini, Mode::ClientManaged, handle),
        QuillfernLiveClientError);
    connect(QuillfernLiveProvider::Gemini, Mode::ClientManaged, handle);
}

TEST_F(LiveConversationTest, ConfirmsAndClosesWhenATestWantsIt)
{
    for (const auto provider :
        {QuillfernLiveProvider::Gemini, QuillfernLiveProvider::OpenAIRealtime}) {
        service.live().apply({.holdConfirmations = true});
        listener = {};
        client = makeClient(provider, Mode::ClientManaged);
        TaskSlot connecting;
        connecting.start([this](std::stop_token stop) { return client->connect({}, stop); });
        ASSERT_TRUE(waitUntil([this] { return service.live().openCount() == 1; }));
        EXPECT_TRUE(connecting.isRunning());
        service.live().apply({.holdConfirmations = false});
        ASSERT_TRUE(waitUntil([&] { return !connecting.isRunning(); }));

        service.live().apply({.closeCode = 1011, .closeReason = "Overloaded"});
        ASSERT_TRUE(waitUntil([&] { return !listener.errors.isEmpty(); }));
        EXPECT_TRUE(listener.errors.first().contains("1011, reason: Overloaded"))
            << qPrintable(listener.errors.first());
        client.reset();
        EXPECT_TRUE(waitUntil([this] { return service.live().openCount() == 0; }));
    }
}

}
