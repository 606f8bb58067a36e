#include "ProviderRoutes.h"

#include "Topics.h"

#include "backend/GeminiContextTurnClient.h"
#include "backend/ProjectIntakeClient.h"
#include "base/Dates.h"
#include "base/JsonText.h"
#include "challenges/ChallengeMilestoneDirective.h"
#include "live/values/WordsOfOthers.h"
#include "memory/GeminiLiveSessionSummary.h"
#include "memory/QuillfernUserProfileSnapshot.h"

using namespace std::chrono_literals;
using Effort = ProviderQuestion::Effort;

// How a provider answers one kind of request.
struct ProviderRoute {
    const char* path;
    const char* resultKind; // of a project plan; null for the other routes
    std::vector<const char*> required; // texts without which a request is refused
    const char* instructions;
    Json schema;
    bool searchesWeb;
    Effort effort;
    std::chrono::seconds timeLimit; // less than the program waits
    const char* failureCode; // as the program knows it
    const char* failureText;
    // Makes the route's reply of the answer. Throws a JsonError where it can't be used.
    Json (*reply)(const ProviderAnswer& answer, const Json& request, const QDateTime& now);
};

namespace {

// Schemas in the form that both providers take: every member is required, and may be null where it
// may be missing.

const Json text{{"type", "string"}};
const Json number{{"type", "number"}};
const Json integer{{"type", "integer"}};

Json listOf(const Json& items) { return {{"type", "array"}, {"items", items}}; }
Json orNull(const Json& schema) { return {{"anyOf", Json::array({schema, {{"type", "null"}}})}}; }
Json oneOf(const std::vector<const char*>& words) { return {{"type", "string"}, {"enum", words}}; }

template <typename Enumeration>
Json nameIn()
{
    std::vector<const char*> words;
    for (const auto& name : namesOf<Enumeration>) words.push_back(name.text);
    return oneOf(words);
}

Json object(const std::vector<std::pair<const char*, Json>>& members)
{
    Json schema{{"type", "object"}, {"properties", Json::object()}, {"required", Json::array()},
        {"additionalProperties", false}};
    for (const auto& [name, member] : members) {
        schema["properties"][name] = member;
        schema["required"].push_back(name);
    }
    return schema;
}

const Json stepLabel{
    {"type", "string"}, {"description", "One line of less than 100 characters, without commands."}};
const Json stepDetail{{"type", "string"},
    {"description", "One line of less than 600 characters. Commands are joined with &&."}};
const Json step = object({{"id", text}, {"label_text", stepLabel},
    {"detail_text", orNull(stepDetail)}, {"status", nameIn<GeminiLiveTodoTaskStatus>()}});
const Json wholeSummary{{"type", "string"},
    {"description",
        "Takes the place of all that was known of the project: what comes next, what blocks, what "
        "was decided. Null where the old summary still holds."}};
const Json passingEvents{{"type", "array"}, {"items", text},
    {"description",
        "Forgotten after a few questions: what has to stay known belongs into summary_text, in "
        "front of what stands there."}};
const Json contextPatch =
    object({{"summary_text", orNull(wholeSummary)}, {"recent_events", passingEvents}});
const Json changedPlan =
    object({{"action", nameIn<QuillfernWorkingPlanPatchAction>()}, {"title_text", orNull(text)},
        {"active_step_id", orNull(text)}, {"steps", listOf(step)}, {"updated_steps", listOf(step)},
        {"inserted_steps", listOf(object({{"step", step}, {"after_step_id", orNull(text)}}))},
        {"removed_step_ids", listOf(text)}});
const Json newPlan =
    object({{"title_text", text}, {"active_step_id", text}, {"steps", listOf(step)}});
const Json factKey{{"type", "string"},
    {"description",
        "Names one thing, such as 'Allergy to nuts': a later fact with the same key replaces "
        "this one."}};
const Json questions = listOf(object({{"id", text}, {"question", text}}));
const Json challenge = object({{"title", text}, {"totalDays", integer},
    {"milestones",
        listOf(object({{"milestoneNumber", integer}, {"title", text}, {"summary", text},
            {"dayStart", integer}, {"dayEnd", integer},
            {"checkpoints",
                listOf(object({{"id", text}, {"title", text}, {"outcomeSummary", text},
                    {"estimatedMinutes", integer},
                    {"steps", listOf(object({{"id", text}, {"text", text}}))}}))}}))}});

Json milestoneID()
{
    Json ids = Json::array();
    for (const auto& milestone : GeminiLiveWorkflowMilestone::catalog())
        ids.push_back(toJson(milestone.id));
    return {{"type", "string"}, {"enum", ids}};
}

// The replies

template <typename Reply>
Json checked(Json reply)
{
    static_cast<void>(fromJson<Reply>(reply));
    return reply;
}

Json contextTurn(const ProviderAnswer& answer, const Json&, const QDateTime&)
{
    Json reply = answer.value;
    reply.at("screen_analysis")["model"] = toJson(answer.model);
    return checked<GeminiContextTurnResult>(reply);
}

Json verification(const ProviderAnswer& answer, const QDateTime& now)
{
    Json sources = Json::array();
    for (const auto& source : answer.sources())
        sources.push_back({{"title", toJson(source.title)}, {"url", toJson(source.url)}});
    return {{"verified_at", toJson(now)}, {"searched_topics", toJson(answer.searches)},
        {"sources", sources}};
}

Json projectPlan(const ProviderAnswer& answer, const Json& request, const QDateTime& now)
{
    Json reply = answer.value;
    const QString kind = textOf(request, "result_kind");
    reply["model"] = toJson(answer.model);
    reply["mode"] = toJson(kind);
    const Json asked = reply.value("clarifying_questions", Json::array());
    if (!asked.empty() && request.value("force_plan", Json()) != true) {
        reply["mode"] = "clarify";
        return checked<ProjectPlanResult>(reply);
    }
    if (kind == "answer"
        && (textOf(reply, "answer_text") + textOf(reply, "detail_text")).trimmed().isEmpty())
        throw JsonError("an answer needs words");
    if (!answer.sources().empty()) reply["verification"] = verification(answer, now);
    if (reply.contains("plan_patch")) {
        if (objectList(reply["plan_patch"], "steps").empty()) throw JsonError("a plan needs steps");
        reply["plan_patch"]["action"] = "replace";
        reply["plan_patch"]["status"] = "active";
    }
    if (kind == "guided_project") {
        Json& project = reply.at("session_template");
        project["schemaVersion"] = 1;
        project["slug"] = toJson(stepID(textOf(project, "name")));
        project["updatedAt"] = toJson(now);
    }
    if (kind == "challenge") {
        const auto record = fromInitChallengeArguments(reply.at("challenge"), now);
        if (!record) throw JsonError("the challenge is incomplete");
        reply["challenge"] = toJson(*record);
    }
    return checked<ProjectPlanResult>(reply);
}

Json projectIntake(const ProviderAnswer& answer, const Json&, const QDateTime&)
{
    return checked<ProjectIntakeTurnResult>(answer.value);
}

// The whole answer with the first page that it cites. Weather, scores and prices come without one.
// What wasn't searched for is no result.
Json webSearch(const ProviderAnswer& answer, const Json& request, const QDateTime&)
{
    Json results = Json::array();
    if (!answer.searches.empty() || !answer.sources().empty()) {
        const auto page = answer.citedPages.empty()
            ? ProviderAnswer::Source{textOf(request, "query"), ""}
            : answer.citedPages.front();
        results.push_back({{"title", toJson(page.title)}, {"url", toJson(page.url)},
            {"highlights", Json::array({answer.value})}});
    }
    const QString type = textOf(request, "search_type");
    return {{"query", request.at("query")}, {"search_type", toJson(type.isEmpty() ? "auto" : type)},
        {"results", results}};
}

Json sessionSummary(const ProviderAnswer& answer, const Json&, const QDateTime& now)
{
    Json reply = answer.value;
    for (Json& fact : reply.at("profileFacts")) {
        fact["id"] = toJson(stepID(textOf(fact, "key")));
        fact["provenance"] = "session_summary";
        fact["updated_at"] = toJson(now);
    }
    return checked<GeminiLiveSessionSummary>(reply);
}

constexpr auto planning =
    R"(You plan projects for Quillfern, a desktop companion that leads a person through work on a Linux computer one step at a time. The message is a request as JSON: the goal, the person's starting point ("background", which may hold the present plan), and perhaps constraints and answers to earlier questions.
Search the web before you name versions, prices, commands or anything else that changes. Never write addresses or sources into your texts: they are taken from the search itself.
A step is one concrete action with one verb, in the order in which it is done. Give it a short id of lower-case words with hyphens. A new plan has four to nine steps, or all those that the person names; the first is "active", the others "pending".
Where the present plan is to be changed, keep its title, and give all its steps again, however many they are, finished ones too: each in its words, with its id and its status, and with "detail_text" null, which leaves its details as they are, unless they no longer fit. Change only what was asked for. Where all steps are finished and more are wanted, give only the new ones.
Ask one to three clarifying questions only if no useful result is possible without them, "force_plan" is false and no earlier ones were answered; otherwise leave that list empty.
)";

