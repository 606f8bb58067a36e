#include "projects/ProjectAtWork.h"
#include "ProjectFixtures.h"
#include "base/Text.h"
#include "memory/GeminiLiveSessionSummary.h"
#include "projects/ProjectContext.h"

#include <gtest/gtest.h>

namespace {

using Selection = QuillfernProjectSelection;
using enum QuillfernProjectSourceType;

class ProjectAtWorkTest : public testing::Test {
protected:
    Selection add(const QString& title, QuillfernProjectSourceType source = Generated)
    {
        return store.addProject({.title = title, .sourceType = source, .sourceSlug = title}, at(0),
            {planItem(++itemCount, 0, title + "'s step", 0)});
    }
    QString titleAtWork() const { return atWork.project() ? atWork.project()->title : "none"; }
    QString planAtWork() const
    {
        return atWork.plan() ? atWork.plan()->tasks[0].labelText : "none";
    }

    ManualClock clock{at(0)};
    int itemCount = 0;
    ChallengeMilestoneManager challenges{clock};
    QuillfernProjectStore store;
    ProjectAtWork atWork{store, challenges};
};

TEST_F(ProjectAtWorkTest, IsTheSessionsElseTheSelectedOne)
{
    EXPECT_EQ(atWork.selection(), std::nullopt);
    const Selection blog = add("Blog");
    const Selection other = add("Other");
    EXPECT_EQ(planAtWork(), "Other's step");
    store.selectProject(blog.projectID);
    atWork.beginSession(blog, at(0));
    store.selectProject(other.projectID); // only a look
    EXPECT_EQ(atWork.selection(), blog);
    EXPECT_EQ(planAtWork(), "Blog's step");

    atWork.endSession();
    EXPECT_EQ(store.selectedProjectID(), blog.projectID) << "also for the next session";
    store.selectProject(other.projectID);
    atWork.endSession();
    EXPECT_EQ(atWork.selection(), other) << "that one was over";
}

TEST_F(ProjectAtWorkTest, IsNoneWhenTheSessionsWasDeleted)
{
    const Selection other = add("Other");
    const Selection blog = add("Blog");
    atWork.beginSession(blog, at(0));
    store.removeProject(blog.projectID);
    EXPECT_EQ(atWork.selection(), std::nullopt);
    EXPECT_EQ(titleAtWork() + planAtWork(), "nonenone");
    atWork.endSession();
    EXPECT_EQ(atWork.selection(), other);
}

TEST_F(ProjectAtWorkTest, ShowsThePlanOfAChallengeWhileTheUserDoesIt)
{
    add("piano", ChallengeTemplate);
    EXPECT_EQ(planAtWork(), "none");
    challenges.startChallenge(ChallengeRecord::starting("piano", "Piano", 30, {}, at(0)));
    EXPECT_EQ(planAtWork(), "piano's step");
    challenges.pause("piano");
    EXPECT_EQ(planAtWork(), "none");
}

TEST(ProjectContext, TellsTheNewestDecisionBesideALongSummary)
{
    const auto items = [](int length) {
        QStringList items;
        for (const char letter : {'a', 'b', 'c', 'd', 'e', 'f'}) items += QString(length, letter);
        return items;
    };
    const QDate day(2027, 1, 5);
    const GeminiLiveSessionSummary summary{
        .decisions = {"Single nights"}, .blockers = items(140), .nextSteps = items(140)};
    const auto context = withDecisions({}, items(100), day.addDays(-1));
    const QuillfernProject project{
        .context = withDecisions(
            withWorkingSummary(context, summary.memoryText(day)), summary.decisions, day)};
    const QString told = workingSummary(project);
    EXPECT_TRUE(told.contains("Single nights")) << told.toStdString();
    EXPECT_TRUE(told.contains(items(100)[0])) << "older ones, too";
    EXPECT_LE(told.size(), 2000);

    // Where there is little room, both have half of it.
    const QString brief = workingSummary(project, 600);
    EXPECT_TRUE(brief.startsWith(told.left(300))) << brief.toStdString();
    EXPECT_TRUE(brief.contains("Decided before")) << brief.toStdString();
    EXPECT_EQ(brief.size(), 600);
    EXPECT_EQ(workingSummary(project, -1), "");

    // What was said since then goes first, and doesn't grow from talk to talk.
    QuillfernProject later = project;
    for (int talk = 0; talk < 3; ++talk)
        later.context = withUnsummedWords(later.context, QString("👩‍🍳").repeated(900), day);
    for (const auto& [length, count] : {std::pair(2000, 1000 - 27), {600, 300 - 13}}) {
        const QString both = workingSummary(later, length);
        EXPECT_EQ(both.count("👩‍🍳"), count);
        EXPECT_TRUE(both.contains("👩‍🍳 (2027-01-05) — " + told.left(100)))
            << both.toStdString();
        EXPECT_LE(characterCount(both), length);
    }
    later.context = withUnsummedWords(later.context, "Dear Ann,\n\nsee you", day);
    EXPECT_TRUE(unsummedWords(later).contains("Dear Ann, see you")) << "one paragraph";
    EXPECT_EQ(workingSummary({.context = withWorkingSummary(later.context, "Done")}),
        workingSummary({.context = withWorkingSummary(project.context, "Done")}));
}

TEST(ProjectContext, TellsAllThatWasSaidWhereThereIsRoom)
{
    const QString said = QString("We sing at nine. ").repeated(110);
    const auto context = withUnsummedWords({}, said, QDate(2027, 1, 5));
    EXPECT_EQ(workingSummary({.context = context}).count("We sing at nine."), 110);
}

TEST(ProjectContext, WhoeverWritesReplacesOnlyWhatTheyHaveRead)
{
    // So long that it isn't told whole beside what was said
    QStringList prices;
    for (int number = 100; number < 160; ++number) prices += QString("%1 costs 3.50.").arg(number);
    const QDate day(2027, 1, 5);
    const QuillfernProject project{
        .context = withDecisions(withUnsummedWords(withWorkingSummary({}, prices.join(' ')),
                                     QString("We sing at nine. ").repeated(110), day),
            {"No nuts"}, day)};
    const ProjectNotes told = projectNotes(project);
    const QString all = workingSummary(project);
    ASSERT_FALSE(all.contains(prices.last()));

    const auto later = withNotedSummary(project.context, "Ann comes.", told);
    const struct {
        const char* name;
        ProjectContext before;
        QString written;
        ProjectNotes told;
        bool areReadPricesLeft;
    } cases[] = {
        {"with what they were told", project.context, "Tom comes. " + all, told, true},
        {"without it", project.context, "Tom comes.", told, false},
        {"who was told nothing", project.context, "Tom comes.", {}, true},
        {"while another one wrote", later, "Tom comes.", told, false},
    };
    for (const auto& [name, before, written, read, areReadPricesLeft] : cases) {
        SCOPED_TRACE(name);
        const QuillfernProject after{.context = withNotedSummary(before, written, read)};
        const QString notes = projectNotes(after, 4000).summary;
        EXPECT_TRUE(notes.startsWith("Tom comes."));
        EXPECT_EQ(notes.contains("Ann comes."), before == later);
        for (const QString& price : prices)
            EXPECT_EQ(notes.count(price), areReadPricesLeft || !told.summary.contains(price))
                << price.toStdString() << " in " << notes.toStdString();
        EXPECT_FALSE(notes.contains("We sing") || notes.contains("No nuts")) << "is kept beside it";
        EXPECT_EQ(unsummedWords(after), unsummedWords(project));
    }
}

TEST(ProjectContext, KeepsLongInstructionsWhenDetailsChange)
{
    QuillfernProjectStore store;
    const SessionInstructions long12000{.text = QString(11000, 'x') + " " + QString(2000, 'y'),
        .workflowID = GeminiLiveSessionWorkflowID::WeeklyProductVideo};
    const QuillfernProjectDetails details{
        .title = "Video", .summary = "Sum", .sourceType = GuidedTemplate, .sourceSlug = "video-1"};
    auto guided = details;
    guided.context = withWorkingSummary(withInstructions({}, long12000), "Half done");
    const QUuid id = store.addProject(guided, at(0)).projectID;
    auto changed = details;
    changed.context = {{"verified_at", "today"}};
    const auto project = *store.updateProjectDetails(id, changed, at(1));
    EXPECT_EQ(project.context.at("verified_at"), "today");
    EXPECT_EQ(workingSummary(project), "Half done");

    // As it comes back from the server
    const auto instructions = sessionInstructions(fromJson<QuillfernProject>(toJson(project)));
    EXPECT_EQ(instructions.text, long12000.text.left(12000));
    EXPECT_EQ(instructions.workflowID, long12000.workflowID);
    EXPECT_EQ(instructions.guide, (SessionInstructions::Guide{"Video", "Sum", "video-1", {}}));

    changed.context = withInstructions({}, {.text = " "});
    const auto emptied = *store.updateProjectDetails(id, changed, at(2));
    EXPECT_TRUE(hasKnownInstructions(emptied)) << "there are none";
    EXPECT_EQ(sessionInstructions(emptied).workflowID, std::nullopt);
    EXPECT_EQ(sessionInstructions(emptied).guide, std::nullopt);
    EXPECT_FALSE(hasKnownInstructions({}));
}

}
