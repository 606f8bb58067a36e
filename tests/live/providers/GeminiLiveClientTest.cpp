#include "ProviderTest.h"

#include "live/providers/GeminiLiveUsage.h"

namespace {

using Events = std::vector<std::string>;

class GeminiLiveClientTest : public ProviderTest {
protected:
    Json connect(GeminiLiveActivityDetectionMode mode, const QString& modelName = "model",
        std::optional<QString> handle = {})
    {
        return ProviderTest::connect(QuillfernLiveProvider::Gemini,
            {.liveSessionID = "id", .modelName = modelName, .activityDetectionMode = mode}, handle);
    }

    // What was sent, texts as they are and the others by their kind.
    Events sentInputs()
    {
        Events inputs;
        for (const Json& message : takeSent()) {
            const auto input = message["realtimeInput"].items().begin();
            inputs.push_back(
                input.value().is_string() ? input.value().get<std::string>() : input.key());
        }
        return inputs;
    }

    // What the model is answered to its calls, each as its tool's name, answer and scheduling.
    Events answersTo(const std::vector<Json>& calls)
    {
        peer.say({{"toolCall", {{"functionCalls", calls}}}});
        EXPECT_TRUE(waitUntil([this] { return !peer.received.empty(); }));
        const Json reply = std::exchange(peer.received, {}).front();
        Events answers;
        for (const Json& entry : reply["toolResponse"]["functionResponses"]) {
            const Json& response = entry["response"];
            answers.push_back(entry.value("id", "-") + " " + entry["name"].get<std::string>() + " "
                + response["result"].get<std::string>() + " " + entry.value("scheduling", "-"));
        }
        return answers;
    }
};

constexpr auto pushToTalk = GeminiLiveActivityDetectionMode::ClientManaged;
constexpr auto handsFree = GeminiLiveActivityDetectionMode::ServerAutomatic;

Json call(const char* name, Json arguments, const char* id = "")
{
    return {{"name", name}, {"args", std::move(arguments)}, {"id", id}};
}

TEST_F(GeminiLiveClientTest, SendsEachInputAsAMessageOfItsOwn)
{
    const auto sendAll = [this] {
        client->sendActivityStart();
        client->sendAudio("pcm");
        client->sendActivityEnd();
        client->sendAudioStreamEnd();
        client->sendVideoFrame("jpeg");
        client->sendText(" \n ");
        client->sendText(" hello \n");
    };
    const Json audio = Json::parse(
        R"({"realtimeInput":{"audio":{"data":"cGNt","mimeType":"audio/pcm;rate=16000"}}})");
    const Json video =
        Json::parse(R"({"realtimeInput":{"video":{"data":"anBlZw==","mimeType":"image/jpeg"}}})");
    const Json text = Json::parse(R"({"realtimeInput":{"text":"hello"}})");

    const Json start = Json::parse(R"({"realtimeInput":{"activityStart":{}}})");
    const Json end = Json::parse(R"({"realtimeInput":{"activityEnd":{}}})");

    connect(pushToTalk);
    sendAll();
    EXPECT_EQ(takeSent(), std::vector<Json>({start, audio, end, video, text}));
    connect(handsFree);
    sendAll();
    EXPECT_EQ(takeSent(),
        std::vector<Json>(
            {audio, Json::parse(R"({"realtimeInput":{"audioStreamEnd":true}})"), video, text}));
}

TEST_F(GeminiLiveClientTest, TellsOfTheScreenWithTheTextThatFollowsOrWhileTheUserSpeaks)
{
    const QString screen = "[quillfern current screen context]\nEditor";
    const std::string both = screen.toStdString() + "\n\nhello";
    connect(handsFree);
    client->sendText(screen);
    EXPECT_EQ(sentInputs(), Events());
    client->sendText("hello");
    client->sendText("again");
    EXPECT_EQ(sentInputs(), Events({both, "again"}));

    connect(pushToTalk);
    client->sendText(screen);
    client->sendText("hello");
    EXPECT_EQ(sentInputs(), Events({both}));
    client->sendActivityStart();
    client->sendText(screen);
    client->sendAudio("pcm");
    client->sendText("hello");
    client->sendActivityEnd();
    EXPECT_EQ(sentInputs(),
        Events({"activityStart", "audio", screen.toStdString(), "hello", "activityEnd"}));

    client->sendText(screen);
    client->forgetScreen(); // the user has hidden the application
    client->sendText("hello");
    EXPECT_EQ(sentInputs(), Events({"hello"}));
}

TEST_F(GeminiLiveClientTest, IsReadyForAFrameOnceTheLineHasTakenTheLast)
{
    connect(handsFree);
    client->sendAudio(QByteArray(3200, 'x'));
    EXPECT_TRUE(client->isReadyForVideoFrame());
    client->sendVideoFrame(QByteArray(430'000, 'x'));
    EXPECT_FALSE(client->isReadyForVideoFrame());
    EXPECT_TRUE(waitUntil([this] { return client->isReadyForVideoFrame(); }));
}

TEST_F(GeminiLiveClientTest, AsksForNothingWhileTheTalkKeyIsHeld)
{
    connect(pushToTalk);
    client->setTalkKeyHeld(true);
    client->sendText("one");
    client->sendText("two");
    client->sendActivityStart();
    client->sendText("three");
    EXPECT_EQ(sentInputs(), Events()) << "speech begins with its sound";
    client->sendAudio("pcm");
    client->sendAudio("pcm");
    client->setTalkKeyHeld(false);
    client->sendActivityEnd();
    EXPECT_EQ(sentInputs(),
        Events({"activityStart", "audio", "one\n\ntwo\n\nthree", "audio", "activityEnd"}));

    client->setTalkKeyHeld(true);
    client->sendActivityStart(); // nothing is said
    client->sendText("one");
    client->sendText("two");
    client->setTalkKeyHeld(false);
    client->sendActivityEnd();
    EXPECT_EQ(sentInputs(), Events({"one\n\ntwo"}));
}

TEST_F(GeminiLiveClientTest, KeepsAStatusUntilTheModelHasSpoken)
{
    const QString status = "[quillfern delegated screen analysis status]\nIt failed";
    connect(pushToTalk);
    client->sendText(status);
    EXPECT_EQ(sentInputs(), Events{status.toStdString()});

    const auto say = [this](const char* content) {
        const auto count = listener.events.size();
        peer.say(Json::parse(content));
        ASSERT_TRUE(waitUntil([&] { return listener.events.size() > count; }));
    };
    say(R"({"serverContent":{"modelTurn":{"parts":[{"text":"Well"}]}}})");
    client->sendText(status);
    client->sendText(status);
    say(R"({"serverContent":{"generationComplete":true}})");
    EXPECT_EQ(sentInputs(), Events()) << "its voice is still heard";
    say(R"({"serverContent":{"turnComplete":true}})");
    EXPECT_EQ(sentInputs(), Events{(status + "\n\n" + status).toStdString()});
}

// Which model was asked, and whether it was offered a search.
std::string askedFor(const Json& setup)
{
    return setup["setup"]["model"].get<std::string>()
        + (setup["setup"]["tools"].size() == 2 ? " with search" : "");
}

class GeminiLiveAccessTest : public GeminiLiveClientTest {
protected:
    // The setups of a connection whose first ones are refused, and what came of it.
    Events connectRefused(int refusals, int code, const char* reason)
    {
        client = peer.providers.makeClient(
            QuillfernLiveProvider::Gemini, {.modelName = "gemini-3.8-live"});
        Events asked = ProviderTest::connectRefused(
            refusals,
            [&] { peer.sockets.back()->close(QWebSocketProtocol::CloseCode(code), reason); },
            askedFor);
        if (asked.back() != "connected") asked.back() = "refused";
        return asked;
    }

    static constexpr auto quota =
        "You exceeded your current quota, please check your plan and billing details.";
    const std::string searching = "models/gemini-3.8-live with search";
    const std::string plain = "models/gemini-3.8-live";
};

TEST_F(GeminiLiveAccessTest, SearchesNoMoreWithAKeyThatMayNot)
{
    EXPECT_EQ(connectRefused(1, 1011, quota), Events({searching, plain, "connected"}));
    EXPECT_FALSE(client->isWebSearchAvailable());
    EXPECT_EQ(connectRefused(0, 0, ""), Events({plain, "connected"}));
    EXPECT_EQ(connectRefused(1, 1011, quota), Events({plain, "refused"}));
    EXPECT_EQ(connectRefused(2, 1011, quota), Events({searching, plain, "refused"}))
        << "the quota is used up, with or without a search";
    EXPECT_EQ(connectRefused(0, 0, ""), Events({searching, "connected"}));
    EXPECT_EQ(connectRefused(1, 1011, "busy"), Events({searching, "refused"}));
}

TEST_F(GeminiLiveAccessTest, LearnsOfARefusalBehindTheConfirmationForTheNextConnection)
{
    connectRefused(0, 0, "");
    peer.sockets.back()->close(QWebSocketProtocol::CloseCodeBadOperation, quota);
    ASSERT_TRUE(waitUntil([this] { return !listener.events.empty(); }));
    EXPECT_EQ(connectRefused(0, 0, ""), Events({plain, "connected"}));
}

TEST_F(GeminiLiveAccessTest, BlamesNoSearchOnceItWasAnswered)
{
    connectRefused(0, 0, "");
    hear(Json::parse(R"({"serverContent":{"modelTurn":{"parts":[{"text":"Well"}]}}})"));
    EXPECT_EQ(connectRefused(1, 1011, quota), Events({searching, "refused"}));
    EXPECT_EQ(connectRefused(0, 0, ""), Events({searching, "connected"}));
}

TEST_F(GeminiLiveAccessTest, AsksTheNextModelWhereItsOwnIsGone)
{
    const char* const gone = "models/gemini-3.8-live is not found for API version v1alpha, or is "
                             "not supported for bidiGenerateContent";
    const std::string next = "models/gemini-4-live with search";
    EXPECT_EQ(connectRefused(1, 1008, gone), Events({searching, next, "connected"}));
    EXPECT_EQ(connectRefused(1, 1008, gone), Events({next, "refused"}));
}

TEST_F(GeminiLiveClientTest, DropsWhatComesBeforeTheConfirmationAndAfterAnError)
{
    client = peer.providers.makeClient(QuillfernLiveProvider::Gemini, {.modelName = "model"});
    const auto connecting = startConnecting();
    ASSERT_TRUE(waitUntil([this] { return !peer.received.empty(); }));
    client->sendText("early");
    peer.confirmSetup();
    ASSERT_TRUE(waitUntil([&] { return !connecting->outcome.empty(); }));
    client->sendText("first");
    ASSERT_EQ(takeSent().size(), 2); // with the setup

    client->setListener(listener);
    hear({{"error", {{"message", "over"}}}});
    client->sendText("late");
    hear(Json::object());
    EXPECT_TRUE(peer.received.empty());
}

TEST_F(GeminiLiveClientTest, ResumesWithItsHandleAndTheSameToken)
{
    EXPECT_EQ(connect(handsFree)["setup"]["sessionResumption"], Json::object());
    EXPECT_EQ(peer.sockets.back()->requestUrl().toEncoded().split('?').back(),
        "access_token=a%2Fb%2Bc%3D%3D");
    EXPECT_EQ(connect(handsFree, "model", " h ")["setup"]["sessionResumption"],
        Json({{"handle", " h "}}));
    EXPECT_EQ(peer.requests.size(), 1);
    connect(handsFree, "model", "");
    EXPECT_EQ(peer.requests.size(), 2);
}

TEST_F(GeminiLiveClientTest, HearsWhatTheServerSays)
{
    connect(pushToTalk);
    const std::vector<std::pair<const char*, Events>> cases{
        {R"({"setupComplete":null,"serverContent":{"turnComplete":true}})", {}},
        {R"({"error":"a text"})", {}}, {R"([1])", {}}, {R"({"serverContent":7})", {}},
        {R"({"goAway":{"timeLeft":"45s"}})", {"go away 45"}},
        {R"({"go_away":{"time_left":12}})", {"go away 12"}}, {R"({"goAway":{}})", {"go away soon"}},
        {R"({"sessionResumptionUpdate":{"resumable":"TRUE","newHandle":" h1 "}})", {"handle h1"}},
        {R"({"sessionResumptionUpdate":{"resumable":false,"newHandle":"h1"}})", {}},
        {R"({"sessionResumptionUpdate":{"resumable":true,"newHandle":" "}})", {}},
        {R"({"serverContent":{"interrupted":true,"inputTranscription":{"text":" a"},
             "outputTranscription":{"text":""}}})",
            {"interrupted", "user:  a", "model: "}},
        {R"({"serverContent":{"inputTranscription":{"text":"<noise>"}}})", {"user: "}},
        {R"({"serverContent":{"turnComplete":"true","interrupted":1}})", {}},
        {R"({"serverContent":{"generationComplete":true}})", {"turn complete"}},
        {R"({"serverContent":{"modelTurn":{"parts":[{"text":"thought"}]}}})", {"progress"}},
        {R"({"serverContent":{"modelTurn":{"parts":[{"executableCode":{}}]}}})", {"searching"}},
        {R"({"serverContent":{"groundingMetadata":null}})", {"searching"}},
        {R"({"serverContent":{"groundingMetadata":{},"turnComplete":true,"modelTurn":{"parts":[
             {"inlineData":{"mimeType":"audio/pcm;rate=24000","data":"b25l"}},
             {"inlineData":{"mimeType":"image/png","data":"b25l"}},
             {"inlineData":{"data":"no base64!"}}, {"inlineData":{"data":"dHdv"}}]}}})",
            {"searching", "audio one", "audio two", "turn complete"}},
        {R"({"serverContent":{"turnComplete":true},"usageMetadata":{"totalTokenCount":9},
             "goAway":{}})",
            {"go away soon", "tokens 9", "turn complete", "empty"}},
        {R"({"serverContent":{"turnComplete":true,"interactionStatus":"IN_PROGRESS"}})",
            {"goes on"}},
        {R"({"toolCall":{}})", {"progress"}}};
    for (const auto& [message, events] : cases)
        EXPECT_EQ(hear(Json::parse(message)), events) << message;
    peer.sockets.back()->sendTextMessage("no JSON");
    peer.sockets.back()->sendBinaryMessage(R"({"goAway":{}})");
    EXPECT_EQ(hear(Json::object()), Events{"go away soon"});
}

