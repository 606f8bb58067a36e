#include "live/values/GeminiLiveSessionContextLoadState.h"
#include "live/values/GeminiLiveSessionSummaryFallbackTodoItem.h"
#include "live/values/GeminiLiveUsageSnapshot.h"
#include "live/values/LiveProvider.h"
#include "live/values/ResponseLanguage.h"
#include "live/values/SessionStatus.h"
#include "live/values/TodoPlan.h"

#include <gtest/gtest.h>

namespace {

TEST(LiveProvider, TakesItsModelFromTheEnvironment)
{
    using enum QuillfernLiveProvider;
    QProcessEnvironment environment;
    EXPECT_EQ(resolvedModelName(Gemini, environment), "gemini-3.8-live");
    EXPECT_EQ(resolvedModelName(OpenAIRealtime, environment), "gpt-realtime-2");

    environment.insert("GEMINI_LIVE_MODEL", "  models/models/mine\n");
    EXPECT_EQ(resolvedModelName(Gemini, environment), "models/mine"); // taken off once
    EXPECT_EQ(resolvedModelName(OpenAIRealtime, environment), "gpt-realtime-2");

    environment.insert("GEMINI_LIVE_MODEL", "  ");
    EXPECT_EQ(resolvedModelName(Gemini, environment), "gemini-3.8-live");
}

TEST(LiveProvider, IsTheOneThatTheUserHasAKeyFor)
{
    using enum QuillfernLiveProvider;
    for (const auto& [gemini, openAI, provider] : {std::tuple{"", "", Gemini}, {"key", "", Gemini},
             {"key", "key", Gemini}, {" ", "key", OpenAIRealtime}, {"", " ", Gemini}}) {
        QProcessEnvironment environment;
        environment.insert("GEMINI_API_KEY", gemini);
        environment.insert("OPENAI_API_KEY", openAI);
        EXPECT_EQ(standardProvider(environment), provider) << gemini << '/' << openAI;
    }
}

TEST(LiveProvider, IsStoredUnderItsExactName)
{
    EXPECT_EQ(
        fromJson<QuillfernLiveProvider>("openai_realtime"), QuillfernLiveProvider::OpenAIRealtime);
    for (const char* text : {"openai", "Gemini", ""})
        EXPECT_THROW(fromJson<QuillfernLiveProvider>(text), JsonError) << text;
}

TEST(ResponseLanguage, FollowsTheFirstPreferredLanguage)
{
    struct Case {
        QStringList languages;
        bool isTaiwanese;
        bool canSelect;
    };
    for (const Case& c : {Case{{"zh-Hant-TW"}, true, true}, {{" zh_TW\n"}, true, true},
             {{"zh-Hant-HK"}, true, true}, {{"zh-tw-x"}, true, true}, {{"zh-tww"}, false, true},
             {{"zh-Hans-CN"}, false, true}, {{"zh-HK"}, false, true}, {{"zh"}, false, true},
             {{"en_US", "zh-TW"}, false, false}, {{"EN"}, false, false}, {{"eng"}, false, true},
             {{"fr-FR"}, false, true}, {{}, false, false}}) {
        const std::string first = c.languages.value(0).toStdString();
        EXPECT_EQ(automaticResponseLanguage(c.languages)
                == GeminiResolvedResponseLanguage::TraditionalChineseTaiwan,
            c.isTaiwanese)
            << first;
        EXPECT_EQ(canSelectLanguage(GeminiResponseLanguagePreference::Automatic, c.languages),
            c.canSelect)
            << first;
        EXPECT_TRUE(canSelectLanguage(GeminiResponseLanguagePreference::English, c.languages));
    }
}

TEST(SessionStatus, KeepsTheFailureApartFromItsTitle)
{
    const auto failed = GeminiLiveSessionStatus::failed("No microphone");
    EXPECT_EQ(failed.titleText(), "Error");
    EXPECT_NE(failed, GeminiLiveSessionStatus::failed("No network"));
    EXPECT_NE(failed, GeminiLiveSessionStatus::Failed);
    EXPECT_EQ(GeminiLiveSessionStatus(), GeminiLiveSessionStatus::Disconnected);
}

TEST(Values, CanBeReadWhereATestFails)
{
    using testing::PrintToString;
    const GeminiLiveTodoTask task{.id = "1", .labelText = "Pack"};
    EXPECT_EQ(
        PrintToString(GeminiLiveTodoPlan{"Trip", {}, {task}}), "Trip\n1. id=1 [pending] Pack");
    EXPECT_EQ(PrintToString(task), R"({"id":"1","label_text":"Pack","status":"pending"})");
    EXPECT_EQ(PrintToString(GeminiLiveSessionStatus::failed("No key")), "failed No key");
    EXPECT_EQ(PrintToString(QSize(3, 4)), "QSize(3, 4)");
}

TEST(SessionContext, TellsWhatWasApplied)
{
    const GeminiLiveSessionContextLoadState none;
    const GeminiLiveSessionContextLoadState loaded{"Be brief."};
    struct Case {
        const GeminiLiveSessionContextLoadState& state;
        const char* configured;
        bool hasChanges;
        const char* status;
    };
    for (const Case& c : {Case{loaded, " \n", false, "No session instructions are configured."},
             {loaded, " Be brief.\n", false, "Using current instructions."},
             {loaded, "be brief.", true,
                 "Session instructions changed after they were applied; apply them again to update "
                 "this working session."},
             {none, "Be brief.", true,
                 "Session instructions are configured but have not been applied to this working "
                 "session yet."}}) {
        EXPECT_EQ(c.state.hasUnappliedChanges(c.configured), c.hasChanges) << c.configured;
        EXPECT_EQ(c.state.statusText(c.configured), c.status);
    }

    EXPECT_TRUE(loaded.shouldResetAfterClearing("Be brief.", " ", true));
    EXPECT_FALSE(loaded.shouldResetAfterClearing("Be brief.", " ", false));
    EXPECT_FALSE(loaded.shouldResetAfterClearing(" ", "", true));
    EXPECT_FALSE(loaded.shouldResetAfterClearing("Be brief.", "Be long.", true));
    EXPECT_FALSE(none.shouldResetAfterClearing("Be brief.", "", true));
}

TEST(SummaryItems, AreReadFromANumberedList)
{
    using Items = std::vector<GeminiLiveSessionSummaryFallbackTodoItem>;
    const auto parse = GeminiLiveSessionSummaryFallbackTodoItem::parseItems;
    EXPECT_EQ(parse("Plan\n1. [done] Draft 2. [ active ] Record\n  the voice\n3. [ ] Nothing "
                    "10. [next] Cut 3. of 4 takes"),
        (Items{{"done", "Draft"}, {"active", "Record the voice"}, {"next", "Cut 3. of 4 takes"}}));
    EXPECT_EQ(parse("1. [done] " + QString("x").repeated(300)),
        (Items{{"done", QString("x").repeated(220)}}));
    for (const auto& text : {std::optional<QString>(), {" "}, {"1. [] Empty"}, {"1. plain"}})
        EXPECT_TRUE(parse(text).empty());
}

TEST(UsageSnapshot, ReportsOnlyWhatWasCounted)
{
    EXPECT_EQ(GeminiLiveUsageSnapshot().analyticsProperties("s", 0),
        Json({{"session_id", "s"}, {"snapshot_sequence", 0}}));

    const GeminiLiveUsageSnapshot snapshot{.promptTokenCount = 1,
        .cachedContentTokenCount = 2,
        .candidatesTokenCount = 3,
        .toolUsePromptTokenCount = 4,
        .thoughtsTokenCount = 5,
        .totalTokenCount = 6,
        .promptTokens =
            {.text = 7, .audio = 8, .image = 9, .video = 10, .document = 11, .other = 12},
        .cachedContentTokens = {.text = 13},
        .candidatesTokens = {.audio = 14},
        .toolUsePromptTokens = {.other = 15},
        .webSearchQueryCount = 2,
        .imageSearchQueryCount = 1,
        .isFinalSnapshot = true};
    EXPECT_EQ(snapshot.analyticsProperties("s", 3),
        Json::parse(R"({"session_id": "s", "snapshot_sequence": 3, "is_final_snapshot": true,
            "prompt_token_count": 1, "cached_content_token_count": 2, "candidates_token_count": 3,
            "tool_use_prompt_token_count": 4, "thoughts_token_count": 5, "total_token_count": 6,
            "prompt_text_token_count": 7, "prompt_audio_token_count": 8,
            "prompt_image_token_count": 9, "prompt_video_token_count": 10,
            "prompt_document_token_count": 11, "prompt_other_token_count": 12,
            "cached_content_text_token_count": 13, "candidates_audio_token_count": 14,
            "tool_use_prompt_other_token_count": 15, "web_search_query_count": 2,
            "image_search_query_count": 1, "search_query_count": 3})"));
}

} // namespace
