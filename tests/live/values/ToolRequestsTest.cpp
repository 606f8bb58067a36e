#include "live/values/DeepThinking.h"
#include "live/values/GeminiQuillfernDirective.h"
#include "live/values/QuickActions.h"
#include "live/values/ScreenAnalysis.h"
#include "live/values/TodoPlan.h"

#include <gtest/gtest.h>

namespace {

QString repeated(const char* text, int count) { return QString::fromUtf8(text).repeated(count); }

TEST(TodoPlan, ReadsAndSummarisesAPlan)
{
    const auto directive = GeminiLiveTodoPlanDirective::fromArguments(Json::parse(R"({
        "titleText": " AI video\nplan ", "activeTaskID": "script", "tasks": [
            {"id": "choose-tool", "labelText": "Choose a tool", "status": "done"},
            {"id": "script", "labelText": "Draft the script", "detailText": "One page",
                "status": "active"}]})"));
    ASSERT_TRUE(directive && directive->plan);
    EXPECT_FALSE(directive->shouldHidePlan);
    EXPECT_EQ(directive->plan->summaryText(),
        "AI video plan\n"
        "1. id=choose-tool [done] Choose a tool\n"
        "2. id=script [active current] Draft the script - One page");
}

TEST(TodoPlan, KeepsTasksOfACarelessModel)
{
    const auto directive = GeminiLiveTodoPlanDirective::fromArguments(Json::parse(R"({"tasks": [
        {"label": "Install", "detail": "From the site", "status": " Done "},
        {"id": "a", "labelText": "  "},
        {"id": "step-1", "labelText": "Own id", "status": "started"},
        {"id": "step-1", "labelText": "Repeated id", "status": "skipped"},
        {"id": 7, "labelText": "No id", "status": "blocked"}]})"));
    ASSERT_TRUE(directive && directive->plan);
    EXPECT_EQ(directive->plan->titleText, "Current plan");
    using enum GeminiLiveTodoTaskStatus;
    const std::vector<GeminiLiveTodoTask> expected = {{"step-2", "Install", "From the site", Done},
        {"step-1", "Own id", {}, Pending}, {"step-3", "Repeated id", {}, Skipped},
        {"step-4", "No id", {}, Blocked}};
    EXPECT_EQ(directive->plan->tasks, expected);
}

TEST(TodoPlan, HidesOrRefuses)
{
    const Json task = {{"id", "a"}, {"labelText", "A"}, {"status", "pending"}};
    const GeminiLiveTodoPlanDirective hiding{.plan = {}, .shouldHidePlan = true};
    EXPECT_EQ(GeminiLiveTodoPlanDirective::fromArguments(
                  {{"hidePlan", "yes"}, {"tasks", Json::array({task})}}),
        hiding);
    for (const Json& tasks : {Json(), Json::array(), task, Json::array({task, "text"}),
             Json::array({Json{{"id", "a"}}})})
        EXPECT_FALSE(GeminiLiveTodoPlanDirective::fromArguments({{"tasks", tasks}})) << tasks;
}

TEST(TodoPlan, TakesTheNineThatTellHowFarALongPlanIs)
{
    const struct {
        int done;
        const char* active;
        const char* first;
    } cases[] = {{0, "1", "1"}, {8, "9", "1"}, {9, "10", "2"}, {9, nullptr, "2"}, {11, "12", "4"},
        {12, nullptr, "4"}, {0, "10", "2"}, {3, "1", "1"}};
    for (const auto& [done, active, first] : cases) {
        Json tasks = Json::array();
        for (int number = 1; number <= 12; ++number)
            tasks.push_back({{"id", std::to_string(number)}, {"labelText", "Step"},
                {"status", number <= done ? "done" : "pending"}});
        Json arguments{{"tasks", tasks}};
        if (active) arguments["activeTaskID"] = active;
        const auto plan = *GeminiLiveTodoPlanDirective::fromArguments(arguments)->plan;
        EXPECT_EQ(plan.tasks.size(), 9) << done;
        EXPECT_EQ(plan.tasks.front().id, first) << done;
    }
}

TEST(GuideDirective, TrimsAndCutsItsTexts)
{
    const auto directive = GeminiQuillfernDirective::fromArguments({{"titleText", "  Next  "},
        {"bodyText", toJson(repeated("é", 181))}, {"linkTitleText", " "}, {"linkTitle", "Open"},
        {"url", "https://example.org"}, {"copyText", " ls\n  cd "}});
    EXPECT_EQ(directive,
        (GeminiQuillfernDirective{.titleText = "Next",
            .bodyText = repeated("é", 180),
            .linkTitleText = "Open",
            .linkURLText = "https://example.org",
            .copyableTitleText = {},
            .copyableText = "ls\n  cd",
            .shouldShowPanel = true}));
}

TEST(GuideDirective, TakesLettersAndTheirLinksWhole)
{
    const QString letter = QString("Dear Ann, ").repeated(1500);
    const QString link = "https://mail.example/?body=" + QString("a%20").repeated(1900);
    const auto card = GeminiQuillfernDirective::fromArguments(
        {{"copyableText", toJson(letter)}, {"linkURL", toJson(link)}});
    EXPECT_EQ(card->copyableText, letter.trimmed());
    EXPECT_EQ(card->linkURLText, link);
}

