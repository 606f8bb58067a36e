#include "memory/UserProfileManager.h"

#include <gmock/gmock.h>

namespace {

using Snapshot = QuillfernUserProfileSnapshot;
using enum UserProfileFactKind;
using enum UserProfileProvenance;
using testing::ElementsAre;

const QDateTime today(QDate(2026, 3, 10), QTime(9, 0), Qt::UTC);

UserProfileFact fact(const QString& id, double confidence = 0.5, int daysAgo = 0,
    UserProfileFactKind kind = Identity, const QString& value = "v")
{
    return {id, kind, "k", value, confidence, Manual, today.addDays(-daysAgo)};
}

std::vector<UserProfileFact> facts(UserProfileFactKind kind, int count)
{
    std::vector<UserProfileFact> result;
    for (int number = 0; number < count; ++number)
        result.push_back(fact(nameOf(kind) + QString::number(number), 0.5, 0, kind));
    return result;
}

std::vector<UserProfileFact> joined(std::initializer_list<std::vector<UserProfileFact>> lists)
{
    std::vector<UserProfileFact> all;
    for (const auto& list : lists) all.insert(all.end(), list.begin(), list.end());
    return all;
}

TEST(UserProfile, CleansFacts)
{
    const QString longID(90, 'x');
    for (const auto& [id, cleaned] :
        std::vector<std::array<QString, 2>>{{"  User Name!! ", "user-name"},
            {"_a.b_--c-", "a.b_-c"}, {longID, longID.left(80)}, {"日本 a", "a"}})
        EXPECT_EQ(Snapshot::sanitizedFacts({fact(id)}).at(0).id, cleaned);

    auto blankValue = fact("c"), messyKey = fact("d", 1.7);
    blankValue.value = " \n";
    messyKey.key = "one\n  two";
    const auto cleaned = Snapshot::sanitizedFacts({fact("a", -0.2), fact(" A", 0.9), fact("---"),
        blankValue, fact("c", std::nan("")), messyKey, fact(longID + "a"), fact(longID + "b")});
    ASSERT_EQ(cleaned.size(), 4u);
    EXPECT_EQ(cleaned[0].confidence, 0);
    EXPECT_EQ(cleaned[1].id, "c") << "a dropped fact doesn't take an id";
    EXPECT_EQ(cleaned[1].confidence, 0);
    EXPECT_EQ(cleaned[2].confidence, 1);
    EXPECT_EQ(cleaned[2].key, "one two");
}

TEST(UserProfile, KeepsTheMostImportantFacts)
{
    const auto count = [](const std::vector<UserProfileFact>& facts, UserProfileFactKind kind) {
        return std::ranges::count(facts, kind, &UserProfileFact::kind);
    };
    const auto limited = Snapshot::limitedFacts(joined({facts(Preference, 20), facts(Goal, 20),
        facts(Skill, 20), facts(Constraint, 20), facts(Environment, 20), facts(Identity, 20)}));
    EXPECT_EQ(limited.size(), 60u);
    for (const auto& [kind, expected] : {std::pair(Identity, 16), {Environment, 16},
             {Constraint, 16}, {Skill, 12}, {Goal, 0}, {Preference, 0}})
        EXPECT_EQ(count(limited, kind), expected);

    EXPECT_THAT(
        Snapshot::limitedFacts({fact("b"), fact("old", 0.5, 1), fact("a"), fact("sure", 0.9, 9)}),
        ElementsAre(fact("sure", 0.9, 9), fact("a"), fact("b"), fact("old", 0.5, 1)));
}

TEST(UserProfile, KeepsWhatIsToBeForgotten)
{
    const auto known = fact("home", 1, 1), forgotten = fact("home", 0, 0, Identity, "unknown");
    const auto all = joined({facts(Identity, 15), facts(Environment, 16), facts(Constraint, 16),
        facts(Skill, 16), {known}});
    const auto here = Snapshot{.facts = all}.mergingFacts({forgotten, fact("new")}, {}, today);
    EXPECT_EQ(std::ranges::count(here.facts, Identity, &UserProfileFact::kind), 17);
    const Snapshot server{.facts = all}, otherComputer = server;
    for (const auto& merged : {server.mergingFacts(here.facts, {}, today),
             here.mergingFacts(otherComputer.facts, {}, today)}) {
        EXPECT_EQ(std::ranges::count(merged.facts, forgotten), 1);
        EXPECT_EQ(std::ranges::count(merged.facts, known), 0);
    }
    EXPECT_EQ(Snapshot::limitedFacts(std::vector(20, forgotten)).size(), 16u);
}

TEST(UserProfile, PrefersSurerOrNewerFacts)
{
    const Snapshot stored{.facts = {fact("a", 0.9, 1), fact("b")}};
    for (const auto& [confidence, daysAgo, replaces] :
        {std::tuple(0.5, 0, true), {0.5, 1, true}, {0.5, 2, false}, {0.95, 2, true}}) {
        const auto merged =
            stored.mergingFacts({fact("A", confidence, daysAgo, Identity, "new")}, Intake, today);
        ASSERT_EQ(merged.facts.size(), 2u);
        const auto a = *std::ranges::find(merged.facts, "a", &UserProfileFact::id);
        EXPECT_EQ(a.value, replaces ? "new" : "v") << confidence << " " << daysAgo;
        EXPECT_EQ(a.provenance, replaces ? Intake : Manual);
        EXPECT_EQ(merged.updatedAt, today);
    }
}

TEST(UserProfile, TellsTheModelWhatIsSure)
{
    EXPECT_FALSE(Snapshot{.facts = {fact("a", 0.39)}}.backgroundProfilePromptText());
    EXPECT_EQ(
        (Snapshot{.facts = {fact("a", 0.4, 0, Goal, "Ship"), fact("b", 0.3),
                      fact("c", 0.5, 0, Identity, "Ada"), fact("d", 0.9, 0, Identity, "Pilot")}})
            .backgroundProfilePromptText(),
        "Background profile (durable, may be stale - prefer current screen and live speech).\n"
        "- [identity] k: Pilot\n- [identity] k: Ada\n- [goal] k: Ship");
    const Snapshot full{.facts = std::vector(16, fact("a", 1, 0, Skill, QString(280, 'x')))};
    EXPECT_EQ(full.backgroundProfilePromptText()->size(), 1500);
}

TEST(UserProfile, ReadsIncompleteFacts)
{
    const Json json = Json::parse(R"({"schema_version": 3, "updated_at": "2026-03-10T09:00:00.5Z",
        "facts": [{"id": "a", "confidence": null, "updated_at": "last week"}]})");
    const QDateTime before = QDateTime::currentDateTimeUtc();
    const auto snapshot = fromJson<Snapshot>(json);
    EXPECT_EQ(snapshot.schemaVersion, 3);
    EXPECT_EQ(snapshot.updatedAt, today.addMSecs(500));
    const UserProfileFact& read = snapshot.facts.at(0);
    EXPECT_GE(read.updatedAt, before);
    EXPECT_EQ(read, (UserProfileFact{"a", Preference, "", "", 0.5, Manual, read.updatedAt}));

