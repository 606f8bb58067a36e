#include "ProviderTest.h"
#include "support/WrittenLog.h"

namespace {

using namespace std::chrono_literals;
using Events = std::vector<std::string>;

class OpenAIRealtimeClientTest : public ProviderTest {
protected:
    Json connect(GeminiLiveActivityDetectionMode mode)
    {
        return ProviderTest::connect(QuillfernLiveProvider::OpenAIRealtime,
            {.liveSessionID = "id", .modelName = "a model+", .activityDetectionMode = mode});
    }

    // The types of what the client has sent; items by what they hold.
    Events sentTypes()
    {
        Events types;
        for (const Json& event : takeSent()) {
            std::string type = event["type"];
            if (type == "conversation.item.create") {
                const Json& item = event["item"];
                type = item["type"];
                if (item.contains("output"))
                    type += " " + item["call_id"].get<std::string>() + " "
                        + item["output"].get<std::string>();
                else
                    for (const Json& part : item["content"])
                        type += " " + part.value("text", part.value("image_url", ""));
            }
            types.push_back(type);
        }
        return types;
    }

    void hearCalls(const std::vector<Json>& calls)
    {
        hear({{"type", "response.done"}, {"response", {{"output", calls}}}});
    }
};

constexpr auto pushToTalk = GeminiLiveActivityDetectionMode::ClientManaged;
constexpr auto handsFree = GeminiLiveActivityDetectionMode::ServerAutomatic;

const Json responseCreated{{"type", "response.created"}};
const Json responseDone{{"type", "response.done"}};

Json call(const std::string& id, const char* name, Json arguments)
{
    return {{"type", "function_call"}, {"call_id", id}, {"name", name},
        {"arguments", std::move(arguments)}};
}

TEST_F(OpenAIRealtimeClientTest, OpensWithItsSecretAndWaitsForTheConfirmation)
{
    EXPECT_EQ(connect(pushToTalk)["type"], "session.update");
    const QWebSocket& socket = *peer.sockets.back();
    EXPECT_EQ(socket.requestUrl().toEncoded().split('?').back(), "model=a%20model%2B");
    EXPECT_EQ(socket.request().rawHeader("Authorization"), "Bearer secret");
    EXPECT_EQ(socket.request().rawHeader("OpenAI-Safety-Identifier"),
        peer.context.clientInstanceID().toUtf8());
}

TEST_F(OpenAIRealtimeClientTest, SendsASpokenTurn)
{
    const auto speak = [this] {
        client->sendActivityEnd(); // nothing was said
        client->sendActivityStart();
        client->sendAudio("one");
        client->sendAudio("");
        client->sendAudio("two");
        client->sendActivityEnd();
        client->sendActivityEnd();
        client->sendAudioStreamEnd();
    };
    connect(pushToTalk);
    speak();
    EXPECT_EQ(sentTypes(),
        Events({"response.cancel", "input_audio_buffer.clear", "input_audio_buffer.append",
            "input_audio_buffer.append", "input_audio_buffer.commit", "response.create"}));
    connect(handsFree);
    speak();
    const Json append{{"type", "input_audio_buffer.append"}, {"audio", "b25l"}};
    const auto sent = takeSent();
    ASSERT_EQ(sent.size(), 2);
    EXPECT_EQ(sent.front(), append);
}

TEST_F(OpenAIRealtimeClientTest, ShowsTheScreenWhereItHelps)
{
    connect(handsFree);
    const Json speechStarted{{"type", "input_audio_buffer.speech_started"}};
    EXPECT_EQ(hear(speechStarted), Events{"interrupted"});
    hear({{"type", "input_audio_buffer.speech_stopped"}});
    client->sendVideoFrame("old");
    client->sendVideoFrame("new");
    client->sendVideoFrame("");
    client->sendText("  hello \n");
    client->sendText("[quillfern current screen context] Editor");
    hear(speechStarted);
    const std::string frame = " data:image/jpeg;base64,bmV3";
    EXPECT_EQ(sentTypes(),
        Events({"message hello", "response.create",
            "message [quillfern current screen context] Editor" + frame,
            "message [quillfern screen snapshot] Latest visible screen context for the current "
            "user turn. Reason: hands-free speech started. Do not answer this item by itself."
                + frame}));
    client->forgetScreen();
    hear(speechStarted);
    EXPECT_EQ(sentTypes(), Events());
}

TEST_F(OpenAIRealtimeClientTest, AsksForAResponseOnlyWhenNoneIsRunning)
{
    connect(pushToTalk);
    client->sendText("1");
    client->sendText("2"); // no word of a response yet
    EXPECT_EQ(
        sentTypes(), Events({"message 1", "response.create", "message 2", "response.create"}));

    hear(responseCreated);
    client->sendText("3");
    client->sendText("4");
    EXPECT_EQ(sentTypes(), Events({"message 3", "message 4"}));
    hear(responseDone);
    hear(responseDone);
    EXPECT_EQ(sentTypes(), Events{"response.create"});

    hear(responseCreated);
    client->sendText("5");
    hear({{"type", "error"}});
    client->sendText("6");
    hear(responseDone);
    EXPECT_EQ(sentTypes(), Events({"message 5", "message 6", "response.create"}));
}

TEST_F(OpenAIRealtimeClientTest, RequestThatCrossedARunningResponseIsMadeUpFor)
{
    connect(handsFree);
    client->sendText("1");
    client->sendText("2");
    takeSent();
    hear(responseCreated);
    EXPECT_EQ(hear({{"type", "error"},
                  {"error",
                      {{"code", "conversation_already_has_active_response"},
                          {"message", "Conversation already has an active response"}}}}),
        Events());
    hear(responseDone);
    EXPECT_EQ(sentTypes(), Events{"response.create"});
}

TEST_F(OpenAIRealtimeClientTest, TellsHowMuchOfAStoppedAnswerWasHeard)
{
    connect(pushToTalk);
    const auto speak = [this](const char* item, int milliseconds) {
        hear({{"type", "response.output_audio.delta"}, {"item_id", item},
            {"delta", QByteArray(milliseconds * 48, 'x').toBase64().toStdString()}});
    };
    const auto truncations = [this] {
        Events all;
        for (const Json& event : takeSent())
            if (event["type"] == "conversation.item.truncate")
                all.push_back(event["item_id"].get<std::string>() + " "
                    + event["audio_end_ms"].dump() + " " + event["content_index"].dump());
        return all;
    };
    hear(responseCreated);
    speak("a", 600);
    speak("a", 400);
    speak("b", 500);
    hear(responseDone);
    client->sendVoiceStopped(700ms); // all of the second, too
    EXPECT_EQ(truncations(), Events{"a 800 0"});
    client->sendVoiceStopped(0ms);
    EXPECT_EQ(truncations(), Events());

    hear(responseCreated);
    speak("c", 300);
    client->sendVoiceStopped(300ms); // not a word was heard
    hear(responseDone);
    hear(responseCreated);
    speak("d", 300);
    client->sendVoiceStopped(100ms);
    speak("d", 900); // never played
    EXPECT_EQ(truncations(), Events()); // the answer still grows
    hear(responseDone);
    client->sendVoiceStopped(0ms);
    EXPECT_EQ(truncations(), Events{"d 200 0"});
}

TEST_F(OpenAIRealtimeClientTest, TalkKeyEndsTheRunningAnswerEvenTooLate)
{
    connect(pushToTalk);
    hear(responseCreated);
    client->setTalkKeyHeld(true);
    client->sendActivityStart();
    const auto sent = takeSent();
    ASSERT_EQ(sent.size(), 2);
    EXPECT_EQ(sent[0]["type"], "response.cancel");
    EXPECT_EQ(hear({{"type", "error"},
                  {"error",
                      {{"code", "response_cancel_not_active"}, {"event_id", sent[0]["event_id"]},
                          {"message", "Cancellation failed: no active response found"}}}}),
        Events());
}

TEST_F(OpenAIRealtimeClientTest, AnswersCallsOnceAndThenAsksForTheNextResponse)
{
    connect(pushToTalk);
    hear(responseCreated);
    const Json plan = call("1", "update_live_todo_plan", R"({"tasks":[{"labelText":"L"}]})");
    const Json actions = call("2", "set_adaptive_bar_quick_actions", Json::object());
    hear({{"type", "response.output_item.done"}, {"item", plan}});
    EXPECT_EQ(sentTypes(), Events{R"(function_call_output 1 {"result":"ok"})"});
    const Json nameless{{"type", "function_call"}, {"call_id", "3"}};
    const Json speech{{"type", "message"}};
    Json weeks = Json::array();
    for (int week = 1; week <= 16; ++week)
        weeks.push_back(
            {{"milestoneNumber", week}, {"title", "W"}, {"dayStart", week}, {"dayEnd", week}});
    hearCalls({speech, plan, actions, nameless, call("", "web_search", ""),
        call("4", "init_challenge", Json::object()), call("5", "dance", ""),
        call("6", "init_challenge", {{"title", "T"}, {"milestones", weeks}})});
    EXPECT_EQ(sentTypes(),
        Events({R"(function_call_output 2 {"result":"error","error":"Quick actions were not )"
                R"(shown because the tool payload did not include at least one valid )"
                R"(allowlisted action id."})",
            R"(function_call_output 4 {"result":"error","error":"Challenge was not initialized )"
            R"(because the payload was missing a title, totalDays, or a valid milestones array."})",
            R"(function_call_output 5 {"result":"ignored"})",
            R"(function_call_output 6 {"result":"error","error":"Challenge was not initialized )"
            R"(because it has more than 12 milestones. Call again with fewer and longer ones )"
            R"(that cover all of its days."})",
            "response.create"}));
}

