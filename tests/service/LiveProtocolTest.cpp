#include "ServiceFixture.h"

#include "base/JsonText.h"

namespace {

// Speaks the providers' protocols itself, to break their rules.
class LiveProtocolTest : public SignedInTest {
protected:
    LiveProtocolTest()
    {
        QObject::connect(&socket, &QWebSocket::connected, [this] { isOpened = true; });
        QObject::connect(&socket, &QWebSocket::textMessageReceived,
            [this](const QString& text) { received.push_back(parseJson(text.toUtf8())); });
        QObject::connect(&socket, &QWebSocket::binaryMessageReceived,
            [this](const QByteArray& bytes) { received.push_back(parseJson(bytes)); });
    }

    QString credential(const QString& route, const char* key)
    {
        const HttpRequest request = backend.request(route, {}, {{"session_id", "s"}});
        return textOf(
            parseJson(runTask([&](std::stop_token stop) { return http.send(request, stop); }).body),
            key);
    }
    void open(const QString& path, const QByteArray& authorization = {})
    {
        received.clear();
        isOpened = false;
        QNetworkRequest request(QUrl("ws://127.0.0.1:" + QString::number(address.port()) + path));
        if (!authorization.isEmpty()) request.setRawHeader("Authorization", authorization);
        socket.open(request);
        ASSERT_TRUE(waitUntil([this] { return isOpened; }));
    }
    void openGemini(const QString& token)
    {
        open("/ws/google.ai.generativelanguage.v1alpha.GenerativeService."
             "BidiGenerateContentConstrained?access_token="
            + QUrl::toPercentEncoding(token));
    }
    void openOpenAI()
    {
        open("/v1/realtime?model=m",
            "Bearer " + credential("openai-realtime-token", "value").toUtf8());
    }
    int closeCode()
    {
        EXPECT_TRUE(
            waitUntil([this] { return socket.state() == QAbstractSocket::UnconnectedState; }));
        return socket.closeCode();
    }
    bool hasReceived(const char* key, const Json& value)
    {
        return waitUntil([&] {
            return std::ranges::any_of(received, [&](const Json& message) {
                return message.contains(key) && (value.is_null() || message[key] == value);
            });
        });
    }

    bool isOpened = false;
    std::vector<Json> received;
    QWebSocket socket;
};

const char* const talkKeySetup =
    R"({"setup":{"model":"models/gemini-3.1-flash-live-preview",
        "generationConfig":{"responseModalities":["AUDIO"]},
        "realtimeInputConfig":{"automaticActivityDetection":{"disabled":true}}}})";

TEST_F(LiveProtocolTest, GeminiClosesForABrokenRule)
{
    const QString handsFree = QString(talkKeySetup).replace("true", "false");
    const QString withTool = QString(talkKeySetup)
                                 .replace("\"generationConfig\"",
                                     R"("tools":[{"functionDeclarations":[{"name":"a",
                                     "description":"b","behavior":"NON_BLOCKING"}]}],
                                     "generationConfig")");
    struct Case {
        const char* name;
        QString setup;
        QString next;
        int closeCode;
    };
    for (const Case& c : {Case{"no JSON", "hello", {}, 1007},
             {"input before the setup", R"({"realtimeInput":{"text":"hi"}})", {}, 1007},
             {"an unknown model", R"({"setup":{"model":"gemini"}})", {}, 1008},
             {"a tool that this model can't have", withTool, {}, 1008},
             {"a second setup", talkKeySetup, talkKeySetup, 1007},
             {"an end without a start", talkKeySetup, R"({"realtimeInput":{"activityEnd":{}}})",
                 1007},
             {"an end of nothing", talkKeySetup,
                 R"({"realtimeInput":{"activityStart":{},"activityEnd":{}}})", 1007},
             {"a text as the beginning of speech", talkKeySetup,
                 R"({"realtimeInput":{"activityStart":{},"text":"hi"}})", 1007},
             {"the other mode's end", talkKeySetup, R"({"realtimeInput":{"audioStreamEnd":true}})",
                 1007},
             {"the other mode's start", handsFree, R"({"realtimeInput":{"activityStart":{}}})",
                 1007},
             {"the other provider's sound", talkKeySetup,
                 R"({"realtimeInput":{"audio":{"data":"","mimeType":"audio/pcm;rate=24000"}}})",
                 1007},
             {"an answer to no call", talkKeySetup,
                 R"({"toolResponse":{"functionResponses":[{"id":"x","name":"a","response":{}}]}})",
                 1007}}) {
        openGemini(credential("gemini-live-token", "name"));
        socket.sendTextMessage(c.setup);
        if (!c.next.isEmpty()) {
            ASSERT_TRUE(hasReceived("setupComplete", {})) << c.name;
            socket.sendTextMessage(c.next);
        }
        EXPECT_EQ(closeCode(), c.closeCode) << c.name;
    }
    EXPECT_TRUE(waitUntil([this] { return service.live().openCount() == 0; }));
}

