#include "memory/GeminiLiveConversationTranscriptStore.h"
#include "memory/TranscriptText.h"

#include <gtest/gtest.h>

namespace {

using Store = GeminiLiveConversationTranscriptStore;
using enum GeminiLiveTranscriptSpeaker;

const QDateTime start(QDate(2026, 3, 1), QTime(9, 0), Qt::UTC);
QDateTime at(double seconds) { return start.addMSecs(qint64(seconds * 1000)); }

TEST(Transcript, JoinsTheChunksOfAnUtterance)
{
    for (const auto& [first, second, merged] :
        std::vector<std::array<const char*, 3>>{{"Hello", "Hello there", "Hello there"},
            {"Hello", "there", "Hello there"}, {"Hello there", "there", "Hello there"},
            {"I want to", "to go home", "I want to go home"},
            {"I want to go home", "go home now", "I want to go home now"},
            {"one two", "two one two", "one two one two"}, {"This", "is", "This is"},
            {"This is a", "a", "This is a"}, {"a banana", "ana", "a banana ana"},
            {"Hello", ", my name", "Hello, my name"}, {"Done", "?!", "Done?!"},
            {"Use", ".NET", "Use .NET"}, {"git add", "git add .", "git add ."},
            {"0 7", " 7", "0 7 7"}, {"very", " very far", "very very far"},
            {"Yes", " Yes, yes", "Yes Yes, yes"}, {"Hello", " , my name", "Hello, my name"},
            {"I want to", " I want to go", "I want to go"}})
        EXPECT_EQ(mergedTranscriptText(first, second), merged);
}

TEST(Transcript, KeepsWhatIsSaidTwice)
{
    for (const auto speaker : {User, Gemini}) {
        Store store({});
        const qint64 place = store.reserveEntry(speaker, at(0));
        for (const char* digit : {"0", " 7", "<ctrl46> 7", " 7", " 2", " 2"})
            store.insertChunk(digit, speaker, place, at(0));
        for (const char* digit : {" 2", " 5", " 5"}) store.appendChunk(digit, speaker, at(1));
        store.completeCurrentEntry(speaker, at(1));
        store.appendChunk(" Yes", speaker, at(9));
        store.completeCurrentEntry(speaker, at(9));
        store.appendChunk(" Yes", speaker, at(10));
        EXPECT_EQ(store.transcriptText(speaker), "0 7 7 7 2 2 2 5 5\nYes\nYes");
    }
}

TEST(Transcript, KeepsWhatIsTypedAsItWasWritten)
{
    const QString written = "Function call arguments  are\n  like clockwork, tool_call: {}";
    Store store({});
    store.appendEntry(" " + written + "\n", User, at(0));
    EXPECT_EQ(store.transcriptText(User), written);
    EXPECT_EQ(store.entries().front().text, written);
}

TEST(Transcript, DropsWhatIsNoSpeech)
{
    for (const char* text : {" <ctrl46>  ", "", "[quillfern current screen context] Terminal",
             "[/quillfern delegated screen analysis result]",
             "tool_call: update_live_todo_plan with tasks", "Function call {}",
             "toolcall arguments", "update_live_todo_plan(tasks: 3)", "web_search: weather",
             "[{\"toolcall\": 1}]", "``` think_in_detail", "```json\n{\"hidePlan\": true}\n```",
             R"([{"id": "Give Options"}, {"actionId": "learn_more", "label": "More"}])",
             R"({"clearActions": true})", R"({"actions": [{"id": "next"}], "hideActions": false})",
             R"({"labelText": "Open it", "status": "DONE"})",
             R"({"titleText": "Plan", "tasks": [{"labelText": "Open", "status": "active"}]})",
             R"({"milestoneNumber": 1, "dayStart": 1, "dayEnd": 7, "extra": null})",
             R"({"id": "a", "milestones": [{"milestoneNumber": 1, "dayStart": 1, "dayEnd": 7}]})",
             R"({"challengeID": "a", "currentDay": null})",
             R"({"challengeID": "a", "completedStepIDs": ["s"]})",
             R"({"challengeID": "a", "completedMilestoneReflections":
                [{"milestoneNumber": 1, "reflection": "Good"}]})",
             R"({"question": "What does this say?"})",
             R"({"titleText": "Open it", "bodyText": "In the menu"})"})
        EXPECT_EQ(sanitizedTranscriptChunk(text), QString()) << text;
}

TEST(Transcript, KeepsSpeechThatOnlyLooksLikeATool)
{
    for (const char* text : {"Tool call went fine", "Use web_search for that",
             "```json {\"hidePlan\": false} ```", "```{\"hidePlan\":true}```",
             "```json {\"hidePlan\": true}", R"({"tasks": []})", R"([{"id": "open-settings"}])",
             R"([{"id": "next"}, 1])", R"({"hidePlan": true, "tasks": []})", "{}", "[]", "[[]]",
             R"({"id": "next", "other": 1})", R"({"id": 1})",
             R"({"labelText": "a", "status": "open"})", R"({"challengeID": "a"})",
             R"({"challengeID": "a", "completedStepIDs": [1]})",
             R"({"milestones": [{"dayStart": 1}]})", R"({"title": "Home"})", "{broken", "{1e999}"})
        EXPECT_EQ(sanitizedTranscriptChunk(text), text);
    EXPECT_EQ(sanitizedTranscriptChunk("  a<ctrl1>\n\n b  "), "a b");
    const QString bottomless(500000, '[');
    EXPECT_EQ(sanitizedTranscriptChunk(bottomless), bottomless);
    const QString deep = bottomless + QString(500000, ']');
    EXPECT_EQ(sanitizedTranscriptChunk(deep), deep);
}

