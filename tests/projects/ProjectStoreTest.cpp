#include "ProjectFixtures.h"
#include "projects/ProjectLists.h"
#include "projects/ProjectTitles.h"

#include <gtest/gtest.h>

namespace {

constexpr auto archivedProject = QuillfernProjectStatus::Archived;
constexpr auto archivedSession = QuillfernProjectSessionStatus::Archived;

// The garden (1) was changed last; its latest session is 12. The boat (2) has session 21.
class ProjectStore : public testing::Test {
protected:
    ProjectStore()
    {
        writable(store.projects).set({project(2, "Boat", 10), project(1, "Garden", 20)});
        writable(store.sessions)
            .set({session(11, 1, "Session 1", 5), session(12, 1, "Session 4", 15),
                session(21, 2, "Hull", 30)});
    }
    void select(int projectID, int sessionID)
    {
        writable(store.selectedProjectID).set(uuid(projectID));
        writable(store.selectedSessionID).set(uuid(sessionID));
    }
    void archiveProject(int id)
    {
        store.updateProject(uuid(id), [](auto& project) { project.status = archivedProject; });
    }
    void archiveSession(int id)
    {
        writable(store.sessions).change([&](auto& sessions) {
            std::ranges::find(sessions, uuid(id), &QuillfernProjectSession::id)->status =
                archivedSession;
        });
    }
    QuillfernProjectSelection ensure() { return store.ensureActiveSelection({}, {}, at(60)); }
    QuillfernProjectSession storedSession(int id) const
    {
        return *std::ranges::find(store.sessions(), uuid(id), &QuillfernProjectSession::id);
    }
    void expectSelected(std::optional<QUuid> projectID, std::optional<QUuid> sessionID) const
    {
        EXPECT_EQ(store.selectedProjectID(), projectID);
        EXPECT_EQ(store.selectedSessionID(), sessionID);
    }

