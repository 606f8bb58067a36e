#include "memory/GeminiLiveSessionContextSupplement.h"
#include "memory/GeminiLiveSessionHistoryEntry.h"
#include "memory/OlderMemoryFiles.h"

#include <QTemporaryDir>

#include <gmock/gmock.h>

namespace {

using Summary = GeminiLiveSessionSummary;
using History = GeminiLiveSessionHistoryEntry;
using Supplement = GeminiLiveSessionContextSupplement;
using testing::ElementsAre;

const QDateTime ten(QDate(2026, 3, 1), QTime(10, 0), Qt::UTC);

TEST(SessionSummary, IsCleanedAndCut)
{
    Summary summary{.titleText = " \n",
        .summaryText = " It  went\nwell ",
        .completedItems = {" Did  it ", "did it", " "},
        .decisions = {QString(300, 'x'), "2", "", "3", "4", "5", "6", "7"},
        .memoryUpdate = GeminiLiveWorkflowMemoryUpdate{
            {"remotion-project-created", " CLAUDE-CODE-INSTALLED "}, " "}};
    const auto clean = summary.normalized();
    ASSERT_TRUE(clean);
    EXPECT_EQ(clean->titleText, "Session summary");
    EXPECT_EQ(clean->summaryText, "It went well");
    EXPECT_EQ(clean->completedItems, QStringList("Did it"));
    EXPECT_EQ(clean->decisions, QStringList({QString(220, 'x'), "2", "3", "4", "5", "6"}));
    EXPECT_EQ(clean->memoryUpdate,
        (GeminiLiveWorkflowMemoryUpdate{
            {"claude-code-installed", "remotion-project-created"}, {}}));

    summary.memoryUpdate = GeminiLiveWorkflowMemoryUpdate{{"unknown"}, {}};
    EXPECT_FALSE(summary.normalized()->memoryUpdate);
}

TEST(SessionSummary, NeedsContent)
{
    EXPECT_FALSE((Summary{.titleText = "Title",
                      .memoryUpdate = {{{}, "Next"}},
                      .profileFacts = {{"a", UserProfileFactKind::Goal, "k", "v"}}})
            .normalized());
    EXPECT_TRUE(Summary{.nextSteps = {"Rest"}}.normalized());
    const auto empty = fromJson<Summary>(Json::object());
    EXPECT_EQ(empty, Summary());
    EXPECT_EQ(empty.titleText, "Session summary");
    EXPECT_FALSE(empty.normalized());
}

TEST(SessionSummary, ReadsAsText)
{
    EXPECT_EQ(Summary{.titleText = "Title"}.displayText(), "Title");
    EXPECT_EQ((Summary{.titleText = "Title",
                   .summaryText = "Text",
                   .completedItems = {"a", "b"},
                   .decisions = {"c"},
                   .blockers = {"d"},
                   .nextSteps = {"e"}})
                  .displayText(),
        "Title\n\nText\n\nDone\n- a\n- b\n\nDecisions\n- c\n\nBlockers\n- d\n\nNext\n- e");
}

TEST(SessionSummary, TellsTheNextSessionOfEachKind)
{
    const QDate day(2026, 3, 1);
    EXPECT_EQ((Summary{.summaryText = "Text", .decisions = {"c"}, .nextSteps = {"e", "f"}})
                  .memoryText(day),
        "As of 2026-03-01 — Next: e; f — Decided: c — Text");
    EXPECT_EQ(
        (Summary{.completedItems = {"a", "b"}}).memoryText(day), "As of 2026-03-01 — Done: a; b");

    const auto longItems = [](const QString& subject) {
        QStringList items;
        for (int number = 0; number < 6; ++number)
            items += subject + QString(210, 'x') + QString::number(number);
        return items;
    };
    const Summary summary{.summaryText = QString(1500, 'y'),
        .decisions = longItems("c"),
        .blockers = longItems("d"),
        .nextSteps = longItems("e")};
    const QString kept = summary.memoryText(day).left(2000);
    for (const auto* items : {&summary.decisions, &summary.blockers, &summary.nextSteps})
        EXPECT_TRUE(kept.contains(items->front()));
}

TEST(SessionHistory, RepairsAnEntry)
{
    const QUuid id = QUuid::createUuid();
    std::set<QUuid> usedIDs;
    const auto speaker = GeminiLiveTranscriptSpeaker::Gemini;
    const History messy{id, ten.addSecs(60), ten, -3, " user \n stopped ", Summary(),
        {{5, speaker, "a  <ctrl46>b"}, {9, speaker, "<ctrl1> "}, {12, speaker, "c"}}};

    auto empty = messy;
    empty.transcriptEntries.pop_back();
    empty.transcriptEntries.erase(empty.transcriptEntries.begin());
    EXPECT_FALSE(GeminiLiveSessionHistoryStore::normalizedEntry(empty, usedIDs));
    EXPECT_TRUE(usedIDs.empty());

    const auto clean = GeminiLiveSessionHistoryStore::normalizedEntry(messy, usedIDs);
    EXPECT_EQ(clean,
        (History{id, ten, ten.addSecs(60), 0, "user_stopped", {},
            {{1, speaker, "a b"}, {2, speaker, "c"}}}));
    EXPECT_EQ(transcriptText(clean->transcriptEntries), "Quillfern: a b\nQuillfern: c");

    auto repeated = messy;
    repeated.endReason = " ";
    repeated.durationSeconds = std::nan("");
    const auto second = GeminiLiveSessionHistoryStore::normalizedEntry(repeated, usedIDs);
    EXPECT_NE(second->id, id);
    EXPECT_EQ(second->endReason, "unknown");
    EXPECT_EQ(second->durationSeconds, 0);
    EXPECT_EQ(usedIDs.size(), 2u);
}

TEST(SessionHistory, KeepsWhatWasTypedAsItWasWritten)
{
    const History talk{
        .transcriptEntries = {{1, GeminiLiveTranscriptSpeaker::User, "two\n  lines"}}};
    std::set<QUuid> usedIDs;
    EXPECT_EQ(GeminiLiveSessionHistoryStore::normalizedEntry(talk, usedIDs)->transcriptEntries,
        talk.transcriptEntries);
}

TEST(SessionHistory, IsStoredUnderItsKeys)
{
    const Json json = Json::parse(R"({
        "id": "0F8FAD5B-D9CB-469F-A165-70867728950E",
        "startedAt": "2026-03-01T10:00:00Z", "endedAt": "2026-03-01T10:01:00Z",
        "durationSeconds": 60.0, "endReason": "failed",
        "summary": {"titleText": "T", "summaryText": "S", "completedItems": ["a"], "decisions": [],
            "blockers": [], "nextSteps": [], "memoryUpdate": {"completedMilestoneIDs": []},
            "profileFacts": [{"id": "a", "kind": "goal", "key": "k", "value": "v", "confidence": 0.5,
                "provenance": "session_summary", "updated_at": "2026-03-01T10:00:00Z"}]},
        "transcriptEntries": [{"id": 1, "speaker": "user", "text": "Hi"}]})");
    EXPECT_EQ(toJson(fromJson<History>(json)).dump(), json.dump()) << "the same members in order";

