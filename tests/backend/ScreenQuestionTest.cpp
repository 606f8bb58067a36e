#include "BackendFixture.h"

#include "backend/GeminiContextTurnClient.h"
#include "backend/GeminiScreenAnalysisClient.h"

namespace {

class ScreenQuestionTest : public BackendTest {
protected:
    GeminiScreenAnalysisResult ask(const ScreenQuestion& question)
    {
        const GeminiScreenAnalysisClient client(backend, environment);
        return runTask([&](std::stop_token stop) { return client.analyze(question, "t", stop); });
    }
    QString failure(const ScreenQuestion& question)
    {
        const GeminiScreenAnalysisClient client(backend, environment);
        return failureOf([&](std::stop_token stop) { return client.analyze(question, "t", stop); });
    }

    QProcessEnvironment environment;
    const QByteArray answered = R"({"answer_text":"Yes"})";
};

TEST_F(ScreenQuestionTest, IsSentWithItsCircumstances)
{
    answer(R"({"screen_analysis":{"answer_text":"Yes"},"context_patch":null})");
    const GeminiContextTurnClient client(backend);
    const auto turn = runTask([&client](std::stop_token stop) {
        return client.requestTurn(
            {.text = "  What is\nthis? ",
                .imageData = "jpeg",
                .responseLanguage = GeminiResolvedResponseLanguage::TraditionalChineseTaiwan,
                .usesResponsiveProfile = false,
                .isModelDelegated = true},
            {.summaryText = "A blog", .updatedAt = QDateTime::fromSecsSinceEpoch(0, Qt::UTC)},
            std::nullopt, stop);
    });
    EXPECT_EQ(turn,
        (GeminiContextTurnResult{{"unknown", "Yes", "Yes", GeminiScreenAnalysisConfidence::Low}}));
    Json sent = asked.json();
    EXPECT_EQ(sent["metadata"]["build_channel"], "release");
    for (const char* const key : {"app_version", "app_build", "build_channel"})
        EXPECT_EQ(sent["metadata"].erase(key), 1);
    EXPECT_EQ(sent, Json::parse(R"({
        "prompt": "What is\nthis?",
        "response_language": "traditional_chinese_taiwan",
        "thinking_level": "high",
        "image": {"mime_type": "image/jpeg", "data": "anBlZw=="},
        "metadata": {"latency_profile": "accurate", "thinking_level": "high",
            "trigger": "model_delegated"},
        "working_context": {"schema_version": 1, "summary_text": "A blog", "recent_events": [],
            "updated_at": "1970-01-01T00:00:00Z"}
    })"));
    EXPECT_EQ(asked.header("Authorization"), "");
}

TEST_F(ScreenQuestionTest, HasLimits)
{
    answer(answered);
    const QByteArray largest(0x800000 / 4 * 3, 'x');
    EXPECT_EQ(failure({.text = " \n", .imageData = largest + "x"}),
        "Enter a question about the current screen.");
    EXPECT_EQ(failure({.text = "What?", .imageData = largest + "x"}),
        "The current screen frame is too large to analyze.");
    EXPECT_EQ(questions, 0);
    ask({.text = QString(5000, 'a'), .imageData = largest});
    EXPECT_EQ(asked.json()["prompt"].get<std::string>().size(), 4000);
}

TEST_F(ScreenQuestionTest, AnswersAreCleaned)
{
    const QString none = "I could not extract a clear answer from the screenshot.";
    const QByteArray longText(13000, 'a');
    struct Case {
        QByteArray reply;
        GeminiScreenAnalysisResult result;
    };
    using enum GeminiScreenAnalysisConfidence;
    for (const Case& c :
        {Case{R"({"answer_text":" a \n\n b","detail_text":" a\nb ","confidence":"HIGH"})",
             {"unknown", "a b", "a\nb", High}},
            {R"({"model":"m","confidence":"sure"})", {"m", none, none, Low}},
            {R"({"answer_text":")" + longText + R"(","detail_text":")" + longText + R"("})",
                {"unknown", longText.left(420), longText.left(12000), Low}}}) {
        answer(c.reply);
        EXPECT_EQ(ask({.text = "What?"}), c.result) << c.reply.left(99).data();
    }
    answer(R"({"answer_text":5})");
    EXPECT_EQ(failure({.text = "What?"}), unreadable);
}

TEST_F(ScreenQuestionTest, GoesToTheProviderWithTheUsersOwnKey)
{
    environment.insert("QUILLFERN_GEMINI_URL", address.toString());
    environment.insert("GEMINI_API_KEY", " ");
    answer(answered);
    ask({.text = "What?"});
    EXPECT_TRUE(asked.path.endsWith("/gemini-screen-analysis"));

    environment.insert("GEMINI_API_KEY", "key");
    environment.insert("GEMINI_SCREEN_ANALYSIS_MODEL", " models/sharp ");
    answer(R"({"candidates":[{},{"content":{"parts":[{"text":"{\"answer_text\":"},{"data":1},
        {"text":"\"Yes\",\"model\":\"other\"}"}]}}]})");
    EXPECT_EQ(ask({.text = "What?", .imageData = "jpeg"}),
        (GeminiScreenAnalysisResult{"sharp", "Yes", "Yes", GeminiScreenAnalysisConfidence::Low}));
    EXPECT_EQ(asked.path, "/v1beta/models/sharp:generateContent");
    EXPECT_EQ(asked.header("x-goog-api-key"), "key");
    EXPECT_EQ(asked.header("Authorization"), "");
    const Json sent = asked.json();
    const Json& parts = sent["contents"][0]["parts"];
    EXPECT_EQ(parts[0].dump(), R"({"inline_data":{"mime_type":"image/jpeg","data":"anBlZw=="}})");
    EXPECT_TRUE(fromJson<QString>(parts[1]["text"]).endsWith("\n\nUser question:\nWhat?"));
    const Json& configuration = sent["generationConfig"];
    EXPECT_EQ(configuration["thinkingConfig"].dump(), R"({"thinkingLevel":"medium"})");
    const Json& format = configuration["responseFormat"]["text"];
    EXPECT_EQ(format["mimeType"], "APPLICATION_JSON");
    EXPECT_EQ(format["schema"]["required"].size(), 3);

    for (const auto& [body, text] : std::vector<std::pair<const char*, QString>>{
             {"{}", "Deep Thinking returned an invalid response."},
             {R"({"candidates":["a"]})", "Deep Thinking returned an invalid response."},
             {R"({"candidates":[]})", "Deep Thinking did not return text."}, {"<", unreadable}}) {
        answer(body);
        EXPECT_EQ(failure({.text = "What?"}), text);
    }
    answer(R"({"error":{"code":429}})", 429);
    EXPECT_EQ(failure({.text = "What?"}),
        R"(Direct Deep Thinking request failed (429): {"error":{"code":429}})");

    answer(R"({"error":{"code":400,"message":"API key not valid."}})", 400);
    EXPECT_EQ(failure({.text = "What?"}),
        "Direct Deep Thinking request failed (400): API key not valid.");

    reply = ServiceReply::redirect(QUrl(address.toString() + "/elsewhere"));
    questions = 0;
    EXPECT_TRUE(failure({.text = "What?"}).startsWith("Direct Deep Thinking request failed (302)"));
    EXPECT_EQ(questions, 1);

    environment.insert("GEMINI_SCREEN_ANALYSIS_MODEL", "not a model");
    EXPECT_EQ(failure({.text = "What?"}), "Could not build Deep Thinking URL.");
}

}