TEST(Transcript, BeginsAnEntryAfterAPauseOrForAnotherSpeaker)
{
    Store store({});
    store.appendChunk("Hello", User, at(0));
    store.appendChunk("again", User, at(3.5));
    EXPECT_EQ(store.transcriptText(), "You: Hello again");
    EXPECT_EQ(store.appendChunk("Still", User, at(7.001)).size(), 2u);
    EXPECT_EQ(store.currentEntryID(), 2);

    store.appendChunk("Hi", Gemini, at(8));
    EXPECT_EQ(store.currentEntryID(), 3);
    store.completeCurrentEntry(User, at(8));
    EXPECT_EQ(store.currentEntryID(), 3) << "the model's entry goes on";
    store.appendChunk("<ctrl1>", User, at(9));
    EXPECT_EQ(store.transcriptText(), "You: Hello again\nYou: Still\nQuillfern: Hi");
    EXPECT_EQ(store.transcriptText(User), "Hello again\nStill");

    store.reset();
    EXPECT_EQ(store, Store({}));
    EXPECT_EQ(store.transcriptText(), "");
}

TEST(Transcript, AbsorbsARepeatedEndingOnly)
{
    Store store({});
    store.appendChunk("All done", Gemini, at(0));
    store.completeCurrentEntry(Gemini, at(1));
    store.appendChunk("All done", Gemini, at(4.5));
    store.appendChunk("All done now", Gemini, at(8)); // counts from the last repetition
    EXPECT_EQ(store.transcriptText(Gemini), "All done now");
    EXPECT_FALSE(store.currentEntryID());
    store.appendChunk("now", Gemini, at(9));
    store.completeCurrentEntry(Gemini, at(9));
    store.appendChunk("now", Gemini, at(13));
    EXPECT_EQ(store.transcriptText(Gemini), "All done now\nnow\nnow");
}

TEST(Transcript, KeepsAPlaceForWordsThatComeLate)
{
    Store store({.maximumEntryCount = 3});
    const qint64 first = store.reserveEntry(User, at(0));
    store.appendChunk("It is", Gemini, at(1));
    store.insertChunk("Two and", User, first, at(2));
    store.appendChunk("four", Gemini, at(2));
    store.insertChunk("two?", User, first, at(9));
    EXPECT_EQ(store.transcriptText(), "You: Two and two?\nQuillfern: It is four");
    EXPECT_EQ(store.currentEntryID(), 2);

    store.appendChunk("And", User, at(10));
    EXPECT_EQ(store.reserveEntry(User, at(11)), 3) << "the entry that is still being spoken";
    store.appendChunk("Yes?", Gemini, at(12));
    store.insertChunk("again", User, first, at(13)); // has scrolled away
    EXPECT_EQ(store.transcriptText(), "Quillfern: It is four\nYou: And\nQuillfern: Yes?");
}

TEST(Transcript, ShowsSpokenChineseWithoutSpaces)
{
    for (const auto& [spoken, shown] : std::vector<std::array<QString, 2>>{
             {"你手里 拿的 是", "你手里拿的是"}, {"好 ， 我 看 看 。", "好，我看看。"},
             {"是 吗 ?", "是吗?"}, {"用 Python 3 写 .gitignore", "用 Python 3 写 .gitignore"},
             {"안녕 하세요", "안녕 하세요"}})
        EXPECT_EQ(withoutSpacesInChinese(spoken), shown);

    Store store({});
    store.appendChunk("你 好", User, at(0));
    store.appendEntry("甲 乙", User, at(1));
    EXPECT_EQ(store.transcriptText(User), "你好\n甲 乙");
}

TEST(Transcript, ForgetsTheOldestEntries)
{
    Store store({.maximumEntryCount = 2});
    store.appendChunk("one", User, at(0));
    store.appendChunk("two", Gemini, at(0));
    store.appendChunk("three", User, at(0));
    EXPECT_EQ(store.transcriptText(), "Quillfern: two\nYou: three");
    EXPECT_EQ(store.currentEntryID(), 3);
}

TEST(Transcript, CorrectsAndShortensOnlyForDisplay)
{
    Store store({.maximumEntryCharacterCount = 17});
    store.appendChunk("So I use clock code and ClockWork", User, at(0));
    EXPECT_EQ(store.transcriptText(User), "... and Claude Code");
    EXPECT_EQ(store.entries().front().text, "So I use clock code and ClockWork");

    for (const auto& [text, corrected] : std::vector<std::array<QString, 2>>{
             {"Cloud  code, clockwork code", "Claude Code, Claude Code"},
             {"clockworks", "clockworks"}, {"üclockwork", "üclockwork"}})
        EXPECT_EQ(normalizedTranscriptTerms(text), corrected);
    EXPECT_EQ(tailTruncatedTranscriptText("abcdef", 3), "... def");
    EXPECT_EQ(tailTruncatedTranscriptText("abcdef", 6), "abcdef");
}

}
