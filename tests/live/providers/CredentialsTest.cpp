#include "ProviderTest.h"

namespace {

class CredentialsTest : public ProviderTest {
protected:
    GeminiLiveTokenProvider geminiTokens{peer.service, {peer.url, {}}, peer.clock};
    const OpenAIRealtimeTokenProvider openAITokens{peer.service, {peer.url, {}}};

    // What a provider gives, or says.
    template <typename Ask>
    std::string outcome(Ask ask)
    {
        try {
            return runTask(ask).toStdString();
        } catch (const LiveSessionTokenProviderError& error) {
            return failureText(error).toStdString() + " | "
                + std::to_string(error.statusCode.value_or(0)) + " "
                + error.serverErrorCode.value_or("-").toStdString();
        } catch (const std::exception& error) {
            return failureText(error).toStdString();
        }
    }
    std::string geminiToken(std::optional<QString> session = "id", bool isResuming = false)
    {
        return outcome([=, this](std::stop_token stop) {
            return geminiTokens.credential(session, isResuming, stop);
        });
    }
    std::string openAISecret(std::optional<QString> session = "id")
    {
        return outcome([=, this](std::stop_token stop) {
            return openAITokens.clientSecret(session, "chosen", stop);
        });
    }
};

TEST_F(CredentialsTest, TellWhyTheServiceRefuses)
{
    const std::string signedOut = "Supabase access token required";
    const std::string unreadable =
        "The data couldn't be read because it isn't in the correct format.";
    struct Case {
        int status;
        QByteArray body;
        std::string gemini; // without the name of the request
        std::string openAI;
    };
    for (const auto& [status, body, gemini, openAI] : std::vector<Case>{
             {401, R"({"error_code":"supabase_access_token_required","code":"other","error":"E"})",
                 " failed (401): " + signedOut + " | 401 supabase_access_token_required", ""},
             {400, R"({"code":"live_session_id_required","error":"E"})",
                 "Update quillfern to start Live sessions. | 400 live_session_id_required",
                 " failed (400): E | 400 live_session_id_required"},
             {503, R"({"code":"openai_realtime_not_configured"})",
                 R"( failed (503): {"code":"openai_realtime_not_configured"})"
                 " | 503 openai_realtime_not_configured",
                 "GPT Realtime is not configured on the Quillfern API."
                 " | 503 openai_realtime_not_configured"},
             {500, "Boom", " failed (500): Boom | 500 -", ""},
             {500, R"({"error":{},"code":"c"})",
                 R"( failed (500): {"error":{},"code":"c"} | 500 -)", ""},
             {401, R"({"error":{"code":401,"message":"API key not valid."}})",
                 " failed (401): API key not valid. | 401 -", ""},
             {500, "\xff", " failed (500): Unknown token error | 500 -", ""},
             {300, "", " failed (300):  | 300 -", ""}, {200, "{}", unreadable, ""},
             {200, R"({"name":"","value":""})",
                 "Gemini token response did not include a token name. | 0 -",
                 "OpenAI Realtime token response did not include a client secret. | 0 -"}}) {
        peer.reply = {.status = status, .body = body};
        const auto named = [](const char* request, const std::string& text) {
            return text.starts_with(" failed") ? request + text : text;
        };
        EXPECT_EQ(geminiToken(), named("Gemini token request", gemini));
        EXPECT_EQ(openAISecret(),
            named("OpenAI Realtime token request", openAI.empty() ? gemini : openAI));
    }
}

TEST_F(CredentialsTest, ComeFromTheServiceForTheSignedInUser)
{
    EXPECT_EQ(geminiToken(" id "), "a/b+c==");
    EXPECT_EQ(openAISecret(), "secret");
    peer.accessToken = {};
    geminiToken({});
    ASSERT_EQ(peer.requests.size(), 3);
    const auto& [gemini, openAI, signedOut] =
        std::tie(peer.requests[0], peer.requests[1], peer.requests[2]);
    const Json instance = toJson(peer.context.clientInstanceID());

    EXPECT_EQ(gemini.path, "/api/gemini-live-token");
    EXPECT_EQ(gemini.header("Authorization"), "Bearer access");
    Json body = peer.context.liveProviderEventProperties(QuillfernLiveProvider::Gemini);
    body["client_instance_id"] = instance;
    EXPECT_EQ(signedOut.json(), body);
    EXPECT_EQ(signedOut.header("Authorization"), "");
    body["session_id"] = " id ";
    EXPECT_EQ(gemini.json(), body);

    EXPECT_EQ(openAI.path, "/api/openai-realtime-token");
    body = peer.context.liveProviderEventProperties(QuillfernLiveProvider::OpenAIRealtime);
    body["client_instance_id"] = instance;
    body["model"] = "chosen";
    body["session_id"] = "id";
    EXPECT_EQ(nlohmann::json(openAI.json()), nlohmann::json(body));
}

TEST_F(CredentialsTest, ComeFromTheProviderForTheUsersOwnKey)
{
    GeminiLiveTokenProvider gemini(peer.service, {peer.url, "key"}, peer.clock);
    const OpenAIRealtimeTokenProvider openAI(peer.service, {peer.url, "key"});
    EXPECT_EQ(outcome([&](std::stop_token stop) { return gemini.credential("id", false, stop); }),
        "a/b+c==");
    EXPECT_EQ(outcome([&](std::stop_token stop) { return openAI.clientSecret("id", "m", stop); }),
        "secret");
    ASSERT_EQ(peer.requests.size(), 2);
    EXPECT_EQ(peer.requests[0].path, "/v1alpha/auth_tokens");
    EXPECT_EQ(peer.requests[0].header("x-goog-api-key"), "key");
    EXPECT_EQ(peer.requests[0].header("Authorization"), "");
    EXPECT_EQ(peer.requests[0].body,
        R"({"uses":1,"expireTime":"2026-03-01T12:30:00Z",)"
        R"("newSessionExpireTime":"2026-03-01T12:30:00Z"})");
    EXPECT_EQ(peer.requests[1].path, "/v1/realtime/client_secrets");
    EXPECT_EQ(peer.requests[1].header("Authorization"), "Bearer key");
    EXPECT_EQ(peer.requests[1].header("OpenAI-Safety-Identifier"),
        peer.context.clientInstanceID().toUtf8());
    EXPECT_EQ(peer.requests[1].body, R"({"session":{"type":"realtime","model":"m"}})");

    peer.reply = {.status = 403, .body = "no"};
    EXPECT_EQ(outcome([&](std::stop_token stop) { return gemini.credential("id", false, stop); }),
        "Direct Gemini token request failed (403): no | 403 -");
    peer.reply.body = "Consumer 'api_key:key' has been suspended."; // so Google names it
    EXPECT_EQ(outcome([&](std::stop_token stop) { return gemini.credential("id", false, stop); }),
        "Direct Gemini token request failed (403): Consumer 'api_key' has been suspended. | 403 -");
}

TEST(LiveProviderHost, IsSpokenToInTheClearOnlyOnThisComputer)
{
    for (const auto& [address, socket] :
        {std::pair("https://api.example", "wss://api.example/a?key=%2B"),
            {"http://127.0.0.1:80", "ws://127.0.0.1:80/a?key=%2B"}})
        EXPECT_EQ(LiveProviderHost{QUrl(address)}.socketAt("/a", "key", "+").toString(), socket);
}

TEST_F(CredentialsTest, AreKeptForResumedSessions)
{
    const auto answer = [this](const char* name) {
        peer.reply = ServiceReply::json({{"name", name}});
    };
    answer("1");
    EXPECT_EQ(geminiToken(" id ", true), "1"); // nothing kept yet
    answer("2");
    EXPECT_EQ(geminiToken("id", true), "1");
    EXPECT_EQ(geminiToken({}), "2");
    EXPECT_EQ(geminiToken("id"), "2");
    peer.reply = {.status = 500};
    geminiToken("id");
    EXPECT_EQ(geminiToken("id", true), "2");
    EXPECT_EQ(geminiToken(" ", true), "2"); // as without an id
    EXPECT_EQ(peer.requests.size(), 4);
}

}
