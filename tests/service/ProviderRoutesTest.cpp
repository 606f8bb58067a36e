#include "ServiceFixture.h"

#include "backend/GeminiContextTurnClient.h"
#include "backend/ProjectIntakeClient.h"
#include "backend/ProjectPlanClient.h"
#include "backend/WorkingSessionSummaryClient.h"
#include "live/providers/OpenAIRealtimeWebSearchClient.h"
#include "support/SentMessages.h"
#include "support/WrittenLog.h"

using namespace std::chrono_literals;

namespace {

using Provider = ProviderKey::Provider;

const auto English = GeminiResolvedResponseLanguage::English;

// The service with a key, and the provider that the key is for. It answers in its own form with
// what the test wants the model to say.
class ProviderRoutesTest : public testing::TestWithParam<Provider> {
protected:
    ProviderRoutesTest()
    {
        provider.route("POST", "/*", [this](const ServiceRequest& request) {
            asked.push_back(request);
            keepSentMessage(request.path, request.json());
            if (const int status = refusedWith(request))
                return ServiceReply::json({{"error", {{"message", toJson(reason)}}}}, status);
            return ServiceReply::json(isGemini ? geminiReply() : openAIReply());
        });
    }

    Json geminiReply() const
    {
        const Json thought{{"text", "Let me see"}, {"thought", true}};
        Json report{{"webSearchQueries", Json::array({"bread"})}};
        if (hasCited)
            report.update(
                {{"groundingChunks",
                     Json::array({{{"web", {{"uri", "https://only.read"}}}},
                         {{"web", {{"uri", "https://a.example/1"}, {"title", "a.example"}}}}})},
                    {"groundingSupports",
                        Json::array({{{"segment", {{"text", "It rises twice."}}},
                            {"groundingChunkIndices", Json::array({1})}}})}});
        Json candidate{{"content",
            {{"role", "model"}, {"parts", Json::array({thought, {{"text", toJson(said)}}})}}}};
        if (hasSearched) candidate["groundingMetadata"] = report;
        return {{"candidates", Json::array({candidate})}};
    }
    Json openAIReply() const
    {
        Json part{{"type", "output_text"}, {"text", toJson(said)}, {"annotations", Json::array()}};
        Json output = Json::array({{{"type", "reasoning"}, {"summary", Json::array()}}});
        if (!commentary.isEmpty())
            output.push_back({{"type", "message"}, {"phase", "commentary"},
                {"content",
                    Json::array({{{"type", "output_text"}, {"text", toJson(commentary)}}})}});
        if (hasSearched) {
            const Json source = hasCited ? Json{{"type", "url"}, {"url", "https://only.read"}}
                                         : Json{{"type", "api"}, {"name", "oai-weather"}};
            output.push_back({{"type", "web_search_call"},
                {"action",
                    {{"type", "search"}, {"queries", Json::array({"bread"})},
                        {"sources", Json::array({source})}}}});
        }
        if (hasSearched && hasCited)
            part["annotations"].push_back({{"type", "url_citation"}, {"title", "a.example"},
                {"url", "https://a.example/1"}, {"start_index", 15}, {"end_index", 20}});
        output.push_back(
            {{"type", "message"}, {"phase", "final_answer"}, {"content", Json::array({part})}});
        return {{"status", "completed"}, {"output", output}};
    }

    template <typename Ask>
    std::string failureOf(Ask ask)
    {
        try {
            runTask(ask);
        } catch (const BackendError& error) {
            return std::to_string(error.statusCode.value_or(0)) + " "
                + error.serverErrorCode.value_or("-").toStdString() + " "
                + error.upstreamErrorMessage.value_or("-").toStdString();
        }
        return "no failure";
    }
    Task<GeminiContextTurnResult> askAboutScreen(std::stop_token stop)
    {
        return GeminiContextTurnClient(backend).requestTurn(
            {.text = "What is this?", .imageData = "jpeg"}, {}, token, stop);
    }
    ProjectPlanResult plan(ProjectPlanRequestKind kind)
    {
        const ProjectPlanClient client(backend);
        const HttpRequest request = client.makeRequest(
            {.goal = "bake bread", .background = "none", .requestKind = kind}, token);
        return runTask([&](std::stop_token stop) { return client.requestPlan(request, {}, stop); });
    }