TEST_F(OpenAIRealtimeClientTest, SearchesTheWebBeforeItAsksForTheNextResponse)
{
    connect(pushToTalk);
    peer.reply.body = R"({"query":"q","search_type":"fast","results":[
        {"title":"T","url":"U","highlights":["h"]}]})";
    peer.requests.clear();
    hearCalls({call("1", "web_search", R"({"query":" q ","recencyDays":"900"})"),
        call("2", "update_live_guide_overlay", "")});
    ASSERT_TRUE(waitUntil([this] { return peer.received.size() == 3; }));
    EXPECT_EQ(sentTypes(),
        Events({R"(function_call_output 2 {"result":"ok"})",
            R"(function_call_output 1 {"result":"ok","query":"q","search_type":"fast",)"
            R"("sources":[{"title":"T","url":"U","highlights":["h"]}]})",
            "response.create"}));
    ASSERT_EQ(peer.requests.size(), 1);
    EXPECT_EQ(peer.requests.front().path, "/api/live-web-search");
    const Json body = peer.requests.front().json();
    EXPECT_EQ(body["recency_days"], 365);
    EXPECT_EQ(body["metadata"]["session_id"], "id");
    EXPECT_EQ(body["metadata"]["model"], "a model+");

    peer.reply = {.status = 500, .body = "Boom"};
    hearCalls(
        {call("3", "web_search", {{"query", "q"}}), call("4", "web_search", {{"query", " "}})});
    ASSERT_TRUE(waitUntil([this] { return peer.received.size() == 4; }));
    EXPECT_EQ(sentTypes(),
        Events({R"(function_call_output 4 {"result":"error","error":"Web search query is )"
                R"(required."})",
            "response.create",
            R"(function_call_output 3 {"result":"error","error":"Web search failed (500): Boom"})",
            "response.create"}));
}