    for (const auto& [field, value] : {std::pair("kind", Json("hobby")),
             {"provenance", Json("other")}, {"updated_at", Json(7)}, {"id", Json(7)}}) {
        Json broken = json;
        broken["facts"][0][field] = value;
        EXPECT_THROW(fromJson<Snapshot>(broken), JsonError) << field;
    }
    EXPECT_THROW(fromJson<Snapshot>(Json::array()), JsonError);
}

TEST(UserProfile, AnnouncesOnlyWhatWasLearned)
{
    ManualClock clock(today);
    UserProfileManager manager(clock);
    std::vector<Snapshot> announced;
    manager.onSnapshotChanged = [&](const Snapshot& snapshot) { announced.push_back(snapshot); };

    manager.mergeFacts({});
    manager.replaceSnapshot(Snapshot{3, facts(Skill, 70), today.addDays(-1)});
    EXPECT_EQ(manager.snapshot().facts.size(), 16u);
    EXPECT_EQ(manager.snapshot().schemaVersion, 1);
    EXPECT_EQ(manager.snapshot().updatedAt, today.addDays(-1));
    EXPECT_TRUE(announced.empty());

    manager.mergeFacts({fact("a")}, SessionSummary);
    EXPECT_THAT(announced, ElementsAre(manager.snapshot()));
    EXPECT_EQ(manager.snapshot().facts.at(0).provenance, SessionSummary);
    manager.replaceSnapshot({});
    EXPECT_EQ(manager.snapshot(), (Snapshot{1, {}, today}));
    EXPECT_EQ(announced.size(), 1u);
}

}