    const bool isGemini = GetParam() == Provider::Gemini;
    HttpService provider;
    const QUrl providerURL{QString("http://127.0.0.1:%1").arg(provider.listen(0))};
    std::vector<ServiceRequest> asked;
    QString said;
    QString commentary; // GPT's before it
    bool hasSearched = false;
    bool hasCited = true; // what it has found, and not only read
    QString reason = "No credit";
    std::function<int(const ServiceRequest&)> refusedWith = [](const auto&) { return 0; };

    Service service{":memory:", ProviderKey{GetParam(), providerURL, "key"}};
    const QUrl address{QString("http://127.0.0.1:%1").arg(service.listen(0))};
    HttpClient http;
    Settings settings;
    const QuillfernClientContext context{settings};
    const Backend backend{QUrl(address.toString() + "/functions/v1/quillfern-api"), http, context};
    const QString token = textOf(service.signIn().newSession("ada@example.org"), "access_token");
};

INSTANTIATE_TEST_SUITE_P(
    Providers, ProviderRoutesTest, testing::Values(Provider::Gemini, Provider::OpenAI));

const char* const planAnswer = R"({"clarifying_questions":[],"context_patch":null,
    "plan_patch":{"title_text":"Bread","active_step_id":"mix","steps":[
        {"id":"mix","label_text":"Mix the dough","detail_text":null,"status":"active"}]},
    "session_template":{"name":"Bread","category":"Personal","summary":"s",
        "sessionInstructions":"Mix."}})";

TEST_P(ProviderRoutesTest, TheProviderSeesTheScreenAndTheWork)
{
    said = R"({"screen_analysis":{"answer_text":"An editor","detail_text":"","confidence":"high"},
        "context_patch":null,"plan_patch":null})";
    const auto turn = runTask([this](std::stop_token stop) { return askAboutScreen(stop); });
    EXPECT_EQ(turn.screenAnalysisResult.answerText, "An editor");
    EXPECT_NE(turn.screenAnalysisResult.model, "unknown");
    EXPECT_FALSE(turn.planPatch);

    ASSERT_EQ(asked.size(), 1);
    const ServiceRequest& request = asked.front();
    EXPECT_EQ(request.header(isGemini ? "x-goog-api-key" : "Authorization"),
        isGemini ? "key" : "Bearer key");
    EXPECT_TRUE(request.body.contains("What is this?"));
    EXPECT_TRUE(request.body.contains("Today is ")) << "for all routes";
    EXPECT_TRUE(request.body.contains("working_context"));
    EXPECT_TRUE(request.body.contains("Forgotten after a few questions"));
    EXPECT_TRUE(request.body.contains(QByteArray("jpeg").toBase64()));
    EXPECT_FALSE(request.body.contains("client_instance_id"));
    if (!isGemini) EXPECT_EQ(request.json()["store"], false) << "nor does it stay there";
}

TEST_P(ProviderRoutesTest, PlansWithTheSourcesOfItsSearch)
{
    using enum ProjectPlanRequestKind;
    hasSearched = true;
    said = planAnswer;
    const auto working = std::get<ProjectPlanWorkingPlan>(plan(Plan));
    EXPECT_EQ(working.planPatch.steps.front().labelText, "Mix the dough");
    for (const char* rule : {"A new plan has four to nine steps", "give all its steps again"})
        EXPECT_TRUE(asked.back().body.contains(rule)) << rule;
    for (const char* picture : {"inlineData", "input_image"})
        EXPECT_FALSE(asked.back().body.contains(picture)) << "an empty one is refused";
    EXPECT_EQ(working.verification->searchedTopics, QStringList("bread"));
    ASSERT_EQ(working.verification->sources.size(), 1);
    EXPECT_EQ(working.verification->sources.front().url, "https://a.example/1");

    const auto guided = std::get<ProjectPlanGuidedProject>(plan(GuidedProject));
    const auto& project = guided.sessionTemplate;
    EXPECT_EQ(project.validated(project.slug, 12000).name, "Bread");

    said = R"({"answer_text":"Wait","detail_text":"Long","context_patch":null})";
    EXPECT_EQ(std::get<ProjectPlanAnswer>(plan(Answer)).answerText, "Wait");

    said = R"({"clarifying_questions":[],"challenge":{"title":"Bake","totalDays":7,"milestones":[
        {"milestoneNumber":1,"title":"One","summary":"s","dayStart":1,"dayEnd":7,
         "checkpoints":[]}]}})";
    EXPECT_EQ(std::get<ProjectPlanChallenge>(plan(Challenge)).challenge.title, "Bake");
    Json longer = parseJson(said.toUtf8());
    const Json week = longer["challenge"]["milestones"][0];
    for (int number = 2; number <= 16; ++number) {
        longer["challenge"]["milestones"].push_back(week);
        longer["challenge"]["milestones"].back()["milestoneNumber"] = number;
    }
    said = QString::fromStdString(longer.dump());
    EXPECT_THROW(plan(Challenge), ProjectPlanClientError) << "its last weeks would be lost";

    said = R"({"clarifying_questions":[{"id":"a","question":"Which?"}],"plan_patch":null,
        "context_patch":null})";
    EXPECT_EQ(std::get<ProjectPlanClarification>(plan(Plan)).questions.size(), 1);
}