TEST_F(OpenAIRealtimeClientTest, HearsWhatTheServerSays)
{
    connect(handsFree);
    const std::vector<std::pair<const char*, Events>> cases{
        {R"({"type":"response.output_audio_transcript.delta","delta":" "})", {"model:  "}},
        {R"({"type":"response.audio_transcript.delta","delta":""})", {}},
        {R"({"type":"conversation.item.input_audio_transcription.completed",
             "transcript":" word "})",
            {"user:  word "}},
        {R"({"type":"conversation.item.input_audio_transcription.completed",
             "transcript":" \n"})",
            {}},
        {R"({"type":"response.audio.delta","delta":"no base64!"})", {}},
        {R"({"type":"session.updated"})", {}}, {R"({"type":"other"})", {}}, {R"({"type":1})", {}},
        {R"({"type":"response.done","response":{"output":[]}})", {"turn complete"}},
        {R"({"type":"response.done","response":{"output":[{"type":"function_call"}]}})",
            {"turn complete"}},
        {R"({"type":"response.done","response":{"status":"failed","status_details":{"type":"failed",
             "error":{"code":"insufficient_quota","message":"You have no credit."}}}})",
            {"turn complete", "no answer: You have no credit."}},
        {R"({"type":"response.done","response":{"status":"failed","status_details":{"type":"failed",
             "error":{"code":"insufficient_quota"}}}})",
            {"turn complete", "no answer: insufficient_quota"}},
        {R"({"type":"response.done","response":{"status":"failed"}})",
            {"turn complete", "no answer: OpenAI Realtime returned an error."}},
        {R"({"type":"response.done","response":{"status":"incomplete","status_details":{
             "type":"incomplete","reason":"max_output_tokens"}}})",
            {"turn complete", "no answer: OpenAI Realtime returned an error."}}};
    for (const auto& [event, events] : cases) EXPECT_EQ(hear(Json::parse(event)), events) << event;
}

