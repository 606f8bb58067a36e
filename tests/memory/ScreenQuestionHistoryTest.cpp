#include "memory/ScreenQuestionHistoryStore.h"

#include <gmock/gmock.h>

namespace {

using namespace ScreenQuestionHistoryStore;
using Entry = ScreenQuestionHistoryEntry;

const QDateTime ten(QDate(2026, 3, 1), QTime(10, 0), Qt::UTC);
const QUuid thread = QUuid::createUuid();

Entry entry(const QString& question, int minute = 0, const QUuid& workThread = thread)
{
    return {QUuid::createUuid(), workThread, "Thread " + question, ten.addSecs(minute * 60),
        question, "Answer", "Detail", GeminiScreenAnalysisConfidence::High, "model", false, false};
}

QStringList questions(const Entries& entries)
{
    QStringList texts;
    for (const Entry& entry : entries) texts += entry.questionText;
    return texts;
}

TEST(ScreenQuestionHistory, CleansEntries)
{
    Entry messy = entry(" What\nis  this? ");
    messy.workThreadTitle = " ";
    messy.answerText = QString(500, 'a');
    messy.detailText = " \n";
    messy.model = "";
    Entry detailed = entry("b");
    detailed.detailText = "\n" + QString("line\n").repeated(3000);
    Entry unanswered = entry("c");
    unanswered.answerText = " ";

    const auto clean = normalizedEntries({messy, detailed, unanswered, entry(" ")});
    ASSERT_EQ(clean.size(), 2u);
    EXPECT_EQ(clean[0].questionText, "What is this?");
    EXPECT_EQ(clean[0].workThreadTitle, "What is this?");
    EXPECT_EQ(clean[0].answerText, QString(420, 'a'));
    EXPECT_EQ(clean[0].detailText, clean[0].answerText);
    EXPECT_FALSE(clean[0].hasSeparateDetail());
    EXPECT_EQ(clean[0].model, "unknown");
    EXPECT_EQ(clean[1].detailText, QString("line\n").repeated(2400));
}

TEST(ScreenQuestionHistory, KeepsTheNewestUnderUniqueIDs)
{
    Entries entries;
    for (int minute = 0; minute < 250; ++minute) entries.push_back(entry("q", minute));
    Entry added = entry("new", 249);
    added.id = entries.back().id;
    const auto history = appending(added, entries);
    ASSERT_EQ(history.size(), 200u);
    EXPECT_EQ(history[0], added) << "the new entry keeps its id and comes before its equals";
    EXPECT_NE(history[1].id, added.id);
    EXPECT_EQ(history.back().askedAt, ten.addSecs(51 * 60));
}

TEST(ScreenQuestionHistory, MergesCopiesOfAnEntry)
{
    const Entry server = entry("Why?");
    Entry sameContent = server;
    sameContent.id = QUuid::createUuid();
    sameContent.questionText = "WHY?";
    sameContent.askedAt = server.askedAt.addMSecs(900);
    Entry sameID = entry("How?", 1);
    sameID.id = server.id;
    Entry otherThread = server;
    otherThread.id = QUuid::createUuid();
    otherThread.workThreadID = QUuid::createUuid();
    EXPECT_THAT(mergedEntries({server}, {sameContent, sameID, otherThread}),
        testing::ElementsAre(server, otherThread));
}

TEST(ScreenQuestionHistory, GroupsThreadsNewestFirst)
{
    const QUuid other = QUuid::createUuid();
    const auto groups =
        threadGroups({entry("a", 1), entry("b", 3, other), entry("c", 2), entry("d", 0, other)});
    ASSERT_EQ(groups.size(), 2u);
    EXPECT_EQ(groups[0].id, other);
    EXPECT_EQ(groups[0].titleText, "Thread b");
    EXPECT_EQ(groups[0].latestAskedAt(), ten.addSecs(180));
    EXPECT_LT(ScreenQuestionHistoryThreadGroup().latestAskedAt(), ten.addYears(-1000));
    EXPECT_EQ(questions(groups[0].entries), QStringList({"b", "d"}));
    EXPECT_EQ(questions(groups[1].entries), QStringList({"c", "a"}));
}

TEST(ScreenQuestionHistory, ReadsAnEntryWithoutAThread)
{
    const Entry original = entry("Why?");
    Json json = toJson(original);
    EXPECT_EQ(fromJson<Entry>(json), original);
    EXPECT_EQ(json.begin().key(), "id");

    json["work_thread_id"] = nullptr;
    json.erase("work_thread_title");
    EXPECT_EQ(fromJson<Entry>(json).workThreadID, original.id);
    EXPECT_EQ(fromJson<Entry>(json).workThreadTitle, "Why?");
    json["question_text"] = " ";
    EXPECT_EQ(fromJson<Entry>(json).workThreadTitle, "Screen task");
    json["confidence"] = "sure";
    EXPECT_THROW(fromJson<Entry>(json), JsonError);
}

TEST(ScreenQuestionHistory, CopiesAnEntryAsText)
{
    Entry copied = entry("Why?");
    EXPECT_EQ(copied.copyText(), "Question\nWhy?\n\nAnswer\nAnswer\n\nDetail\nDetail");
    copied.detailText = " Answer ";
    EXPECT_EQ(copied.copyText(), "Question\nWhy?\n\nAnswer\nAnswer");
}

}
