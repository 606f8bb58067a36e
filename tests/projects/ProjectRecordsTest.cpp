#include "projects/QuillfernProject.h"

#include <gtest/gtest.h>

namespace {

const char* const id = "0F8FAD5B-D9CB-469F-A165-70867728950E";
const char* const date = "2026-03-01T09:00:00Z";

// One record of each kind, without its optional fields.
const Json project = {{"id", id}, {"title", "Garden"}, {"context", {{"soil", "clay"}}},
    {"source_type", "guided_template"}, {"status", "archived"}, {"created_at", date},
    {"updated_at", date}};
const Json session = {{"id", id}, {"project_id", id}, {"title", "Session 1"}, {"status", "active"},
    {"last_activity_at", date}, {"created_at", date}, {"updated_at", date}};
const Json message = {{"id", id}, {"project_id", id}, {"session_id", id}, {"role", "assistant"},
    {"kind", "screen_answer"}, {"text", " Here.\n"}, {"metadata", Json::object()},
    {"sequence", 9223372036854775807}, {"created_at", date}, {"updated_at", date}};
const Json planItem = {{"id", id}, {"project_id", id}, {"kind", "checkpoint"}, {"title", "Dig"},
    {"status", "skipped"}, {"sort_order", -3}, {"metadata", {{"challenge_id", "x"}}},
    {"created_at", date}, {"updated_at", date}};
const Json liveRun = {{"id", id}, {"project_id", id}, {"session_id", id},
    {"provider", "openai_realtime"}, {"model", "voice-2"}, {"started_at", date},
    {"usage_metrics", {{"audio_seconds", 12.5}}}, {"created_at", date}, {"updated_at", date}};

Json with(Json record, const Json& changes)
{
    record.update(changes);
    return record;
}

// Keys in any order.
bool isSame(const Json& left, const Json& right)
{
    return nlohmann::json(left) == nlohmann::json(right);
}

template <typename Record>
void expectSameAfterReading(const Json& required, const Json& optional)
{
    for (const Json& json : {required, with(required, optional)})
        EXPECT_TRUE(isSame(toJson(fromJson<Record>(json)), json)) << toJson(fromJson<Record>(json));

    // Null is as good as absent, and a key nobody knows is dropped.
    Json nulls = with(required, {{"colour", "green"}});
    for (const auto& [key, value] : optional.items()) nulls[key] = nullptr;
    EXPECT_TRUE(isSame(toJson(fromJson<Record>(nulls)), required));

    for (const auto& [key, value] : required.items()) {
        Json incomplete = required;
        incomplete.erase(key);
        for (const Json& json :
            {incomplete, with(required, {{key, nullptr}}), with(required, {{key, Json::array()}})})
            EXPECT_THROW(fromJson<Record>(json), JsonError) << json;
    }
}

TEST(ProjectRecords, KeepEveryFieldThroughJson)
{
    expectSameAfterReading<QuillfernProject>(project,
        {{"summary", ""}, {"source_slug", "garden"}, {"active_session_id", id},
            {"active_plan_item_id", id}});
    expectSameAfterReading<QuillfernProjectSession>(session, {{"summary", "Dug."}});
    expectSameAfterReading<QuillfernProjectMessage>(message, {{"live_run_id", id}});
    expectSameAfterReading<QuillfernProjectPlanItem>(
        planItem, {{"parent_id", id}, {"detail", "Deep"}});
    expectSameAfterReading<QuillfernProjectLiveRun>(
        liveRun, {{"ended_at", date}, {"end_reason", "user_stopped"}});
}

TEST(ProjectRecords, RefuseWrongValuesAndNameTheirPlace)
{
    const auto problem = []<typename Record>(const Json& valid, const Json& change, Record) {
        try {
            fromJson<std::vector<Record>>({valid, with(valid, change)});
            return std::string("none");
        } catch (const JsonError& error) {
            return std::string(error.what());
        }
    };
    EXPECT_EQ(problem(message, {{"role", "Assistant"}}, QuillfernProjectMessage()),
        "[1].role: unknown name");
    EXPECT_EQ(problem(message, {{"created_at", "2026-03-01"}}, QuillfernProjectMessage()),
        "[1].created_at: Invalid ISO 8601 date.");
    EXPECT_EQ(problem(message, {{"sequence", 1.5}}, QuillfernProjectMessage()),
        "[1].sequence: expected a whole number in range, found number");
    EXPECT_EQ(problem(project, {{"context", {{"soil", 3}}}}, QuillfernProject()),
        "[1].context.soil: expected a text, found number");
    EXPECT_EQ(problem(liveRun, {{"usage_metrics", {{"seconds", "12"}}}}, QuillfernProjectLiveRun()),
        "[1].usage_metrics.seconds: expected a number, found string");
}

TEST(ProjectRecords, CompareByValue)
{
    auto first = fromJson<QuillfernProjectLiveRun>(liveRun);
    auto second = fromJson<QuillfernProjectLiveRun>(with(liveRun,
        {{"id", QString(id).toLower().toStdString()},
            {"started_at", "2026-03-01T10:00:00+01:00"}}));
    EXPECT_EQ(first, second);
    second.usageMetrics["audio_seconds"] = 13;
    EXPECT_NE(first, second);

    // Fractions of a second count, but are not written.
    second = first;
    second.updatedAt = second.updatedAt.addMSecs(1);
    EXPECT_NE(first, second);
    EXPECT_EQ(fromJson<QuillfernProjectLiveRun>(toJson(second)), first);

    first.usageMetrics["audio_seconds"] = std::numeric_limits<double>::infinity();
    EXPECT_THROW(toJson(first), JsonError);
}

}