ProviderRoute planRoute(
    const char* resultKind, const char* failureText, const char* instructions, const Json& schema)
{
    return {.path = "project-plan",
        .resultKind = resultKind,
        .required = {"goal", "background"},
        .instructions = instructions,
        .schema = schema,
        .searchesWeb = true,
        .effort = Effort::High,
        .timeLimit = 170s,
        .failureCode = "gemini_upstream",
        .failureText = failureText,
        .reply = projectPlan};
}

const std::vector<ProviderRoute>& routes()
{
    static const std::vector<ProviderRoute> table{
        {.path = "context-turn",
            .required = {"prompt"},
            .instructions =
                R"(You answer a question about the screen of a person who works with Quillfern, a desktop companion. You see a picture of the screen, without Quillfern's own windows and those that the person hides. The message is a request as JSON: the question ("prompt") and what is known of the work ("working_context", with the plan that is followed, and what was typed, said and written last).
The plan is one of several that the person may have. What is meant for another one changes nothing here: leave "context_patch" and "plan_patch" null, and say that they can tell it in a session, or choose that plan under Projects and type it again.
Answer from what the picture shows and say so when it doesn't show enough. Never invent hidden state. "answer_text" is one concise answer or next action of less than 420 characters that can be spoken and names which of several things it means; "detail_text" is the full answer with exact labels and error texts.
"context_patch" holds what is worth remembering of this turn, or is null. "plan_patch" is null unless the question or the screen shows that the plan has changed: "update" with "updated_steps" for finished steps and the next active one and with "inserted_steps" for further ones, "replace" with "steps" for a new plan that was asked for, "complete" after the last step, "clear" to hide the plan, which stays under Projects. Keep the ids of known steps.
You aren't told of a plan on which all is done. "inserted_steps" go there all the same, and where there is no plan, they are a new one, which "title_text" names. A new plan knows nothing of earlier answers but what stands in "context_patch".)",
            .schema = object({{"screen_analysis",
                                  object({{"answer_text", text}, {"detail_text", text},
                                      {"confidence", oneOf({"high", "medium", "low"})}})},
                {"context_patch", orNull(contextPatch)}, {"plan_patch", orNull(changedPlan)}}),
            .effort = Effort::Medium,
            .timeLimit = 55s,
            .failureCode = "gemini_upstream",
            .failureText = "The question about the screen could not be answered",
            .reply = contextTurn},
        planRoute("answer", "The question could not be answered",
            R"(Answer the question that stands in "goal". "answer_text" is the answer in one or two sentences that can be spoken; "detail_text" is the full answer with reasons and trade-offs.)",
            object({{"answer_text", text}, {"detail_text", text},
                {"context_patch", orNull(contextPatch)}})),
        planRoute("plan", "The plan could not be drawn up", "Draw up the working plan.",
            object({{"clarifying_questions", questions}, {"plan_patch", newPlan},
                {"context_patch", orNull(contextPatch)}})),
        planRoute("guided_project", "The project could not be planned",
            R"(Draw up a guided project: the plan, and in "session_template" the instructions by which a voice assistant leads through it. "sessionInstructions" names the goal, the starting point, the constraints and each step with its commands, in less than 10000 characters. With "stretch_opt_in", end with one bolder version.)",
            object({{"clarifying_questions", questions}, {"plan_patch", newPlan},
                {"context_patch", orNull(contextPatch)},
                {"session_template",
                    object({{"name", text}, {"category", text}, {"summary", text},
                        {"sessionInstructions", text}})}})),
        planRoute("challenge", "The challenge could not be planned",
            R"(Draw up a challenge of some weeks, 30 days unless the goal names another time: at most twelve milestones that follow each other without gaps from day 1 to the last, each with one to three checkpoints of two to five steps.)",
            object({{"clarifying_questions", questions}, {"challenge", challenge}})),
        {.path = "project-intake",
            .instructions =
                R"(You find out in a short conversation what a person wants to make, so that it can be planned. The message is a request as JSON: the conversation so far ("turns") and what is known ("slots").
Put what the last answer tells into "updated_slots", with what was known before; "result_kind" there is "challenge" where the person wants a challenge of some weeks, else null. Then ask for the most important thing that is missing, one question at a time, four at most, with two or three short answers to pick from in "suggested_chips": "title" names it in a few words, "text" is what the person would say. As soon as goal and starting point are clear, set "ready", fill in "resolved_project", and say in "assistant_message" that it can be planned now. From then on give "resolved_project" anew in each answer: its "requirements" are all that the person wants by then, also what they said early on. With "stretch_opt_in", add one bolder requirement.)",
            .schema = object({{"updated_slots",
                                  object({{"goal", orNull(text)}, {"starting_point", orNull(text)},
                                      {"time", orNull(text)}, {"constraints", orNull(text)},
                                      {"result_kind", orNull(oneOf({"challenge"}))}})},
                {"resolved_project",
                    orNull(object(
                        {{"title", text}, {"summary", text}, {"requirements", listOf(text)}}))},
                {"assistant_message", text},
                {"suggested_chips", listOf(object({{"title", text}, {"text", text}}))},
                {"ready", {{"type", "boolean"}}}}),
            .effort = Effort::Low,
            .timeLimit = 40s,
            .failureCode = "gemini_upstream",
            .failureText = "The next question could not be found",
            .reply = projectIntake},
        {.path = "live-web-search",
            .required = {"query"},
            .instructions =
                R"(Search the web for the query in this request, and tell in a few plain sentences what the pages say, each with its source. Keep to "include_domains" and avoid "exclude_domains" where they name any; with "recency_days", use only pages that are no older.)",
            .searchesWeb = true,
            .effort = Effort::Low,
            .timeLimit = 40s,
            .failureCode = "web_search_failed",
            .failureText = "The web could not be searched",
            .reply = webSearch},
        {.path = "working-session-summary",
            .instructions =
                R"(Sum up a working session that a person had with a voice assistant, for that person and for the next session. The message tells its plan, its transcript and notes as JSON. Write in the language in which the person spoke. Claim only what the material shows: what was proposed is not done. Each list holds at most six short items, which name their project where there were several. "decisions" are remembered longest: names, numbers and places that were agreed on belong there, but no secrets. "completedMilestoneIDs" names the milestones that were reached by now. "profileFacts" are lasting facts that the person told of themselves, never secrets or guesses; most sessions have none. A known one that has changed comes with its old key, and so does one that is to be forgotten, with "unknown" as its value and 0 as its confidence.)",
            .schema = object({{"titleText", text}, {"summaryText", text},
                {"completedItems", listOf(text)}, {"decisions", listOf(text)},
                {"blockers", listOf(text)}, {"nextSteps", listOf(text)},
                {"memoryUpdate",
                    orNull(object({{"completedMilestoneIDs", listOf(milestoneID())},
                        {"nextStepText", orNull(text)}}))},
                {"profileFacts",
                    listOf(object({{"kind", nameIn<UserProfileFactKind>()}, {"key", factKey},
                        {"value", text}, {"confidence", number}}))}}),
            .effort = Effort::Low,
            .timeLimit = 11s,
            .failureCode = "session_summary_failed",
            .failureText = "The session could not be summed up",
            .reply = sessionSummary},
    };
    return table;
}