TEST(GeminiLiveUsage, SplitsTokensAndCountsSearches)
{
    const auto snapshot = usageSnapshot(Json::parse(R"({
        "usageMetadata": {"promptTokenCount": 120, "candidatesTokenCount": "57",
            "thoughtsTokenCount": true, "toolUsePromptTokenCount": 5, "totalTokenCount": 182.9,
            "promptTokensDetails": [{"modality": "TEXT", "tokenCount": 60},
                {"modality": " modality_text", "token_count": "40"},
                {"modality": "AUDIO", "tokenCount": -3}, {"modality": "SMELL", "tokenCount": 1}],
            "candidatesTokensDetails": [{"modality": "AUDIO", "tokenCount": 60}]},
        "serverContent": {"generationComplete": true, "groundingMetadata":
            {"webSearchQueries": ["a", ["b", "c"], {"web_search_queries": [1, 2, 3]}],
            "more": [{"image_search_queries": ["d"]}]}}})"));
    GeminiLiveUsageSnapshot expected{.promptTokenCount = 120,
        .candidatesTokenCount = 57,
        .toolUsePromptTokenCount = 5,
        .totalTokenCount = 182,
        .promptTokens = {.text = 100, .other = 20},
        .candidatesTokens = {.audio = 60},
        .toolUsePromptTokens = {.other = 5},
        .webSearchQueryCount = 3,
        .imageSearchQueryCount = 1,
        .isFinalSnapshot = true};
    EXPECT_EQ(snapshot, expected);
    EXPECT_FALSE(usageSnapshot(Json::parse(R"({"usageMetadata":[]})")));

    const auto live = usageSnapshot(Json::parse(R"({"usageMetadata": {"responseTokenCount": 57,
        "responseTokensDetails": [{"modality": "AUDIO", "tokenCount": 50}]}})"));
    EXPECT_EQ(live->candidatesTokenCount, 57);
    EXPECT_EQ(live->candidatesTokens, (GeminiLiveUsageTokenCounts{.audio = 50, .other = 7}));

    const auto senseless = usageSnapshot(Json::parse(R"({"usageMetadata": {"promptTokensDetails": [
        {"modality": "TEXT", "tokenCount": 9223372036854775807},
        {"modality": "TEXT", "tokenCount": 9223372036854775807}]}})"));
    EXPECT_GT(senseless->promptTokens.text, 0);
    EXPECT_EQ(senseless->promptTokens.other, 0);
}

