#include "BackendFixture.h"

#include "backend/ProjectPlanClient.h"
#include "backend/ServerSentEvents.h"

using namespace std::chrono_literals;

namespace {

TEST(ServerSentEvents, AreReadHoweverTheStreamIsCut)
{
    struct Case {
        QByteArray stream;
        std::vector<QByteArray> events;
    };
    for (const Case& c :
        {Case{"data: {\"a\":\"\xc3\xa9\"}\r\n\r\ndata:{}\r\n\r\n", {"{\"a\":\"\xc3\xa9\"}", "{}"}},
            {"data: {}\rdata:  {}\r\r", {"{}", " {}"}}, // no empty line between them
            {"data: {}\n\ndata: {}", {"{}", "{}"}}, // no end of the last line
            {"data: {\r\ndata: \"a\":1\r\ndata: }\r\n\r\n", {"{\n\"a\":1\n}"}},
            {": hello\nevent: x\ndata: {\nid: 5\n  \ndata: }\nretry: 9\n\n", {"{\n}"}},
            {"\n\ndata:\n\n\n", {""}}, {"Data: {}\n\n", {}}})
        for (const int size : {1, 2, 3, 1000}) {
            ServerSentEvents reader;
            std::vector<QByteArray> events;
            for (int at = 0; at < c.stream.size(); at += size)
                for (const auto& event : reader.read(c.stream.mid(at, size)))
                    events.push_back(event);
            for (const auto& event : reader.finish()) events.push_back(event);
            EXPECT_EQ(events, c.events) << c.stream.data() << " in pieces of " << size;
        }
}

TEST(ProjectPlanResult, HasOneOfFiveModes)
{
    const auto read = [](const char* text) { return fromJson<ProjectPlanResult>(parseJson(text)); };
    EXPECT_EQ(read(R"({"mode":"clarify"})"), ProjectPlanResult(ProjectPlanClarification()));
    EXPECT_EQ(read(R"({"mode":"answer","model":"m"})"), ProjectPlanResult(ProjectPlanAnswer{"m"}));
    for (const char* const mode : {"null", R"("plan")", R"("Answer")", R"("guided-project")"})
        EXPECT_EQ(read((R"({"plan_patch":{},"mode":)" + std::string(mode) + "}").c_str()),
            ProjectPlanResult(ProjectPlanWorkingPlan()));

    const QByteArray source = R"({"title":"t","url":"u"})";
    const QByteArray challenge = R"({"mode":"challenge","plan_patch":5,
        "challenge":{"id":"c","title":"C","total_days":7,"created_at":"2026-01-02T03:04:05.5Z"},
        "verification":{"verified_at":"today","searched_topics":["a"],"sources":[)"
        + source + "]}}";
    const auto result = std::get<ProjectPlanChallenge>(read(challenge.constData()));
    EXPECT_EQ(result.challenge.createdAt.time().msec(), 500);
    EXPECT_EQ(result.verification->sources.front().url, "u");

    for (const QByteArray& broken : {QByteArray("{}"), QByteArray("[]"),
             QByteArray(R"({"mode":"guided_project","plan_patch":{}})"),
             QByteArray(R"({"mode":5,"plan_patch":{}})"),
             QByteArray(challenge).replace(source, R"({"title":"t"})")})
        EXPECT_THROW(read(broken.constData()), JsonError) << broken.data();
}

class ProjectPlanTest : public BackendTest {
protected:
    struct Outcome {
        QString text; // the answer or the failure
        QStringList phases;
        bool operator==(const Outcome&) const = default;
    };

    // What a plan request comes to when it is answered so.
    Outcome outcomeOf(const ServiceReply& withReply)
    {
        reply = withReply;
        Outcome outcome;
        outcome.text = failureOf([&](std::stop_token stop) -> Task<> {
            const auto result = co_await client.requestPlan(
                client.makeRequest(goal, "token"),
                [&](ProjectPlanPhase phase) { outcome.phases += nameOf(phase); }, stop);
            throw std::runtime_error(std::get<ProjectPlanAnswer>(result).answerText.toStdString());
        });
        return outcome;
    }
    static ServiceReply events(const QByteArray& body, int status = 200)
    {
        return {.status = status, .body = body, .contentType = "Text/Event-Stream; charset=utf-8"};
    }

    const ProjectPlanClient client{backend};
    const ProjectPlanGoal goal{.goal = "A blog", .background = "None"};
    const QByteArray done =
        "data: {\"phase\":\"done\",\"result\":{\"mode\":\"answer\",\"answer_text\":\"Yes\"}}\n\n";
};

TEST_F(ProjectPlanTest, SendsWhatIsKnown)
{
    ProjectPlanGoal full{.goal = "  A\n\n blog ",
        .background = " one\r\ntwo ",
        .constraints = " \n",
        .clarificationAnswers = {{" Which\none? ", "this\r\none"}, {"Why?", " "}, {"When?", "now"},
            {"Where?", "here"}},
        .forcePlan = true,
        .requestKind = ProjectPlanRequestKind::GuidedProject};
    HttpRequest request = client.makeRequest(full, "");
    Json sent = parseJson(request.body);
    sent.erase("metadata");
    EXPECT_EQ(sent, Json::parse(R"({"goal": "A blog", "background": "one\ntwo", "force_plan": true,
        "result_kind": "guided_project", "stretch_opt_in": false, "response_language": "english",
        "clarification_answers": [{"question": "Which one?", "answer": "this\none"},
            {"question": "When?", "answer": "now"}]})"));
    EXPECT_EQ(request.headers,
        (decltype(request.headers){
            {"Content-Type", "application/json"}, {"Accept", "text/event-stream"}}));

    const auto failure = [this](const ProjectPlanGoal& of, std::optional<QString> token = "t") {
        return failureOf([&](std::stop_token) -> Task<> {
            client.makeRequest(of, token);
            co_return;
        });
    };
    EXPECT_EQ(failure({}, std::nullopt), "Sign in again to create a project plan.");
    EXPECT_EQ(failure({.goal = " \n"}), "Describe what you want to build or achieve.");
    EXPECT_EQ(failure({.goal = "A", .background = " "}), "Describe your starting point.");
}

TEST_F(ProjectPlanTest, FollowsTheEventsToTheFirstEnd)
{
    const QByteArray searching = "data: {\"phase\":\"searching\"}\n\n";
    const QString unreadableEvent =
        "Quillfern could not read the streamed project planning response.";
    const QString incomplete = "Project planning returned an incomplete response.";
    struct Case {
        QByteArray body;
        Outcome outcome;
    };
    for (const Case& c : {
             Case{searching + done + searching, {"Yes", {"searching", "done"}}},
             {done.trimmed(), {"Yes", {"done"}}},
             {"data: {\"phase\":\"dreaming\"}\n\n" + done, {"Yes", {"done"}}},
             {QByteArray(done).replace("done", "drafting"), {incomplete, {"drafting"}}},
             {"", {incomplete, {}}},
             {"data: {\"phase\":\"done\"}\n\n" + done, {incomplete, {}}},
             {"data:\n\n" + done, {unreadableEvent, {}}},
             {"data: {\"phase\":\"searching\",\"result\":{}}\n\n" + done, {unreadableEvent, {}}},
             {"data: {\"phase\":\"error\"}\n\n" + done,
                 {"Project planning failed (500): Unknown project planning error", {"error"}}},
             {"data: {\"phase\":\"error\",\"status\":502,\"error\":\"No web\"}",
                 {"Project planning failed (502): No web", {"error"}}},
         }) {
        const Outcome outcome = outcomeOf(events(c.body));
        EXPECT_EQ(outcome.text, c.outcome.text) << c.body.data();
        EXPECT_EQ(outcome.phases, c.outcome.phases) << c.body.data();
    }
}

TEST_F(ProjectPlanTest, ReadsOtherRepliesWhole)
{
    const QByteArray result = R"({"mode":"answer","answer_text":"Yes"})";
    EXPECT_EQ(outcomeOf({.body = result}), (Outcome{"Yes", {}}));
    EXPECT_EQ(outcomeOf(events(result, 500)),
        (Outcome{"Project planning failed (500): " + QString(result), {}}));

    const auto codeOf = [this](const ServiceReply& withReply) {
        reply = withReply;
        try {
            runTask([this](std::stop_token stop) {
                return client.requestPlan(client.makeRequest(goal, "token"), {}, stop);
            });
        } catch (const ProjectPlanClientError& error) {
            return error.serverErrorCode.value_or("none");
        }
        return QString("no error");
    };
    EXPECT_EQ(codeOf({.status = 404, .body = " Not Found\n"}), "project_plan_route_not_found");
    EXPECT_EQ(codeOf({.status = 404, .body = R"({"error":"not found"})"}), "none");
    EXPECT_EQ(codeOf({.status = 404, .body = R"({"code":"goal_required"})"}), "goal_required");
    EXPECT_EQ(codeOf({.status = 400, .body = R"({"code":""})"}), "none");
    EXPECT_EQ(codeOf({.body = "[]"}), "project_plan_response_decode_failed");
    EXPECT_EQ(
        codeOf(events("data: {\"phase\":\"error\",\"errorCode\":\"a\",\"code\":\"b\"}")), "a");
}

// The backend goes on after the result, and never ends by itself.
TEST_F(ProjectPlanTest, HangsUpAfterTheResult)
{
    bool hasHungUp = false;
    ServiceReply endless = events("");
    endless.stream = [&](ServiceReply::Write write, std::stop_token stop) -> Task<> {
        const auto onEnd = qScopeGuard([&] { hasHungUp = true; });
        write(done);
        co_await Promise<bool>().result(stop);
    };
    EXPECT_EQ(outcomeOf(endless), (Outcome{"Yes", {"done"}}));
    EXPECT_TRUE(waitUntil([&] { return hasHungUp; }));
}

TEST_F(ProjectPlanTest, SilenceEndsAPlanButDurationDoesNot)
{
    ServiceReply slow = events("");
    slow.stream = [&](ServiceReply::Write write, std::stop_token stop) -> Task<> {
        SystemClock clock;
        for (int count = 0; count < 60; ++count) {
            write(": still here\n");
            co_await clock.sleep(25ms, stop);
        }
        write(done);
        co_await Promise<bool>().result(stop);
    };
    reply = slow;
    HttpRequest request = client.makeRequest(goal, "token");
    request.timeout = 1s;
    const auto ask = [&](std::stop_token stop) { return client.requestPlan(request, {}, stop); };
    EXPECT_EQ(failureOf(ask), "done");
    reply.stream = [](ServiceReply::Write write, std::stop_token stop) -> Task<> {
        write(": hello\n");
        co_await Promise<bool>().result(stop);
    };
    EXPECT_EQ(failureOf(ask), "The request timed out.");
}

// As a panel does that closes on the first news, whether the last event is complete or not.
TEST_F(ProjectPlanTest, TheOwnerMayGoWhileItIsTold)
{
    for (const QByteArray& body : {done + done, done.trimmed()}) {
        reply = events(body);
        QStringList phases;
        bool hasReturned = false;
        auto owner = std::make_unique<TaskSlot>();
        owner->start([&](std::stop_token stop) -> Task<> {
            co_await client.requestPlan(
                client.makeRequest(goal, "token"),
                [&](ProjectPlanPhase phase) {
                    owner.reset();
                    phases += nameOf(phase);
                },
                stop);
            hasReturned = true;
        });
        EXPECT_TRUE(waitUntil([&] { return !owner; }));
        runTask([](std::stop_token stop) { return SystemClock().sleep(0ms, stop); });
        EXPECT_EQ(phases, QStringList{"done"});
        EXPECT_FALSE(hasReturned);
    }
}

}