    auto broken = json;
    broken.erase("transcriptEntries");
    EXPECT_THROW(fromJson<History>(broken), JsonError);
    broken = json;
    broken["startedAt"] = "today";
    EXPECT_THROW(fromJson<History>(broken), JsonError);
    broken = json;
    broken.erase("summary");
    EXPECT_FALSE(fromJson<History>(broken).summary);
}

TEST(SessionHistory, RemovesItsOlderFilesOnly)
{
    const QTemporaryDir folder;
    for (const char* name : {"session-history.json", "workflow-memory.json", "settings.json"})
        EXPECT_TRUE(QFile(folder.filePath(name)).open(QFile::WriteOnly));
    removeOlderMemoryFiles(QDir(folder.path()));
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files), QStringList("settings.json"));
}

TEST(ContextSupplement, ReadsWhatAModelSends)
{
    const auto parse = [](const char* json) {
        return Supplement::parseContextSupplementArguments(Json::parse(json));
    };
    EXPECT_EQ(
        parse(
            R"({"visual_context_notes": "one; two\nthree", "implicit_decisions": [" A  b", "a B", 1, "", "c"],
                  "unrecordedBlockers": 3, "unrecorded_blockers": ["d"], "confidence": " HIGH "})"),
        (Supplement{{"one", "two", "three"}, {"A b", "c"}, {}, Supplement::Confidence::High}));
    for (const char* json : {"{}", "[]", "null", R"({"confidence": 1, "visualContextNotes": {}})",
             R"({"confidence": "sure", "implicitDecisions": null, "implicit_decisions": ["a"]})"})
        EXPECT_EQ(parse(json), Supplement()) << json;
}

TEST(ContextSupplement, LimitsItsLists)
{
    QStringList notes{"1", " 1", "2", "3", "4", "5", QString(300, 'x'), "6"};
    const auto supplement =
        Supplement::parseContextSupplementArguments({{"visualContextNotes", toJson(notes)},
            {"implicitDecisions", {QString(300, 'x').toStdString()}}});
    EXPECT_EQ(
        supplement.visualContextNotes, QStringList({"1", "2", "3", "4", "5", QString(260, 'x')}));
    EXPECT_EQ(supplement.implicitDecisions, QStringList(QString(220, 'x')));
    EXPECT_EQ(toJson(Supplement()).dump(),
        R"({"visualContextNotes":[],"implicitDecisions":[],"unrecordedBlockers":[],"confidence":"low"})");
}

}
