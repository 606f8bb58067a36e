#include "ProviderTest.h"
#include "support/WrittenLog.h"

namespace {

class ConnectionTest : public ProviderTest,
                       public testing::WithParamInterface<QuillfernLiveProvider> {
protected:
    void makeClient()
    {
        client = peer.providers.makeClient(GetParam(), {.modelName = "model"});
        client->setListener(listener);
    }

    // Brings a new client's connecting so far.
    enum class Stage { Asking, Opening, Confirming, Connected };
    std::unique_ptr<Connecting> connectingAt(Stage stage)
    {
        peer.requests.clear();
        peer.received.clear();
        peer.holdsReplies = stage == Stage::Asking;
        makeClient();
        auto connecting = startConnecting();
        EXPECT_TRUE(waitUntil([&] { return !peer.requests.empty(); }));
        if (stage >= Stage::Confirming)
            EXPECT_TRUE(waitUntil([&] { return !peer.received.empty(); }));
        if (stage == Stage::Connected) {
            peer.confirmSetup();
            EXPECT_TRUE(waitUntil([&] { return !connecting->outcome.empty(); }));
        }
        return connecting;
    }

    bool isAllClosed() { return peer.openSockets == 0 && peer.openRequests == 0; }
};

INSTANTIATE_TEST_SUITE_P(Providers, ConnectionTest,
    testing::Values(QuillfernLiveProvider::Gemini, QuillfernLiveProvider::OpenAIRealtime));

TEST_P(ConnectionTest, LeavesNothingOpenWheneverItEnds)
{
    using End = std::function<void(Connecting&)>;
    const std::vector<std::pair<const char*, End>> ends{
        {"disconnect", [this](Connecting&) { client->disconnect(); }},
        {"destroy", [this](Connecting&) { client.reset(); }},
        {"stop", [](Connecting& connecting) { connecting.job.cancel(); }},
        {"both", [this](Connecting& connecting) {
             client.reset();
             connecting.job.cancel();
         }}};
    for (const auto stage : {Stage::Asking, Stage::Opening, Stage::Confirming, Stage::Connected}) {
        for (const auto& [name, end] : ends) {
            SCOPED_TRACE(name + std::to_string(int(stage)));
            const auto connecting = connectingAt(stage);
            const bool isConnected = stage == Stage::Connected;
            end(*connecting);
            ASSERT_TRUE(waitUntil([&] { return !connecting->outcome.empty(); }));
            if (isConnected && std::string(name) == "stop") client->disconnect();
            EXPECT_EQ(connecting->outcome, isConnected ? "connected" : "cancelled");
            EXPECT_TRUE(waitUntil([this] { return isAllClosed(); }));
            EXPECT_EQ(listener.takeEvents(), std::vector<std::string>());
        }
    }
}

TEST_P(ConnectionTest, IsCancelledEvenRightAfterItsConfirmation)
{
    makeClient();
    const auto connecting = startConnecting();
    ASSERT_TRUE(waitUntil([this] { return !peer.received.empty(); }));
    std::string outcomeBefore;
    listener.onEvent = [&](const QString&) {
        outcomeBefore = connecting->outcome;
        client->disconnect();
    };
    peer.confirmSetup();
    peer.say({{"type", "input_audio_buffer.speech_started"},
        {"serverContent", {{"interrupted", true}}}});
    ASSERT_TRUE(
        waitUntil([&] { return !listener.events.empty() && !connecting->outcome.empty(); }));
    EXPECT_EQ(connecting->outcome, outcomeBefore.empty() ? "cancelled" : "connected");
}

TEST_P(ConnectionTest, ASecondConnectionReplacesTheFirst)
{
    const auto first = connectingAt(Stage::Confirming);
    const auto second = startConnecting();
    ASSERT_TRUE(waitUntil([&] { return peer.received.size() == 2; }));
    peer.sockets.front()->abort(); // a late loss of the first socket
    peer.confirmSetup();
    ASSERT_TRUE(waitUntil([&] { return !second->outcome.empty(); }));
    EXPECT_EQ(first->outcome, "cancelled");
    EXPECT_EQ(second->outcome, "connected");
    EXPECT_EQ(peer.openSockets, 1);
    EXPECT_EQ(listener.takeEvents(), std::vector<std::string>());
}

TEST_P(ConnectionTest, TellsWhyItFailed)
{
    const std::string name =
        GetParam() == QuillfernLiveProvider::Gemini ? "Gemini Live" : "OpenAI Realtime";
    struct Case {
        std::function<void(QWebSocket&)> end;
        std::string text;
    };
    const std::vector<Case> cases{
        {[](QWebSocket& socket) { socket.abort(); },
            name + " socket closed (code: 0): The connection was closed."},
        {[](QWebSocket& socket) { socket.close(QWebSocketProtocol::CloseCode(1011), " busy\n"); },
            name + " socket closed (code: 1011, reason: busy): The connection was closed."},
        {[](QWebSocket& socket) { socket.close(QWebSocketProtocol::CloseCodePolicyViolated); },
            name + " socket closed (code: 1008): The connection was closed. Check whether " + name
                + " model model supports this setup and tool configuration."},
        {[](QWebSocket& socket) {
             socket.sendTextMessage(R"({"type":"error","error":{"message":"bad request"}})");
         },
            "bad request"},
        {[](QWebSocket& socket) { socket.sendTextMessage(R"({"type":"error","error":{}})"); },
            name + " returned an error."}};
    for (const Stage stage : {Stage::Confirming, Stage::Connected}) {
        for (const auto& [end, text] : cases) {
            const auto connecting = connectingAt(stage);
            const WrittenLog log;
            end(*peer.sockets.back());
            ASSERT_TRUE(waitUntil([this] { return !listener.events.empty(); }));
            if (GetParam() == QuillfernLiveProvider::OpenAIRealtime)
                EXPECT_EQ(log.count(QString::fromStdString(text)), 1) << text;
            EXPECT_EQ(listener.takeEvents(), std::vector<std::string>{"error: " + text});
            ASSERT_TRUE(waitUntil([&] { return !connecting->outcome.empty(); }));
            EXPECT_EQ(connecting->outcome, stage == Stage::Connected ? "connected" : text);
        }
    }
}

TEST_P(ConnectionTest, FailsWithoutACredential)
{
    peer.reply = ServiceReply::json({{"error", "no"}}, 500);
    const auto connecting = connectingAt(Stage::Opening);
    ASSERT_TRUE(waitUntil([&] { return !connecting->outcome.empty(); }));
    EXPECT_NE(connecting->outcome.find("token request failed (500): no"), std::string::npos);
    EXPECT_TRUE(peer.sockets.empty());
    EXPECT_EQ(listener.takeEvents(), std::vector<std::string>());
}

TEST_P(ConnectionTest, EndsWithTheWaitForTheAccount)
{
    LiveService service = peer.service;
    service.accessToken = [](std::stop_token) -> Task<std::optional<QString>> {
        throw Cancelled{};
        co_return std::nullopt;
    };
    LiveProviders providers(service, peer.settings, peer.clock, {});
    client = providers.makeClient(GetParam(), {.modelName = "model"});
    const auto connecting = startConnecting();
    EXPECT_TRUE(waitUntil([&] { return connecting->outcome == "cancelled"; }));
    client.reset();
}

TEST_P(ConnectionTest, IsSilentWithoutCallbacksAndAfterADisconnectionInTheMiddleOfAMessage)
{
    connect(GetParam(), {.modelName = "model"});
    client->removeAllCallbacks();
    peer.sockets.back()->abort();
    ASSERT_TRUE(waitUntil([this] { return isAllClosed(); }));
    client->disconnect();
    EXPECT_EQ(listener.takeEvents(), std::vector<std::string>());

    connect(GetParam(), {.modelName = "model"});
    listener.onEvent = [this](const QString&) { client->disconnect(); };
    // Progress, audio and more.
    peer.say({{"type", "response.audio.delta"}, {"delta", "aGk="},
        {"serverContent",
            {{"turnComplete", true},
                {"modelTurn", {{"parts", Json::array({{{"inlineData", {{"data", "aGk="}}}}})}}}}}});
    ASSERT_TRUE(waitUntil([this] { return isAllClosed(); }));
    EXPECT_EQ(listener.takeEvents(), std::vector<std::string>{"progress"});
}

}