TEST_F(OpenAIRealtimeClientTest, KeepsTheTalkShortWhereTheAccountMayUseFewTokens)
{
    const auto hearLimit = [this](int perMinute) {
        hear({{"type", "rate_limits.updated"},
            {"rate_limits",
                {{{"name", "requests"}, {"limit", 5}},
                    {{"name", "tokens"}, {"limit", perMinute}}}}});
    };
    const auto showScreen = [this] {
        client->sendText("[quillfern current screen context] Editor");
    };
    connect(pushToTalk);
    client->sendVideoFrame("jpeg");
    showScreen();
    showScreen();
    const auto pictures = takeSent();
    hearLimit(480'000); // as much as the model can read
    EXPECT_EQ(sentTypes(), Events());

    hearLimit(40'000);
    auto sent = takeSent();
    ASSERT_EQ(sent.size(), 2);
    EXPECT_EQ(sent[0]["session"]["truncation"]["token_limits"]["post_instructions"], 8000);
    EXPECT_EQ(sent[1]["type"], "conversation.item.delete");
    EXPECT_EQ(sent[1]["item_id"], pictures[0]["item"]["id"]);
    EXPECT_EQ(hear({{"type", "error"},
                  {"error", {{"event_id", sent[1]["event_id"]}, {"message", "It is gone"}}}}),
        Events());
    hearLimit(40'000);
    showScreen();
    sent = takeSent();
    ASSERT_EQ(sent.size(), 2);
    EXPECT_EQ(sent[1]["item_id"], pictures[1]["item"]["id"]);
}

TEST_F(OpenAIRealtimeClientTest, AsksTheNextModelWhereItsOwnIsGone)
{
    const auto tell = [this] {
        peer.say({{"type", "error"},
            {"error", {{"code", "model_not_found"}, {"message", "There is no such model."}}}});
    };
    const auto close = [this] {
        peer.sockets.back()->close(
            QWebSocketProtocol::CloseCode(4004), "invalid_request_error.model_not_found");
    };
    const std::string next = "model=gpt-realtime-2.1";
    const std::string missing = "There is no such model.", closed = "OpenAI Realtime socket closed";
    for (const auto& [refuse, reason] : std::vector<std::pair<std::function<void()>, std::string>>{
             {[&] { tell(), close(); }, missing}, {tell, missing}, {close, closed}}) {
        LiveProviders providers(peer.service, peer.settings, peer.clock, peer.environment());
        const auto modelsAsked = [&] {
            client = providers.makeClient(
                QuillfernLiveProvider::OpenAIRealtime, {.modelName = "gpt-realtime-2"});
            return connectRefused(1, refuse, [this](const Json&) {
                return peer.sockets.back()->requestUrl().query().toStdString();
            });
        };
        const WrittenLog log;
        EXPECT_EQ(modelsAsked(), Events({"model=gpt-realtime-2", next, "connected"}));
        const Events again = modelsAsked();
        EXPECT_EQ(log.count("gpt-realtime-2 is gone"), 1);
        ASSERT_EQ(again.size(), 2);
        EXPECT_EQ(again[0], next);
        EXPECT_EQ(again[1].substr(0, reason.size()), reason);
        client = nullptr;
    }
}

TEST_F(OpenAIRealtimeClientTest, AsksForNothingBehindTheLastHandoverOfASession)
{
    for (const bool isEnding : {false, true}) {
        connect(pushToTalk);
        if (isEnding) client->sendText("[quillfern end-of-session context supplement request]");
        takeSent();
        hear(responseCreated);
        hearCalls({call("1" + std::string(isEnding, '1'),
            "present_working_session_context_supplement", Json::object())});
        EXPECT_EQ(sentTypes().size(), isEnding ? 1 : 2);
    }
}

TEST_F(OpenAIRealtimeClientTest, MeasuresHowLongAnAnswerTakes)
{
    connect(handsFree);
    const Json audio{{"type", "response.output_audio.delta"}, {"delta", "b25l"}};
    EXPECT_EQ(hear(responseCreated), Events{"progress"});
    peer.clock.advance(20ms);
    EXPECT_EQ(hear(audio), Events({"progress", "first_audio_delta 20 ms", "audio one"}));

    hear({{"type", "input_audio_buffer.speech_stopped"}});
    peer.clock.advance(350ms);
    EXPECT_EQ(hear(responseCreated), Events({"response_created 350 ms", "progress"}));
    peer.clock.advance(450ms);
    EXPECT_EQ(hear(audio), Events({"progress", "first_audio_delta 800 ms", "audio one"}));
    EXPECT_EQ(hear(audio), Events({"progress", "audio one"}));
    const auto ofTool = [this](const char* id) {
        return hear({{"type", "response.output_item.done"}, {"item", call(id, "tool", "")}});
    };
    EXPECT_EQ(ofTool("1"), Events({"first_tool_call 800 ms tool", "tool_output_sent 0 ms"}));
    EXPECT_EQ(ofTool("2"), Events{"tool_output_sent 0 ms"});
    peer.clock.advance(100ms);
    EXPECT_EQ(hear(responseCreated), Events({"response_created 900 ms", "progress"}));
    EXPECT_EQ(hear(audio), Events({"progress", "first_audio_delta 900 ms", "audio one"}));
}

TEST(OpenAIRealtimeWebSearchRequest, ReadsLooseArguments)
{
    const auto request = OpenAIRealtimeWebSearchRequest::fromArguments(Json::parse(R"({
        "query": " q ", "recency_days": 7.9, "search_type": " FAST ",
        "include_domains": ["A.com", 1, "a.COM ", "", "b", "c", "d", "e"],
        "exclude_domains": "x", "excludeDomains": ["y"]})"));
    EXPECT_EQ(
        request, (OpenAIRealtimeWebSearchRequest{"q", 7, {"A.com", "b", "c", "d"}, {}, "fast"}));
    const auto other = OpenAIRealtimeWebSearchRequest::fromArguments(
        Json::parse(R"({"query": "q", "recencyDays": "30 days", "searchType": "deep"})"));
    EXPECT_EQ(other, OpenAIRealtimeWebSearchRequest{.query = "q"});
}

}