    QuillfernProjectStore store;
};

TEST_F(ProjectStore, KeepsASelectionInAnActiveProject)
{
    select(2, 21);
    archiveSession(21);
    EXPECT_EQ(ensure(), (QuillfernProjectSelection{uuid(2), uuid(21)}));
    EXPECT_EQ(storedSession(21).lastActivityAt, at(60));
    EXPECT_EQ(store.selectedProject()->updatedAt, at(60));
    EXPECT_EQ(store.selectedProject()->activeSessionID, uuid(21));
}

TEST_F(ProjectStore, FallsBackToTheLatestProjectAndSession)
{
    const QuillfernProjectSelection latest{uuid(1), uuid(12)};
    select(2, 11); // a session of the other project
    EXPECT_EQ(ensure(), latest);
    select(2, 21);
    archiveProject(2);
    EXPECT_EQ(ensure(), latest);
    expectSelected(uuid(1), uuid(12));
}

TEST_F(ProjectStore, CreatesAProjectWhenTheLatestHasNoActiveSession)
{
    archiveSession(11);
    archiveSession(12);
    const auto selection = store.ensureActiveSelection(" \n", QString(200, 'a'), at(60));
    expectSelected(selection.projectID, selection.sessionID);
    EXPECT_EQ(titles(store.projects()), QStringList({"Untitled project", "Boat", "Garden"}));
    EXPECT_EQ(store.projects()[0].activeSessionID, selection.sessionID);
    EXPECT_EQ(store.sessions()[0].title, QString(120, 'a'));
    EXPECT_EQ(store.sessions()[0].projectID, selection.projectID);

    QuillfernProjectStore empty;
    empty.ensureActiveSelection(" Tree\n house ", {}, at(0));
    EXPECT_EQ(empty.selectedProject()->title, "Tree house");
    EXPECT_EQ(empty.selectedSession()->title, "Session 1");
}

TEST_F(ProjectStore, AddsAProjectWithItsPlan)
{
    const auto active = QuillfernProjectPlanItemStatus::Active;
    const auto selection = store.addProject({.title = " ", .sourceSlug = " shed "}, at(60),
        {planItem(42, 1, "Roof", 1, active), planItem(41, 1, "Floor", 0)});
    expectSelected(selection.projectID, selection.sessionID);
    const auto& added = store.projects()[0];
    EXPECT_EQ(added.id, selection.projectID);
    EXPECT_EQ(added.title, "Untitled project");
    EXPECT_EQ(added.sourceSlug, "shed");
    EXPECT_EQ(added.activeSessionID, selection.sessionID);
    EXPECT_EQ(added.activePlanItemID, uuid(42));
    EXPECT_EQ(store.sessions()[0].id, selection.sessionID);
    EXPECT_EQ(titles(store.planItemsForProject(added.id)), QStringList({"Floor", "Roof"}));
}

TEST_F(ProjectStore, AppendsMessagesWithoutCopyingTheOthers)
{
    writable(store.messages).set({message(1, 11, 0, "first")});
    writable(store.messages).change([](auto& list) { list.reserve(10); });
    const auto* first = store.messages().data();
    std::size_t told = 0;
    const auto observation =
        store.messages.observeChanges([&](const auto& messages) { told = messages.size(); });
    store.addMessages({message(2, 11, 1, "second"), message(3, 11, 2, "third")});
    EXPECT_EQ(told, 3u);
    EXPECT_EQ(store.messages()[2].text, "third");
    EXPECT_EQ(store.messages().data(), first);
}

TEST_F(ProjectStore, SelectsOnlyWhatBelongsTogether)
{
    EXPECT_FALSE(store.selectProject(uuid(1), uuid(21)));
    EXPECT_FALSE(store.selectProject(uuid(9)));
    expectSelected({}, {});
    EXPECT_EQ(store.selectProject(uuid(1))->sessionID, uuid(12));
    EXPECT_EQ(store.selectProject(uuid(1), uuid(11))->sessionID, uuid(11));
    EXPECT_EQ(store.selectProject(uuid(1))->sessionID, uuid(11)) << "the remembered one";
    EXPECT_EQ(store.project(uuid(1))->updatedAt, at(20));

    store.updateProject(uuid(1), [](auto& project) { project.activeSessionID = uuid(99); });
    EXPECT_FALSE(store.selectProject(uuid(1)));
    expectSelected(uuid(1), uuid(11));
}

TEST_F(ProjectStore, FindsAProjectByItsSource)
{
    const auto guided = QuillfernProjectSourceType::GuidedTemplate;
    store.updateProject(uuid(2), [&](auto& project) {
        project.sourceType = guided;
        project.sourceSlug = "boat";
    });
    EXPECT_FALSE(store.selectExistingProject(guided, {}));
    EXPECT_FALSE(store.selectExistingProject(guided, "Boat"));
    EXPECT_FALSE(store.selectExistingProject(QuillfernProjectSourceType::Generated, "boat"));
    EXPECT_EQ(store.selectExistingProject(guided, "boat")->sessionID, uuid(21));
}

TEST_F(ProjectStore, NumbersNewSessions)
{
    const auto created = store.createSession(uuid(1), " ", at(60));
    ASSERT_TRUE(created);
    EXPECT_EQ(created->title, "Session 5");
    EXPECT_EQ(store.sessions()[0], *created);
    expectSelected(uuid(1), created->id);
    EXPECT_EQ(store.project(uuid(1))->activeSessionID, created->id);

    store.createSession(uuid(2), "Mast", at(61));
    EXPECT_EQ(store.nextSessionTitle(uuid(2)), "Session 3");
    store.createSession(uuid(2), "Session 9223372036854775807", at(62));
    EXPECT_EQ(store.nextSessionTitle(uuid(2)), "Session 9223372036854775807");
    archiveProject(2);
    EXPECT_FALSE(store.createSession(uuid(2), "Sail", at(63)));
}

TEST_F(ProjectStore, NumbersNewMessages)
{
    EXPECT_EQ(store.nextMessageSequence(uuid(11)), 0);
    writable(store.messages)
        .set({message(1, 11, 2, "a"), message(2, 11, 7, "b"), message(3, 11, 3, "c"),
            message(4, 12, std::numeric_limits<qint64>::max(), "d"), message(5, 21, -4, "e")});
    EXPECT_EQ(store.nextMessageSequence(uuid(11)), 8);
    EXPECT_EQ(store.nextMessageSequence(uuid(12)), std::numeric_limits<qint64>::max());
    EXPECT_EQ(store.nextMessageSequence(uuid(21)), -3);
}

TEST_F(ProjectStore, CleansGivenTexts)
{
    const auto updated = store.updateProjectDetails(uuid(1),
        {" ", "one\n\ntwo", QuillfernProjectSourceType::Generated, "",
            {{" soil ", " clay\n"}, {"sun", " "}}},
        at(60));
    ASSERT_TRUE(updated);
    EXPECT_EQ(updated->title, "Untitled project");
    EXPECT_EQ(updated->summary, "one two");
    EXPECT_EQ(updated->sourceSlug, std::nullopt);
    EXPECT_EQ(updated->context, (std::map<QString, QString>{{"soil", "clay"}}));

    EXPECT_FALSE(store.renameProject(uuid(1), "\n", at(61)));
    EXPECT_FALSE(store.renameProject(uuid(9), "Roof", at(61)));
    EXPECT_EQ(store.renameProject(uuid(1), " Roof ", at(61))->title, "Roof");

    const auto cut = normalizedMetadata({{QString(100, 'k'), QString(2500, 'v')}});
    EXPECT_EQ(cut, (std::map<QString, QString>{{QString(80, 'k'), QString(2000, 'v')}}));
}

TEST_F(ProjectStore, FinishesALiveRun)
{
    writable(store.liveRuns).set({{.id = uuid(31), .projectID = uuid(1), .sessionID = uuid(11)}});
    EXPECT_TRUE(store.hasResumableActivity(uuid(1)));
    EXPECT_FALSE(store.hasResumableActivity(uuid(2)));
    EXPECT_FALSE(store.finishLiveRun(uuid(9), at(60), "", {}));
    const auto run = store.finishLiveRun(uuid(31), at(60), QString(100, 'r'), {{"seconds", 3.5}});
    ASSERT_TRUE(run);
    EXPECT_EQ(run->endedAt, at(60));
    EXPECT_EQ(run->endReason, QString(80, 'r'));
    EXPECT_EQ(run->usageMetrics.at("seconds"), 3.5);
    EXPECT_EQ(storedSession(11).lastActivityAt, at(60));
    EXPECT_EQ(store.project(uuid(1))->updatedAt, at(60));
    EXPECT_EQ(store.finishLiveRun(uuid(31), at(61), " ", {})->endReason, std::nullopt);
}

TEST(ProjectStoreAutoRename, NamesOnlyWhatStillHasItsFirstTitles)
{
    struct Case {
        const char* text;
        const char* projectTitle = "Untitled project";
        const char* sessionTitle = "Session 1";
        QuillfernProjectSourceType sourceType = {};
        bool hasSecondSession = false;
    };
    const auto rename = [](const Case& c) {
        QuillfernProjectStore store;
        auto renamed = project(1, c.projectTitle, 0);
        renamed.sourceType = c.sourceType;
        writable(store.projects).set({renamed});
        writable(store.sessions).set({session(11, 1, c.sessionTitle, 0)});
        if (c.hasSecondSession) store.createSession(uuid(1), "Second", at(1));
        return store.autoRenameIfNeeded({uuid(1), uuid(11)}, c.text, at(60));
    };
    const auto result = rename({"  Plant  the\nhedge \n"});
    ASSERT_TRUE(result);
    EXPECT_EQ(result->project.title, "Plant the hedge");
    EXPECT_EQ(result->session.title, "Plant the hedge");
    EXPECT_EQ(result->session.updatedAt, at(60));
    EXPECT_EQ(result->session.lastActivityAt, at(0));

    EXPECT_TRUE(rename({"Hedge", "First project"}));

    for (const Case& c : {Case{" \n"}, {"Session 12"}, {"session  SUMMARY"}, {" untitled project"},
             {"Hedge", "Garden"}, {"Hedge", "Untitled project", "Session 2"},
             {"Hedge", "Untitled project", "Session 1", QuillfernProjectSourceType::Generated},
             {"Hedge", "Untitled project", "Session 1", {}, true}})
        EXPECT_FALSE(rename(c)) << c.text << c.projectTitle << c.sessionTitle;
    EXPECT_TRUE(rename({"Session twelve"}));
}

TEST(SessionNumber, IsReadFromWholeNumbersOnly)
{
    for (const auto& [title, number] : std::vector<std::pair<const char*, std::optional<qint64>>>{
             {" Session 12\n", 12}, {"Session +3", 3}, {"Session ", {}}, {"Session  3", {}},
             {"Session 3b", {}}, {"session 3", {}}, {"Session 9223372036854775808", {}}, {"3", {}}})
        EXPECT_EQ(sessionNumber(title), number) << title;
}

TEST_F(ProjectStore, TakesOverWhatTheServerHolds)
{
    select(2, 21);
    writable(store.planItems).set({planItem(41, 1, "Dig", 0), planItem(42, 2, "Hull", 0)});
    writable(store.messages).set({message(51, 12, 0, "kept"), message(52, 21, 0, "gone")});
    store.applyServerProjects(
        {project(3, "Shed", 5), project(1, "Garden", 20), project(4, " ", 90)},
        {session(12, 1, "Session 4", 15), session(31, 3, "\t", 1)},
        {planItem(44, 3, "Roof", 2), planItem(43, 3, " Floor ", 1), planItem(45, 3, "   ", 0)},
        {{.id = uuid(61), .startedAt = at(1)}, {.id = uuid(62), .startedAt = at(2)}});

    EXPECT_EQ(titles(store.projects()), QStringList({"Garden", "Shed"}));
    EXPECT_EQ(titles(store.sessions()), QStringList("Session 4"));
    EXPECT_EQ(titles(store.planItemsForProject(uuid(1))), QStringList("Dig")) << "no plan came";
    EXPECT_EQ(titles(store.planItemsForProject(uuid(3))), QStringList({" Floor ", "Roof"}));
    EXPECT_EQ(store.planItems().size(), 3u);
    EXPECT_EQ(store.messages().size(), 1u);
    EXPECT_EQ(store.liveRuns()[0].id, uuid(62));
    expectSelected(uuid(1), uuid(12));

    store.applyServerProjects({}, {}, {}, {});
    EXPECT_TRUE(store.projects().empty() && store.sessions().empty() && store.messages().empty()
        && store.planItems().empty() && store.liveRuns().empty());
    expectSelected({}, {});
}

TEST_F(ProjectStore, ReplacesTheSessionsOfAProject)
{
    writable(store.messages)
        .set({message(51, 11, 0, "gone"), message(52, 21, 0, "kept"),
            message(53, 99, 0, "of no session")});
    store.replaceSessions({session(13, 1, "New", 50), session(14, 1, "", 60)}, uuid(1));
    EXPECT_EQ(titles(store.sessions()), QStringList({"New", "Hull"}));
    ASSERT_EQ(store.messages().size(), 1u);
    EXPECT_EQ(store.messages()[0].text, "kept");
}

TEST_F(ProjectStore, ReplacesTheMessagesOfASession)
{
    writable(store.messages).set({message(51, 11, 0, "old"), message(52, 12, 0, "other")});
    auto event = message(53, 11, 2, "");
    event.kind = QuillfernProjectMessageKind::SystemEvent;
    store.replaceMessages({event, message(54, 11, 3, " \n"), message(55, 11, 1, "new")}, uuid(11));
    const auto loaded = store.messagesForSession(uuid(11));
    ASSERT_EQ(loaded.size(), 2u);
    EXPECT_EQ(loaded[0].text, "new");
    EXPECT_EQ(loaded[1], event);
    EXPECT_EQ(store.messages().size(), 3u);
}

TEST_F(ProjectStore, RemovesAProjectWithAllThatBelongsToIt)
{
    select(1, 12);
    writable(store.messages).set({message(51, 11, 0, "a")});
    writable(store.planItems).set({planItem(41, 1, "Dig", 0), planItem(42, 2, "Hull", 0)});
    EXPECT_FALSE(store.removeProject(uuid(9)));
    EXPECT_TRUE(store.removeProject(store.projects()[1].id));
    EXPECT_EQ(titles(store.projects()), QStringList("Boat"));
    EXPECT_EQ(titles(store.sessions()), QStringList("Hull"));
    EXPECT_EQ(titles(store.planItems()), QStringList("Hull"));
    EXPECT_TRUE(store.messages().empty());
    expectSelected(uuid(2), uuid(21));
}

TEST_F(ProjectStore, ForgetsAnArchivedSelectedSessionWhenAnotherProjectGoes)
{
    select(1, 12);
    archiveSession(12);
    store.removeProject(uuid(2));
    expectSelected(uuid(1), {});
}

TEST_F(ProjectStore, ClearsEverythingButAnEmptyStore)
{
    select(1, 12);
    EXPECT_EQ(store.clearAllProjects(), (std::vector{uuid(2), uuid(1)}));
    expectSelected({}, {});
    EXPECT_TRUE(store.sessions().empty());
    select(1, 12);
    EXPECT_TRUE(store.clearAllProjects().empty());
    expectSelected(uuid(1), uuid(12));
}

TEST(ProjectOrders, KeepEqualRecordsInTheirPlaces)
{
    EXPECT_EQ(titles(inProjectOrder({project(1, "a", 1), project(2, "b", 2), project(3, "c", 1)})),
        QStringList({"b", "a", "c"}));
    EXPECT_EQ(titles(inPlanOrder(
                  {planItem(1, 1, "a", 1), planItem(2, 1, "b", 0), planItem(3, 1, "c", 1)})),
        QStringList({"b", "a", "c"}));
}

TEST(MessageListOrder, SortsBySequenceInASessionAndByTimeBetweenSessions)
{
    const auto at = [](int sessionID, qint64 sequence, int minute) {
        auto result = message(int(sequence), sessionID, sequence, "text");
        result.createdAt = ::at(minute);
        return result;
    };
    using List = std::vector<QuillfernProjectMessage>;
    EXPECT_EQ(inMessageListOrder({at(1, 3, 1), at(1, 1, 3), at(1, 2, 2)}),
        (List{at(1, 1, 3), at(1, 2, 2), at(1, 3, 1)}));
    EXPECT_EQ(inMessageListOrder({at(1, 5, 9), at(2, 1, 4), at(3, 7, 4), at(4, 2, 1)}),
        (List{at(4, 2, 1), at(2, 1, 4), at(3, 7, 4), at(1, 5, 9)}));

    // Times that run against the sequences make messages come before each other in circles.
    List circles;
    for (int index = 0; index < 500; ++index)
        circles.push_back(at(index % 3, index, (500 - index) * (index % 5)));
    const List sorted = inMessageListOrder(circles);
    EXPECT_TRUE(std::ranges::is_permutation(sorted, circles));
}

TEST_F(ProjectStore, AnnouncesTheProjectBeforeTheSession)
{
    QStringList events;
    const auto onProject =
        store.selectedProjectID.observeChanges([&](const auto&) { events.append("project"); });
    const auto onSession =
        store.selectedSessionID.observeChanges([&](const auto&) { events.append("session"); });
    store.selectProject(uuid(1));
    EXPECT_EQ(events, QStringList({"project", "session"}));
}

}