TEST_P(ProviderRoutesTest, FindsTheAnswerInWhatTheModelPutsAroundIt)
{
    const auto answer = [this] {
        return std::get<ProjectPlanAnswer>(plan(ProjectPlanRequestKind::Answer)).answerText;
    };
    const QString object = R"({"answer_text":"Bake {it}","detail_text":"","context_patch":null})";
    for (const char* form : {"%1", "```json\n%1\n```", "Here is the JSON:\n%1",
             "%1\n\nAnything else?", "%1\n\n%1", "%1\nSources: {a}"}) {
        said = QString(form).arg(object);
        EXPECT_EQ(answer(), "Bake {it}") << form;
    }
    if (!isGemini) {
        said = object;
        for (const QString& before :
            {QString("I'll look it up."), QString(object).remove("Bake ")}) {
            commentary = before;
            EXPECT_EQ(answer(), "Bake {it}");
        }
        for (const auto& [words, shown] :
            std::vector<std::pair<QString, QString>>{
                {"it} \uE200cite\uE202turn0search1\uE202turn0search2\uE201, twice \uE200cite\uE201",
                    "it}, twice"},
                {"it} ([a.org](https://a.org/en?utm_source=openai)), twice", "it}, twice"},
                {"it} ([a](https://a/b_(c)?utm_source=openai), [d](http://d?utm_source=openai)).",
                    "it}."},
                {"it} as [they say](https://a.org/?b&utm_source=openai) (twice)",
                    "it} as they say (twice)"},
                {"it} ([a.org](https://www.a.org/en), [d.org](https://d.org)).", "it}."},
                {"it} ([form](https://a.org))", "it} ([form](https://a.org))"}}) {
            said = QString(object).replace("it}", words);
            EXPECT_EQ(answer(), "Bake {" + shown);
        }
    }
    for (const char* refusal : {"I can't do that. Write {} yourself.", "{\"answer_text\":\" \"}"}) {
        said = refusal;
        EXPECT_THROW(answer(), ProjectPlanClientError) << refusal;
    }
}

TEST_P(ProviderRoutesTest, AsksAndSumsUp)
{
    said = R"({"updated_slots":{"goal":"bread","starting_point":null,"time":null,
        "constraints":null},"resolved_project":null,"assistant_message":"Which?",
        "suggested_chips":[{"title":"Rye","text":"Rye bread"}],"ready":false})";
    const auto turn = runTask([this](std::stop_token stop) {
        return ProjectIntakeClient(backend).sendProjectIntakeTurn(
            {{ProjectIntakeTurn::Role::User, "Bread"}}, {}, false, token, English, stop);
    });
    EXPECT_EQ(turn.assistantMessage, "Which?");

    said = R"({"titleText":"Bread","summaryText":"You baked.","completedItems":["Mix"],
        "decisions":[],"blockers":[],"nextSteps":[],"memoryUpdate":null,"profileFacts":[
        {"kind":"identity","key":"Role","value":"baker","confidence":0.8}]})";
    const auto summary = runTask([this](std::stop_token stop) {
        return WorkingSessionSummaryClient(backend).summarize({}, token, stop);
    });
    EXPECT_EQ(summary.summaryText, "You baked.");
    EXPECT_EQ(summary.profileFacts.front().id, "role");
    EXPECT_TRUE(asked.back().body.contains("remotion-deps-installed")) << "or it names none";
}