TEST_F(GeminiLiveClientTest, AnswersEveryToolCall)
{
    connect(pushToTalk, "gemini-2.5-flash-live"); // the newer ones take no hint when to speak
    const Json challenge = Json::parse(R"({"title":"Launch","totalDays":7,"milestones":[
        {"milestoneNumber":1,"title":"One","summary":"s","dayStart":1,"dayEnd":7}]})");
    EXPECT_EQ(
        answersTo({call("update_live_guide_overlay", {{"bodyText", "Look"}}, "1"),
            call("update_live_guide_overlay", 7),
            call("update_live_todo_plan", R"({"titleText":"T","tasks":[{"labelText":"L"}]})", "2"),
            call("update_live_todo_plan", "no JSON"),
            call("set_adaptive_bar_quick_actions", {{"clearActions", "yes"}}),
            call("set_adaptive_bar_quick_actions", {{"actions", {{{"id", "dance"}}}}}),
            call("analyze_screen_in_detail", {{"question", "What?"}}),
            call("analyze_screen_in_detail", Json::object()),
            call("think_in_detail", {{"question", "Why?"}, {"intent", "debug"}}),
            call("present_working_session_context_supplement", Json::object()),
            call("init_challenge", challenge), call("init_challenge", {{"title", "x"}}),
            call("update_challenge_progress", {{"challengeID", "c"}, {"currentDay", 2}}),
            call("update_challenge_progress", {{"challengeID", "c"}}),
            call("UPDATE_LIVE_TODO_PLAN", Json::object()), Json::object()}),
        Events({"1 update_live_guide_overlay ok SILENT", "- update_live_guide_overlay ok SILENT",
            "2 update_live_todo_plan ok SILENT", "- update_live_todo_plan error SILENT",
            "- set_adaptive_bar_quick_actions ok SILENT",
            "- set_adaptive_bar_quick_actions error SILENT",
            "- analyze_screen_in_detail ok INTERRUPT", "- analyze_screen_in_detail error -",
            "- think_in_detail ok INTERRUPT",
            "- present_working_session_context_supplement ok SILENT", "- init_challenge ok SILENT",
            "- init_challenge error SILENT", "- update_challenge_progress ok SILENT",
            "- update_challenge_progress error SILENT", "- UPDATE_LIVE_TODO_PLAN ignored -",
            "-  ignored -"}));
    EXPECT_EQ(listener.takeEvents(),
        Events({"progress", "guide Look", "plan T", "actions 0", "analyze What?",
            "think debug Why?", "supplement", "challenge Launch", "challenge progress"}));
}

