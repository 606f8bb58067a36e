#include "app/UserDefaultsKeyCatalog.h"
#include "base/JsonText.h"
#include "live/providers/GeminiLiveSetup.h"
#include "live/providers/GeminiLiveSystemInstruction.h"
#include "live/providers/OpenAIRealtimeSession.h"
#include "live/values/LiveTool.h"
#include "live/values/LiveToolDeclarations.h"

#include <QCryptographicHash>

#include <gtest/gtest.h>

namespace {

using Workflow = GeminiLiveSessionWorkflowID;
constexpr auto handsFree = GeminiLiveActivityDetectionMode::ServerAutomatic;

QProcessEnvironment environmentWith(const QString& name, const QString& value)
{
    QProcessEnvironment environment;
    environment.insert(name, value);
    return environment;
}

std::string digest(const QByteArray& text)
{
    return QCryptographicHash::hash(text, QCryptographicHash::Sha1).toHex().toStdString();
}

TEST(GeminiLiveSystemInstruction, IsPutTogetherFromItsParagraphs)
{
    const auto length = [](const QuillfernLiveClientSetup& setup) {
        return systemInstructionText(setup).size();
    };
    const qsizetype whole = 3720 + 106 + 187 + 783 + 684 + 4398;
    EXPECT_EQ(length({.modelName = "gemini-3.1-flash-live-preview"}), whole);
    EXPECT_EQ(length({.modelName = "gemini-2.5-flash-live"}), whole);
    const qsizetype basic = whole - 783;
    EXPECT_EQ(length({.modelName = "gemini-2"}), basic);
    EXPECT_EQ(length({.maySearchWeb = false}), basic);
    EXPECT_EQ(
        length({.responseLanguage = GeminiResolvedResponseLanguage::TraditionalChineseTaiwan}),
        whole - 187 + 651);
    EXPECT_EQ(length({.activityDetectionMode = handsFree}), whole + 460);
    EXPECT_EQ(length({.workflowID = Workflow::LocalSetup}), whole);
    EXPECT_EQ(length({.workflowID = Workflow::WeeklyProductVideo}), whole + 724);
    EXPECT_EQ(length({.workflowID = Workflow::SystemDesignInterview}), whole + 2305);
    EXPECT_EQ(length({.sessionContextText = " \n"}), whole);
    const QString withContext = systemInstructionText({.sessionContextText = " word\n"});
    EXPECT_EQ(withContext.size(), whole + 113 + 103 + 81 + 1 + 118 + 204 + 98 + 4 + 19);
    EXPECT_TRUE(withContext.endsWith("\n\n<session_context>\nword\n</session_context>"));
}

TEST(LiveTexts, TellWhichDayItIs)
{
    const QuillfernLiveClientSetup setup{.now = QDateTime(QDate(2026, 12, 30), QTime(23, 59))};
    const QString today = "Today is Wednesday, 2026-12-30.";
    EXPECT_TRUE(systemInstructionText(setup).contains(today));
    EXPECT_TRUE(fromJson<QString>(buildRealtimeSessionUpdate(setup)["session"]["instructions"])
            .contains(today));
}

// The models are tuned to these exact words. Whoever changes one means to.
TEST(LiveTexts, StayToTheLetter)
{
    const auto geminiText = [](Workflow workflow, GeminiResolvedResponseLanguage language) {
        return systemInstructionText({.modelName = "gemini-3.1-flash-live",
            .responseLanguage = language,
            .sessionContextText = "X",
            .workflowID = workflow,
            .activityDetectionMode = handsFree});
    };
    EXPECT_EQ(
        digest((geminiText(Workflow::WeeklyProductVideo, GeminiResolvedResponseLanguage::English)
            + geminiText(Workflow::SystemDesignInterview,
                GeminiResolvedResponseLanguage::TraditionalChineseTaiwan))
                .toUtf8()),
        "b30598fdc8d3306a28d69086c4c45d3b598d282f");
    QString openAIText;
    for (const Workflow workflow : {Workflow::WeeklyProductVideo, Workflow::SystemDesignInterview})
        openAIText += fromJson<QString>(buildRealtimeSessionUpdate({.sessionContextText = "X",
            .workflowID = workflow,
            .activityDetectionMode = handsFree})["session"]["instructions"]);
    EXPECT_EQ(digest(openAIText.toUtf8()), "616a89eddf3b0887836c093771b4337f523d6162");
    EXPECT_EQ(digest(jsonText(functionDeclarations())), "40793b40ea8851782f0aa0b4467d0a20ab045e57");
}

TEST(LiveToolDeclarations, DeclareEveryTool)
{
    const Json tools = buildRealtimeSessionUpdate({})["session"]["tools"];
    QStringList declared;
    for (const Json& tool : tools) declared << fromJson<QString>(tool["name"]);
    QStringList known;
    for (const auto& tool : namesOf<LiveTool>) known << tool.text;
    declared.sort();
    known.sort();
    EXPECT_EQ(declared.join(' ').toStdString(), known.join(' ').toStdString());
}

TEST(GeminiLiveSetup, FollowsTheModel)
{
    const auto summary = [](const char* model) {
        Json setup = geminiLiveSetup({.modelName = model}, "", Settings())["setup"];
        return setup["model"].get<std::string>() + " "
            + setup["generationConfig"]["thinkingConfig"].dump() + " "
            + setup["tools"][0]["functionDeclarations"].back().value("behavior", "-") + " "
            + (setup["tools"].size() == 2 ? setup["tools"][1].dump() : "");
    };
    EXPECT_EQ(summary("gemini-3.1-flash-live-x"),
        R"(models/gemini-3.1-flash-live-x {"thinkingLevel":"medium"} - {"googleSearch":{}})");
    for (const std::string newer : {"gemini-3.8-live", "gemini-4-live", "other"})
        EXPECT_EQ(
            summary(newer.c_str()), "models/" + newer + R"( null BLOCKING {"googleSearch":{}})");
    EXPECT_EQ(summary("gemini-2.5-flash-live"),
        R"(models/gemini-2.5-flash-live {"thinkingBudget":1024} NON_BLOCKING {"googleSearch":{}})");
    EXPECT_EQ(summary("gemini-2.0-live"),
        R"(models/gemini-2.0-live {"thinkingBudget":1024} NON_BLOCKING )");
}

TEST(GeminiLiveSetup, ReadsTheEnvironment)
{
    const auto config = [](const char* model, const char* variable, const char* value) {
        return geminiLiveSetup({.modelName = model}, "", Settings(),
            environmentWith(variable, value))["setup"]["generationConfig"];
    };
    for (const auto& [value, level] : std::vector<std::pair<const char*, const char*>>{
             {" HIGH ", "high"}, {"minimal", "minimal"}, {"most", "medium"}, {" ", "medium"}})
        EXPECT_EQ(config("gemini-3.1-flash-live", "GEMINI_LIVE_THINKING_LEVEL",
                      value)["thinkingConfig"]["thinkingLevel"],
            level);
    for (const auto& [value, budget] : std::vector<std::pair<const char*, int>>{{"-5", 0}, {"0", 0},
             {" +256 ", 256}, {"8191", 8191}, {"100000", 8192}, {"12.5", 1024}, {"1e3", 1024},
             {"1,000", 1024}, {"99999999999999999999", 1024}})
        EXPECT_EQ(config("gemini-2", "GEMINI_LIVE_THINKING_BUDGET",
                      value)["thinkingConfig"]["thinkingBudget"],
            budget)
            << value;
    const Json speech = config("other", "GEMINI_LIVE_VOICE_NAME", " Own ")["speechConfig"];
    EXPECT_EQ(speech["voiceConfig"]["prebuiltVoiceConfig"]["voiceName"], "Own");
}

TEST(GeminiLiveVoice, IsOneOnOffer)
{
    Settings settings;
    EXPECT_EQ(preferredVoiceName(settings), "Charon");
    setPreferredVoiceName(" Gacrux ", settings);
    setPreferredVoiceName("gacrux", settings);
    EXPECT_EQ(preferredVoiceName(settings), "Gacrux");
    settings.set(UserDefaultsKeyCatalog::geminiLiveVoiceName, "gacrux");
    EXPECT_EQ(preferredVoiceName(settings), "Charon");
}

TEST(OpenAIRealtimeSession, TurnsOffTheDetectionOfSpeechForTheTalkKey)
{
    const auto detection = [](GeminiLiveActivityDetectionMode mode, const char* eagerness) {
        return buildRealtimeSessionUpdate({.activityDetectionMode = mode},
            environmentWith(
                "OPENAI_REALTIME_VAD_EAGERNESS", eagerness))["session"]["audio"]["input"]
            .at("turn_detection");
    };
    EXPECT_TRUE(detection(GeminiLiveActivityDetectionMode::ClientManaged, "").is_null());
    EXPECT_EQ(detection(handsFree, " Auto ").dump(),
        R"({"type":"semantic_vad","eagerness":"auto","interrupt_response":true,)"
        R"("create_response":true})");
    EXPECT_EQ(detection(handsFree, "fastest")["eagerness"], "high");
}

TEST(OpenAIRealtimeSession, ReadsTheEnvironment)
{
    const auto session = [](const char* variable, const char* value) {
        return buildRealtimeSessionUpdate({}, environmentWith(variable, value))["session"];
    };
    const auto voice = [&](const char* value) {
        return session("OPENAI_REALTIME_VOICE_NAME", value)["audio"]["output"]["voice"];
    };
    EXPECT_EQ(voice("Cedar"), "cedar");
    EXPECT_EQ(voice("Charon"), "marin");
    const auto effort = [&](const char* value) {
        return session("OPENAI_REALTIME_REASONING_EFFORT", value)["reasoning"]["effort"];
    };
    EXPECT_EQ(effort("HIGH"), "high");
    EXPECT_EQ(effort("minimal"), "low");
}

TEST(OpenAIRealtimeSession, DropsHalfOfAFullTalkAtOnce)
{
    EXPECT_EQ(buildRealtimeSessionUpdate({})["session"]["truncation"].dump(),
        R"({"type":"retention_ratio","retention_ratio":0.5})");
}

}