TEST_F(LiveProtocolTest, GeminiTakesNothingBeforeItsConfirmation)
{
    service.live().apply({.holdConfirmations = true});
    openGemini(credential("gemini-live-token", "name"));
    socket.sendTextMessage(talkKeySetup);
    socket.sendTextMessage(R"({"realtimeInput":{"text":"hi"}})");
    EXPECT_EQ(closeCode(), 1007);
}

TEST_F(LiveProtocolTest, GeminiTokenStartsOneSession)
{
    const QString token = credential("gemini-live-token", "name");
    for (const QString& bad : {QString("made-up"), token}) {
        if (bad == token) {
            openGemini(token);
            socket.sendTextMessage(talkKeySetup);
            ASSERT_TRUE(hasReceived("setupComplete", {}));
            socket.close();
            closeCode();
        }
        openGemini(bad);
        socket.sendTextMessage(talkKeySetup);
        EXPECT_EQ(closeCode(), 1008);
    }
}

TEST_F(LiveProtocolTest, OpenAITellsWhatIsWrongAndGoesOn)
{
    struct Case {
        QString event;
        const char* code;
    };
    openOpenAI();
    for (const Case& c : {Case{"hello", "invalid_request_error"},
             {R"({"type":"response.make"})", "invalid_request_error"},
             {R"({"type":"input_audio_buffer.append","audio":"?"})", "invalid_request_error"},
             {R"({"type":"input_audio_buffer.commit"})", "input_audio_buffer_commit_empty"},
             {R"({"type":"conversation.item.create","item":{"type":"function_call_output",
                 "call_id":"x","output":"{}"}})",
                 "invalid_tool_call_id"},
             {R"({"type":"response.cancel"})", "response_cancel_not_active"},
             {R"({"type":"conversation.item.truncate","item_id":"x","content_index":0,
                 "audio_end_ms":5})",
                 "invalid_request_error"}}) {
        received.clear();
        socket.sendTextMessage(c.event);
        ASSERT_TRUE(hasReceived("error", {})) << qPrintable(c.event);
        EXPECT_EQ(received.back()["error"]["code"], c.code) << qPrintable(c.event);
    }

    received.clear();
    socket.sendTextMessage(R"({"type":"conversation.item.create","item":{"type":"message",
        "role":"user","content":[{"type":"input_text","text":"hello"}]}})");
    socket.sendTextMessage(R"({"type":"response.create"})");
    socket.sendTextMessage(R"({"type":"response.create"})");
    ASSERT_TRUE(hasReceived("type", "error"));
    EXPECT_TRUE(hasReceived("type", "response.done")); // of the first
    const auto error = std::ranges::find(
        received, "error", [](const Json& event) { return event["type"].get<std::string>(); });
    EXPECT_EQ((*error)["error"]["code"], "conversation_already_has_active_response");
}

TEST_F(LiveProtocolTest, OpenAINeedsAClientSecret)
{
    open("/v1/realtime?model=m", "Bearer made-up");
    EXPECT_EQ(closeCode(), 3000);
}

}