TEST_F(GeminiLiveClientTest, AnswersWithoutAReceiver)
{
    connect(pushToTalk, "gemini-2.5-flash-live");
    client->removeAllCallbacks();
    EXPECT_EQ(answersTo({call("analyze_screen_in_detail", {{"question", "What?"}}),
                  call("think_in_detail", {{"question", "Why?"}}),
                  call("update_live_guide_overlay", {{"bodyText", "Look"}})}),
        Events({"- analyze_screen_in_detail error -", "- think_in_detail error -",
            "- update_live_guide_overlay ok SILENT"}));
}

TEST_F(GeminiLiveClientTest, ADraftedPlanSupersedesThinking)
{
    connect(pushToTalk, "gemini-2.5-flash-live");
    const Json thinking = call("think_in_detail", {{"question", "Why?"}});
    EXPECT_EQ(answersTo({thinking, call("draft_or_update_plan", {{"question", "Plan"}})}),
        Events({"- think_in_detail error -", "- draft_or_update_plan ok INTERRUPT"}));
    EXPECT_EQ(answersTo({thinking, call("draft_or_update_plan", {{"question", " "}})}),
        Events({"- think_in_detail ok INTERRUPT", "- draft_or_update_plan error -"}));
    EXPECT_EQ(listener.takeEvents(),
        Events({"progress", "think plan Plan", "progress", "think answer Why?"}));
}