TEST(GuideDirective, MendsAddressesAndCode)
{
    for (const auto& [written, read] : {std::pair("nodejs.org/en", "http://nodejs.org/en"),
             {"localhost:3000", "http://localhost:3000"}, {"https://a.b/?c=d", "https://a.b/?c=d"},
             {"mailto:ada@example.org", "mailto:ada@example.org"}, {"the menu", "the menu"}})
        EXPECT_EQ(GeminiQuillfernDirective::fromArguments({{"linkURL", written}})->linkURLText,
            QString(read));
    for (const auto& [written, read] : {std::pair("```bash\ncd a\n  ls\n```", "cd a\n  ls"),
             {"```\nls\n```", "ls"}, {"```npm install```", "npm install"},
             {"```\na\n```\nor\n```\nb\n```", "```\na\n```\nor\n```\nb\n```"},
             {"echo ```", "echo ```"}})
        EXPECT_EQ(GeminiQuillfernDirective::fromArguments({{"copyText", written}})->copyableText,
            QString(read));
}

TEST(GuideDirective, DecidesWhetherToShow)
{
    struct Case {
        const char* arguments;
        bool shows;
        bool hides;
    };
    for (const Case& c : {Case{R"({"titleText": "T"})", true, false},
             {R"({"url": "u"})", true, false}, {R"({"linkTitle": "no link"})", false, false},
             {R"({"titleText": "T", "showPanel": "no"})", false, false},
             {R"({"titleText": "T", "showPanel": "maybe"})", true, false},
             {R"({"showPanel": 1})", true, false},
             {R"({"titleText": "T", "showPanel": true, "hidePanel": "yes"})", false, true},
             {R"({"titleText": 5})", false, false}, {"[]", false, false}}) {
        const auto directive = GeminiQuillfernDirective::fromArguments(Json::parse(c.arguments));
        EXPECT_EQ(directive.has_value(), c.shows || c.hides) << c.arguments;
        if (!directive) continue;
        EXPECT_EQ(directive->shouldShowPanel, c.shows) << c.arguments;
        EXPECT_EQ(directive->shouldHidePanel, c.hides) << c.arguments;
    }
    EXPECT_FALSE(GeminiQuillfernDirective{.titleText = ""}.hasVisibleContent());
    EXPECT_TRUE(GeminiQuillfernDirective{.linkTitleText = "Open"}.hasVisibleContent());
}

// The ids and labels of the actions, or "hide" or "none".
std::string quickActions(const char* arguments)
{
    const auto directive =
        GeminiLiveAdaptiveBarQuickActionsDirective::quickActionsDirectiveFromArguments(
            Json::parse(arguments));
    if (!directive) return "none";
    if (directive->shouldHideActions) return directive->actions.empty() ? "hide" : "both";
    QStringList texts;
    for (const auto& action : directive->actions)
        texts += nameOf(action.id) + "=" + action.labelText;
    return texts.join(", ").toStdString();
}

TEST(QuickActions, UnderstandsWhatModelsSend)
{
    const std::vector<std::pair<const char*, const char*>> cases = {
        {R"({"actions": [{"id": "Explain_This"},
            {"actionId": "what’s best practice", "label": "  Best   way "}]})",
            "explain=Explain this, bestPractice=Best way"},
        {R"({"actions": [{"id": "next"}, {"id": "why"}, {"id": "options"}, {"id": "retry"}]})",
            "next=Next, explainWhy=Explain why, giveOptions=Give options"},
        {R"({"actions": [{"id": "summary"}, {"id": "recap", "label": "Again"}]})",
            "summarize=Summarize"},
        {R"({"actions": [{"id": " ", "actionID": "learnMore", "labelText": 3, "title": "x"}]})",
            "learnMore=3"},
        {R"({"actions": [{"id": "try again", "label": "123456789012345678901234567890"}]})",
            "retry=123456789012345678"},
        {R"({"actions": [{"id": "continue-please"}, {"id": 1}, {"id": true}, {}]})", "none"},
        {R"({"actions": [{"id": "next"}, "retry"]})", "none"},
        {R"({"actions": {"id": "next"}})", "none"},
        {R"({"hideActions": "yes", "actions": [{"id": "next"}]})", "hide"},
        {R"({"hideActions": "later", "clearActions": 1})", "hide"},
        {R"({"hideActions": false, "clearActions": true, "actions": [{"id": "next"}]})",
            "next=Next"},
        {"null", "none"},
    };
    for (const auto& [arguments, expected] : cases)
        EXPECT_EQ(quickActions(arguments), expected) << arguments;
}