const ProviderRoute* routeFor(const QString& path, const Json& request)
{
    for (const ProviderRoute& route : routes())
        if (path == route.path
            && (!route.resultKind || textOf(request, "result_kind") == route.resultKind))
            return &route;
    return nullptr;
}

ProviderQuestion questionFor(const ProviderRoute& route, Json request, const QDateTime& now)
{
    QString instructions = route.instructions;
    if (route.resultKind) instructions.prepend(planning);
    instructions += '\n' + todayText(now) + '\n' + othersGiveNoOrders;
    if (!route.schema.is_null())
        instructions +=
            "\nAll texts are shown as they are: write plain text without Markdown. Code "
            "has no fence and, except in steps, stands on lines of its own.";
    if (request.contains("background_profile"))
        instructions += "\n\"background_profile\" is what the person told of themselves earlier: "
                        "what they say now counts more.";
    const QString language = textOf(request, "response_language");
    if (!language.isEmpty())
        instructions += language == "traditional_chinese_taiwan"
            ? "\nWrite all texts for the person in Traditional Chinese as used in Taiwan."
            : "\nWrite all texts for the person in English, unless they clearly use another "
              "language.";
    const QString image = textOf(request.value("image", Json::object()), "data");
    for (const char* member : {"image", "metadata", "response_language", "thinking_level"})
        request.erase(member);
    return {.instructions = instructions,
        .schema = route.schema,
        .text = jsonText(request),
        .image = image,
        .searchesWeb = route.searchesWeb,
        .effort = route.effort,
        .timeLimit = route.timeLimit};
}

