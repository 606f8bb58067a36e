#include "memory/WorkingContextNormalization.h"

#include <gmock/gmock.h>

namespace {

using Snapshot = QuillfernWorkingContextSnapshot;
using Plan = QuillfernWorkingPlan;
using Step = GeminiLiveTodoTask;
using Steps = std::vector<Step>;
using EventKind = QuillfernWorkingContextEventKind;
using enum GeminiLiveTodoTaskStatus;

const QDateTime ten(QDate(2026, 3, 1), QTime(10, 0), Qt::UTC);

QStringList idsOf(const Steps& steps)
{
    QStringList ids;
    for (const Step& step : steps) ids += step.id;
    return ids;
}

TEST(WorkingContext, IsStoredUnderItsKeys)
{
    const Json json = Json::parse(R"({"schema_version": 3, "summary_text": "S",
        "recent_events": [{"id": "e", "kind": "plan_update", "text": "t", "created_at": "2026-03-01T10:00:00Z"}],
        "active_plan": {"title_text": "T", "source_challenge_id": "c", "active_step_id": "a",
            "steps": [{"id": "a", "label_text": "L", "detail_text": "", "status": "blocked"}],
            "status": "active", "version": 4, "updated_at": "2026-03-01T10:00:00Z"},
        "updated_at": "2026-03-01T10:00:00Z"})");
    EXPECT_EQ(toJson(fromJson<Snapshot>(json)).dump(), json.dump());

    for (const auto& [pointer, value, place] :
        std::vector<std::tuple<const char*, Json, std::string>>{
            {"/active_plan/version", nullptr, "active_plan.version"},
            {"/active_plan/steps/0/status", "Active", "active_plan.steps[0].status"},
            {"/recent_events/0/kind", "note", "recent_events[0].kind"},
            {"/summary_text", 1, "summary_text"}}) {
        Json broken = json;
        broken[Json::json_pointer(pointer)] = value;
        try {
            fromJson<Snapshot>(broken);
            ADD_FAILURE() << pointer;
        } catch (const JsonError& error) {
            EXPECT_THAT(error.what(), testing::StartsWith(place + ":"));
        }
    }
}

TEST(WorkingContext, ReadsAbsentMembers)
{
    const QDateTime before = QDateTime::currentDateTimeUtc();
    const auto snapshot = fromJson<Snapshot>(Json::object());
    EXPECT_GE(snapshot.updatedAt, before);
    EXPECT_EQ(snapshot, Snapshot{.updatedAt = snapshot.updatedAt});
    EXPECT_EQ(
        fromJson<QuillfernWorkingPlanPatch>({{"steps", nullptr}}), QuillfernWorkingPlanPatch());
    EXPECT_EQ(fromJson<QuillfernWorkingContextPatch>({{"recent_events", nullptr}}),
        QuillfernWorkingContextPatch());
    EXPECT_THROW(fromJson<QuillfernWorkingPlanPatch>({{"action", "restart"}}), JsonError);
}

TEST(WorkingContext, MakesIdentifiers)
{
    const QString cut = QString(63, 'a') + "-b";
    for (const auto& [text, identifier] : std::vector<std::pair<QString, std::optional<QString>>>{
             {" Step 1: Install ", "step-1-install"}, {"__init__", "init"}, {"a -- b_", "a-b"},
             {"!!!", {}}, {"   ", {}},
             {QString::fromUtf8("Über 𠮷 ½ ❤️ हिन्दी"), QString::fromUtf8("über-𠮷-½-हिन्दी")},
             {QString::fromUtf8("Cafe\u0301"), QString::fromUtf8("cafe\u0301")},
             {cut, cut.left(64)}})
        EXPECT_EQ(normalizedIdentifier(text), identifier) << qPrintable(text);
    EXPECT_FALSE(normalizedIdentifier({}));
    EXPECT_EQ(stableIdentifier(cut), cut.left(63));
}

TEST(WorkingContext, KeepsFortyStepsWithUniqueIDs)
{
    EXPECT_EQ(idsOf(normalizedSteps({{"a", "1"}, {"A ", "2"}, {"a", "3"}, {"a-2", "4"}})),
        QStringList({"a", "a-2", "a-3", "a-2-2"}));

    Steps steps;
    for (int number = 1; number <= 50; ++number)
        steps.push_back({"s" + QString::number(number), " Label  " + QString::number(number), " "});
    steps[1].labelText = " \n";
    steps[2].id = "?";
    const auto clean = normalizedSteps(steps);
    EXPECT_EQ(idsOf(clean).first(4), QStringList({"s1", "step-2", "s4", "s5"}));
    EXPECT_EQ(clean.size(), 40);
    EXPECT_EQ(clean[1], (Step{"step-2", "Label 3"}));
}

TEST(WorkingContext, ChoosesTheActiveStep)
{
    const auto steps = [](std::initializer_list<GeminiLiveTodoTaskStatus> statuses) {
        Steps steps;
        for (const auto status : statuses)
            steps.push_back({"step-" + QString::number(steps.size() + 1), "L", {}, status});
        return steps;
    };
    for (const auto& [requested, statuses, active] :
        std::vector<std::tuple<std::optional<QString>, Steps, std::optional<QString>>>{
            {"STEP-2", steps({Active, Done}), "step-2"},
            {"other", steps({Pending, Blocked, Active}), "step-3"},
            {{}, steps({Pending, Blocked, Done}), "step-2"},
            {{}, steps({Done, Pending, Pending}), "step-2"},
            {"x", steps({Done, Skipped, Done}), "step-3"}, {"x", {}, {}}})
        EXPECT_EQ(resolvedActiveStepID(requested, statuses), active);
}

TEST(WorkingContext, KeepsOnlyAPlanThatIsFollowed)
{
    const Plan plan{
        .titleText = "  ", .sourceChallengeID = "ABC", .steps = {{"a", "A"}}, .version = -3};
    const auto clean = normalizedPlan(plan);
    EXPECT_EQ(clean,
        (Plan{
            "Current plan", "abc", "a", {{"a", "A"}}, QuillfernWorkingPlanStatus::Active, 0, {}}));

    auto unfollowed = plan;
    unfollowed.status = QuillfernWorkingPlanStatus::Completed;
    EXPECT_FALSE(normalizedPlan(unfollowed));
    unfollowed = plan;
    unfollowed.steps = {{"a", " "}};
    EXPECT_FALSE(normalizedPlan(unfollowed));
}

TEST(WorkingContext, KeepsTheNewestEvents)
{
    Snapshot snapshot{
        .schemaVersion = 3, .summaryText = " a\nb" + QString(2500, 'c'), .updatedAt = ten};
    for (int number = 0; number < 15; ++number)
        snapshot.recentEvents.push_back({"E" + QString::number(number), EventKind::UserQuestion,
            number == 3 || number == 4 ? " " : " Text ", ten});
    snapshot.recentEvents.back().id = " ";
    const auto clean = normalizedSnapshot(snapshot);
    EXPECT_EQ(clean.schemaVersion, 1);
    EXPECT_EQ(clean.summaryText, "a b" + QString(1997, 'c'));
    ASSERT_EQ(clean.recentEvents.size(), 12u);
    EXPECT_EQ(clean.recentEvents.front(),
        (QuillfernWorkingContextEvent{"e1", EventKind::UserQuestion, "Text", ten}));
    EXPECT_EQ(clean.recentEvents.back().id.size(), 36);
}

}