TEST_F(GeminiLiveClientTest, RepeatedCallsThatShowSomethingCountOnceInTwelveSeconds)
{
    using namespace std::chrono_literals;
    connect(pushToTalk, "gemini-3.1-flash-live-preview");
    const Json show = call("update_live_guide_overlay", {{"titleText", "a"}, {"bodyText", "b"}});
    const Json same = call("update_live_guide_overlay", {{"bodyText", "b"}, {"titleText", "a"}});
    const Json hide = call("update_live_guide_overlay", {{"hidePanel", true}});
    const std::string done = "- update_live_guide_overlay ok -";
    const std::string repeated = "- update_live_guide_overlay duplicate_ignored -";
    EXPECT_EQ(answersTo({show, hide, same}), Events({done, done, repeated}));
    peer.clock.advance(12s);
    EXPECT_EQ(answersTo({show}), Events{repeated});
    peer.clock.advance(1ms);
    EXPECT_EQ(answersTo({show}), Events{done});

    listener.cardAnswer = {{"result", "ok"}, {"is_shown", false}};
    peer.clock.advance(13s);
    EXPECT_EQ(answersTo({show, show}), Events({done, done})) << "nobody has seen it";

    const Json ask = call("analyze_screen_in_detail", {{"question", "What?"}});
    const std::string asked = "- analyze_screen_in_detail ok -";
    EXPECT_EQ(answersTo({ask, ask}), Events({asked, asked}));
    const Json plan = call("update_live_todo_plan", {{"tasks", {{{"label", "Draft"}}}}});
    const std::string planned = "- update_live_todo_plan ok -";
    EXPECT_EQ(answersTo({plan, plan}), Events({planned, planned}));
}

}