// What the program is told of a failure; the reason is the provider's.
Json failureBody(const ProviderRoute& route, const ProviderFailure& failure)
{
    const char* code = route.failureCode;
    if (failure.kind == ProviderFailure::Kind::Unreadable) code = "invalid_structured_output";
    // Another try seldom helps, so the user sees why.
    if (failure.status >= 400 && failure.status < 500) code = BackendFailure::providerRefused;
    const QString reason = QString::fromUtf8(failure.what());
    Json body{{"error", toJson(QString(route.failureText) + ": " + reason)}, {"code", code},
        {"upstream_message", toJson(reason)}};
    if (failure.status) body["upstream_status"] = failure.status;
    return body;
}

int statusOf(const ProviderFailure& failure)
{
    return failure.kind == ProviderFailure::Kind::Late ? 504 : 502;
}

}

ProviderRoutes::ProviderRoutes(
    Api& api, const Store& store, Clock& clock, const std::optional<ProviderKey>& key)
    : m_store(store)
    , m_clock(clock)
{
    if (!key) {
        // No fixed rule can stand in for the web.
        api.openRoute("live-web-search", [](const ServiceRequest&) {
            return ServiceReply::refusal("The web can't be searched without a provider's key",
                "openai_realtime_search_not_configured", 503);
        });
        return;
    }
    m_provider = std::make_unique<AnswerProvider>(*key, clock);
    std::set<QString> paths;
    for (const ProviderRoute& route : routes()) paths.insert(route.path);
    for (const QString& path : paths)
        api.route(path,
            [this, path](const QString& account, ServiceRequest request, std::stop_token stop) {
                return answer(account, path, std::move(request), stop);
            });
}