TEST_P(ProviderRoutesTest, KnowsThePersonExceptWhereItSearchesTheWeb)
{
    const auto fact = [](const QString& value, double confidence) {
        return UserProfileFact{
            .id = value, .key = "Food", .value = value, .confidence = confidence};
    };
    const QuillfernUserProfileSnapshot profile{
        .facts = {fact("no milk", 0.4), fact("no rye", 0.3)}};
    const auto ask = [&](const char* route, const Json& body) {
        const HttpReply reply = runTask([&](std::stop_token stop) {
            return http.send(backend.request(route, token, body), stop);
        });
        return reply.status;
    };
    const auto tellsOfPerson = [&](const char* route, const char* resultKind = "") {
        ask(route,
            {{"prompt", "a"}, {"goal", "a"}, {"background", "a"}, {"query", "a"},
                {"result_kind", resultKind}});
        const QByteArray& body = asked.back().body;
        EXPECT_FALSE(body.contains("no rye"));
        EXPECT_EQ(body.contains("no milk"), body.contains("what they say now counts more"));
        return body.contains("no milk");
    };
    EXPECT_FALSE(tellsOfPerson("context-turn")) << "nothing is known yet";
    EXPECT_EQ(ask("user-profile/sync", {{"profile", toJson(profile)}}), 200);
    for (const char* route : {"context-turn", "project-intake", "working-session-summary"})
        EXPECT_TRUE(tellsOfPerson(route)) << route;
    for (const char* kind : {"answer", "plan", "guided_project", "challenge"})
        EXPECT_TRUE(tellsOfPerson("project-plan", kind)) << kind;
    EXPECT_FALSE(tellsOfPerson("live-web-search"));

    Json later = toJson(profile);
    later["facts"][1]["kind"] = "of a later version";
    ask("user-profile/sync", {{"profile", later}});
    asked.clear();
    ask("context-turn", {{"prompt", "a"}});
    EXPECT_FALSE(asked.empty()) << "the question is answered without them";
}

TEST_P(ProviderRoutesTest, FindsOnlyWhatTheSearchReports)
{
    const LiveService live{
        backend, [this](std::stop_token) -> Task<std::optional<QString>> { co_return token; }};
    const auto search = [&] {
        return runTask([&](std::stop_token stop) {
            return OpenAIRealtimeWebSearchClient(live).search({.query = "bread"}, "id", "m", stop);
        }).results;
    };
    said = "It rises twice. https://made-up.example";
    EXPECT_TRUE(search().empty());
    hasSearched = true;
    const auto found = search();
    ASSERT_EQ(found.size(), 1);
    EXPECT_EQ(found.front().title, "a.example");
    EXPECT_EQ(found.front().highlights, QStringList(said)) << "not only what is cited";
    hasCited = false;
    const auto answered = search(); // such as the weather
    ASSERT_EQ(answered.size(), 1);
    EXPECT_EQ(answered.front().highlights, QStringList(said));
    hasCited = true;
    if (isGemini) return;
    said = "No.\n- It rises \uE200c\uE201 twice.\n\nbake --twice";
    EXPECT_EQ(search().front().highlights, QStringList("No.\n- It rises twice.\n\nbake --twice"));
}

TEST_P(ProviderRoutesTest, GivesItsOwnErrorInsteadOfAMadeUpAnswer)
{
    const auto ask = [this](std::stop_token stop) { return askAboutScreen(stop); };
    for (const char* unusable : {"", "no JSON", R"({"screen_analysis":{"answer_text":5}})"}) {
        said = unusable;
        EXPECT_TRUE(failureOf(ask).starts_with("502 invalid_structured_output")) << unusable;
    }
    const auto askBefore = [this](std::stop_token stop) {
        return ProjectIntakeClient(backend).sendProjectIntakeTurn(
            {}, {}, false, token, English, stop);
    };
    for (const auto& [status, code] :
        {std::pair(500, "gemini_upstream"), {403, "provider_refused"}, {429, "provider_refused"}}) {
        refusedWith = [status](const auto&) { return status; };
        const std::string failure = std::string("502 ") + code + " No credit";
        EXPECT_EQ(failureOf(ask), failure);
        EXPECT_EQ(failureOf(askBefore), failure);
        try {
            plan(ProjectPlanRequestKind::Plan); // told in a stream
            ADD_FAILURE();
        } catch (const ProjectPlanClientError& error) {
            EXPECT_EQ(error.serverErrorCode, code);
            EXPECT_EQ(error.upstreamErrorMessage, "No credit");
            EXPECT_EQ(error.upstreamStatusCode, status);
        }
    }
    reason = "Consumer 'api_key:key' has been suspended."; // so Google names it
    EXPECT_EQ(failureOf(ask), "502 provider_refused Consumer 'api_key' has been suspended.");
}