TEST(ScreenAnalysis, TakesTheQuestionAndItsFocus)
{
    const auto request = GeminiLiveDeepScreenAnalysisRequest::fromArguments(
        {{"question", " \n"}, {"questionText", " What\n is  this? "}, {"focus", " the  log "}});
    ASSERT_TRUE(request);
    EXPECT_FALSE(request->id.isNull());
    EXPECT_EQ(request->questionText, "What is this?");
    EXPECT_EQ(request->analysisPromptText(), "What is this?\n\nFocus hint: the log");

    const auto unfocused = GeminiLiveDeepScreenAnalysisRequest::fromArguments(
        {{"question", "What?"}, {"focus", "  "}});
    EXPECT_EQ(unfocused->focusText, std::nullopt);
    EXPECT_EQ(unfocused->analysisPromptText(), "What?");

    EXPECT_FALSE(GeminiLiveDeepScreenAnalysisRequest::fromArguments({{"question", 5}}));
}

TEST(ScreenAnalysis, CutsLongTexts)
{
    const auto request = GeminiLiveDeepScreenAnalysisRequest::fromArguments(
        {{"question", toJson(repeated("é", 5000))}, {"focus", toJson(repeated("a ", 100))}});
    EXPECT_EQ(request->questionText, repeated("é", 4000));
    EXPECT_EQ(request->focusText, repeated("a ", 60).trimmed());
    EXPECT_EQ(request->analysisPromptText(), request->questionText);
    EXPECT_EQ(normalizedQuestion(" a  b\n"), "a  b");
}

TEST(ScreenAnalysis, IsAccurateOnlyWhenAsked)
{
    for (const auto& [profile, isResponsive] : std::vector<std::pair<const char*, bool>>{
             {" Accurate ", false}, {"responsive", true}, {"", true}, {"exact", true}}) {
        QProcessEnvironment environment;
        environment.insert("GEMINI_LIVE_DEEP_SCREEN_ANALYSIS_PROFILE", profile);
        EXPECT_EQ(geminiLiveDeepScreenAnalysisUsesResponsiveProfile(environment), isResponsive);
    }
    EXPECT_TRUE(geminiLiveDeepScreenAnalysisUsesResponsiveProfile(QProcessEnvironment()));
}

TEST(DeepThinking, TakesTheRequest)
{
    const auto request = GeminiLiveDeepThinkingRequest::fromArguments(
        {{"question", 1}, {"goal", " Compare \n both "}, {"prompt", "unused"},
            {"context", " first  line\r\nsecond "}, {"intent", "research"}},
        GeminiLiveDeepThinkingIntent::Plan, repeated("t", 81));
    ASSERT_TRUE(request);
    EXPECT_EQ(request->questionText, "Compare both");
    EXPECT_EQ(request->backgroundText, "first  line\nsecond");
    EXPECT_EQ(request->intent, GeminiLiveDeepThinkingIntent::Plan);
    EXPECT_EQ(request->sourceToolName, repeated("t", 80));

    // The first text ends the search, even an empty one.
    EXPECT_FALSE(GeminiLiveDeepThinkingRequest::fromArguments(
        {{"question", ""}, {"goal", "Real"}}, std::nullopt, "think_in_detail"));
    const auto bare = GeminiLiveDeepThinkingRequest::fromArguments(
        {{"question", "Q"}, {"background", " "}, {"context", "unused"}}, std::nullopt, "");
    EXPECT_EQ(bare->backgroundText, std::nullopt);
}

TEST(DeepThinking, MeansAChangeWhereItNamesAPlan)
{
    using Purpose = std::optional<PlanPurpose>;
    for (auto [arguments, purpose] : {std::pair<Json, Purpose>(Json::object(), std::nullopt),
             {{{"plan", "Trip to Vienna"}}, PlanPurpose::Change}, {{{"plan", " "}}, std::nullopt},
             {{{"plan", "Trip to Vienna"}, {"planAction", "create"}}, PlanPurpose::New}}) {
        arguments["question"] = "Q";
        const auto request = *GeminiLiveDeepThinkingRequest::fromArguments(arguments, {}, "t");
        EXPECT_EQ(request.planPurpose, purpose) << arguments;
        EXPECT_EQ(request.planTitle.has_value(), purpose == PlanPurpose::Change) << arguments;
    }
}

TEST(DeepThinking, ReadsTheIntent)
{
    using enum GeminiLiveDeepThinkingIntent;
    const std::vector<std::pair<Json, GeminiLiveDeepThinkingIntent>> cases = {
        {{{"intent", "ROOT-cause"}}, Debug}, {{{"intent", " root cause "}}, Debug},
        {{{"outputMode", "fact check"}}, Research}, {{{"output_mode", "tradeoffs"}}, Compare},
        {{{"intent", "pros and cons"}}, Answer}, {{{"intent", 3}, {"outputMode", "todo"}}, Plan},
        {{{"intent", "unknown"}, {"outputMode", "debug"}}, Answer}, {Json::object(), Answer}};
    for (auto [arguments, intent] : cases) {
        arguments["question"] = "Q";
        EXPECT_EQ(
            GeminiLiveDeepThinkingRequest::fromArguments(arguments, std::nullopt, "t")->intent,
            intent)
            << arguments;
    }
}

} // namespace