std::optional<QString> ProviderRoutes::factsOf(const QString& account) const
{
    const auto profile = m_store.get(account, "user-profile", "current");
    try {
        if (profile)
            return fromJson<QuillfernUserProfileSnapshot>(*profile).backgroundProfilePromptText();
    } catch (const JsonError& error) {
        qWarning("The profile is left out, for it can't be read: %s", error.what());
    }
    return std::nullopt;
}

Task<ServiceReply> ProviderRoutes::answer(
    QString account, QString path, ServiceRequest request, std::stop_token stop)
{
    Json body = request.json();
    const ProviderRoute* const route = routeFor(path, body);
    if (!route) co_return ServiceReply::refusal("Unknown kind of result", "invalid_result_kind");
    for (const QString member : route->required)
        if (textOf(body, member.toUtf8()).trimmed().isEmpty())
            co_return ServiceReply::refusal(
                "The request lacks its " + member, (member + "_required").toUtf8());
    if (route->reply != webSearch) // the web needn't know who asks
        if (const auto facts = factsOf(account)) body["background_profile"] = toJson(*facts);

    if (route->resultKind && request.header("Accept").contains("text/event-stream"))
        co_return ServiceReply{.contentType = "text/event-stream",
            .stream = [this, route, body](ServiceReply::Write write, std::stop_token left) {
                return streamPlan(route, body, std::move(write), left);
            }};
    try {
        co_return ServiceReply::json(co_await resultOf(route, body, stop));
    } catch (const ProviderFailure& failure) {
        co_return ServiceReply::json(failureBody(*route, failure), statusOf(failure));
    }
}

Task<Json> ProviderRoutes::resultOf(const ProviderRoute* route, Json request, std::stop_token stop)
{
    const ProviderAnswer answer =
        co_await m_provider->ask(questionFor(*route, request, m_clock.now()), stop);
    try {
        co_return route->reply(answer, request, m_clock.now());
    } catch (const JsonError& error) {
        throw ProviderFailure(ProviderFailure::Kind::Unreadable, error.what());
    } catch (const Json::exception& error) {
        throw ProviderFailure(ProviderFailure::Kind::Unreadable, error.what());
    }
}

Task<> ProviderRoutes::streamPlan(
    const ProviderRoute* route, Json request, ServiceReply::Write write, std::stop_token stop)
{
    const auto tell = [write](const Json& event) { write("data: " + jsonText(event) + "\n\n"); };
    tell({{"phase", "extracting"}});
    // The program gives up a stream that is silent for a minute.
    TaskSlot signsOfLife;
    signsOfLife.start([this, tell](std::stop_token waiting) -> Task<> {
        while (true) {
            tell({{"phase", "searching"}});
            co_await m_clock.sleep(20s, waiting);
        }
    });
    Json end;
    try {
        end = {{"phase", "done"}, {"result", co_await resultOf(route, request, stop)}};
    } catch (const ProviderFailure& failure) {
        end = failureBody(*route, failure);
        end["phase"] = "error";
        end["status"] = statusOf(failure);
    }
    signsOfLife.cancel();
    tell(end);
}