TEST_P(ProviderRoutesTest, GetsAnAnswerFromWhatAGeminiKeyMayUse)
{
    if (!isGemini) return;
    struct Case {
        int search; // the status that refuses it
        std::map<QString, int> models; // likewise
        QString asked;
    };
    const auto modelOf = [](const ServiceRequest& request) {
        return request.path.section('/', -1).section(':', 0, 0);
    };
    const QString first = "gemini-3.6-flash", newest = "gemini-flash-latest",
                  smallest = "gemini-flash-lite-latest", searches = " searches, ";
    for (const auto& [search, models, expected] : std::vector<Case>{{0, {}, first + searches},
             {429, {}, first + searches + first + ", "}, {400, {}, first + searches + first + ", "},
             {0, {{first, 404}}, first + searches + smallest + searches},
             {0, {{first, 503}, {smallest, 503}},
                 first + searches + smallest + searches + newest + searches},
             {429, {{first, 429}}, first + searches + first + ", " + smallest + ", "},
             {0, {{first, 401}}, first + searches}}) {
        asked.clear();
        said = planAnswer;
        refusedWith = [&](const ServiceRequest& request) {
            const auto model = models.find(modelOf(request));
            if (search && request.json().contains("tools")) return search;
            return model == models.end() ? 0 : model->second;
        };
        QString model = "none";
        try {
            model = std::get<ProjectPlanWorkingPlan>(plan(ProjectPlanRequestKind::Plan)).model;
        } catch (const ProjectPlanClientError& error) {
            EXPECT_EQ(error.upstreamStatusCode, 401);
        }
        QString requests;
        for (const ServiceRequest& request : asked) {
            const bool isSearching = request.json().contains("tools");
            EXPECT_EQ(request.json().contains("toolConfig"), isSearching);
            EXPECT_EQ(request.body.contains("You can't search the web now"), !isSearching);
            requests += modelOf(request) + (isSearching ? searches : ", ");
        }
        EXPECT_EQ(requests, expected);
        if (model != "none") EXPECT_EQ(model, modelOf(asked.back()));
    }
}

TEST_P(ProviderRoutesTest, AsksTheNextGPTWhereItsOwnIsGone)
{
    if (isGemini) return;
    said = planAnswer;
    refusedWith = [](const ServiceRequest& request) {
        return request.json()["model"] == "gpt-5.4" ? 404 : 0;
    };
    const WrittenLog log;
    EXPECT_EQ(std::get<ProjectPlanWorkingPlan>(plan(ProjectPlanRequestKind::Plan)).model,
        "gpt-5.6-terra");
    EXPECT_EQ(log.count("gpt-5.4 doesn't answer, so gpt-5.6-terra is asked"), 1);
}

TEST_P(ProviderRoutesTest, AllItsModelsTogetherHaveOneTimeLimit)
{
    if (!isGemini) return;
    ManualClock clock(QDateTime::currentDateTimeUtc());
    refusedWith = [&clock](const auto&) {
        clock.advance(20s);
        return 503;
    };
    AnswerProvider models({GetParam(), providerURL, "key"}, clock);
    try {
        runTask([&](std::stop_token stop) { return models.ask({.timeLimit = 30s}, stop); });
        ADD_FAILURE();
    } catch (const ProviderFailure& failure) {
        EXPECT_EQ(failure.kind, ProviderFailure::Kind::Late);
    }
    EXPECT_EQ(asked.size(), 2);
}

TEST_P(ProviderRoutesTest, AsksAgainWhenTheConnectionIsLost)
{
    said = planAnswer;
    provider.addRule({.path = isGemini ? ":generateContent" : "responses", .cutAfterBytes = 0});
    EXPECT_NO_THROW(plan(ProjectPlanRequestKind::Plan));
    ASSERT_GE(asked.size(), 2);
    EXPECT_EQ(asked[1].body, asked[0].body);
}

TEST_P(ProviderRoutesTest, StrangersSpendNoMoney)
{
    for (const char* route : {"context-turn", "project-plan", "project-intake", "live-web-search",
             "working-session-summary"}) {
        const Json body{{"prompt", "a"}, {"goal", "a"}, {"background", "a"}, {"query", "a"},
            {"result_kind", "plan"}};
        const HttpReply reply = runTask([&](std::stop_token stop) {
            return http.send(backend.request(route, "made-up", body), stop);
        });
        EXPECT_EQ(reply.status, 401) << route;
    }
    EXPECT_TRUE(asked.empty());
}

}
