#include "service/answers/Wish.h"
#include "service/answers/Topics.h"
#include "service/live/Readings.h"
#include "service/live/SpeechRecognizer.h"
#include "support/RunTask.h"
#include "support/SpokenWords.h"
#include "support/Wordings.h"

#include <gtest/gtest.h>

namespace {

TEST(Wish, ServesEverydayWordingsAndNoDenial)
{
    const auto wordings = wordingsIn("known");
    ASSERT_FALSE(wordings.empty());
    for (const SaidWording& wording : wordings)
        EXPECT_TRUE(wording.isMetBy(deedAfter(wording.text)))
            << qPrintable(wording.text + " -> " + deedAfter(wording.text));
}

TEST(Wish, IsTakenBackByADenialBeforeIt)
{
    for (const SaidWording& wording : wordingsIn("known"))
        for (const QString denial :
            {"Don't ", "Please never ", "Could you not ", "I didn't say "}) {
            const QString text = denial + wording.text;
            EXPECT_EQ(deedAfter(text).toStdString(), "") << qPrintable(text);
        }
}

TEST(Wish, TakesOnlyWholeRequests)
{
    const std::pair<const char*, const char*> cases[] = {{"I'm not done yet", ""},
        {"I’m not done", ""}, {"im not done", ""}, {"that's a bit of a challenge", ""},
        {"I want to stop now", ""}, {"how are you doing today", ""}, {"I want to start over", ""},
        {"When I'm done, hide the plan", ""}, {"Start a challenge. No, don't.", ""},
        {"Make a plan for a blog later", ""}, {"I need to make a phone call", ""},
        {"Search for cats, no wait, never mind", ""}, {"Done? Not at all.", ""}, {"", ""},
        {"My boss wants a report. Make a plan for it.", "plan"},
        {"done with that what's next", "done"}, {"I'm not sure what to do", "next"},
        {"search for why my printer does not print", "search"},
        {"What's wrong with my code?", "screen"}};
    for (const auto& [text, deed] : cases) EXPECT_EQ(deedAfter(text).toStdString(), deed) << text;
}

TEST(Wish, EndsForNowAsForToday)
{
    for (const char* text : {"I'm done for today", "I'm done for now", "We're finished for now.",
             "OK, I'm done for the moment, thanks", "I'm done for a while", "Done for a while",
             "Done for now", "That's it for now"})
        EXPECT_EQ(Wish::in(text).kind, Wish::Kind::EndForToday) << text;
    for (const char* text : {"I'm done", "I'm done now", "I'm done with this step for now"})
        EXPECT_EQ(Wish::in(text).kind, Wish::Kind::StepDone) << text;
}

TEST(Wish, ThatNobodyLooksOrListensIsNotSimplyAgreedTo)
{
    for (const char* text :
        {"Don't look at my screen", "Don't record me", "Stop listening", "Please stop watching me",
            "Don't look now, I'm typing a password", "Could you not listen for a moment"})
        EXPECT_TRUE(modelWithPlan().answerSpeech(text).speech.contains("until you press Pause"))
            << text;
    for (const char* text : {"Don't look for another one", "Don't read this", "I never watch TV"})
        EXPECT_NE(Wish::in(text).kind, Wish::Kind::LookAway) << text;
}

TEST(Wish, NamesItsSubjectAsItWasWritten)
{
    const std::pair<const char*, const char*> cases[] = {
        {"Make a plan for a blog, please.", "Blog"},
        {"Can you help me plan my trip to Japan?", "Trip to Japan"},
        {"I’d like to build a Node.js app", "Build a Node.js app"},
        {"I want to learn C++", "Learn C++"}, {"make a plan for 部落格", "部落格"},
        {"Start a fitness challenge", "Fitness"}, {"My own garden", "My own garden"},
        {"Make a plan for my own garden", "My own garden"},
        {"We have a wedding in June. Can you plan it?", "We have a wedding in June"},
        {"We have a wedding in June. I'd like a plan for that too", "We have a wedding in June"},
        {"I want to write a book make a plan for it", "Write a book"},
        {"I need to book the room put that on the list", "Book the room"},
        {"I should bake a cake. Can you add that to the plan as well?", "Bake a cake"},
        {"We need candles, put those on the list", "We need candles"}, {"Make a plan for Go", "Go"},
        {"I want to hike the Alps.", "Hike the Alps"}};
    for (const auto& [text, title] : cases) EXPECT_EQ(titleOf(text).toStdString(), title);
}

TEST(Wish, NamesNoStepByWhatItIsLike)
{
    const std::pair<const char*, const char*> cases[] = {{"Add an important step", ""},
        {"Can you add a longer step?", ""}, {"Add a bigger step", ""}, {"Add a long step", ""},
        {"Add a similar step", ""}, {"Add a separate step", ""}, {"Add a cake step", "cake"},
        {"Add a step: buy bigger shoes", "buy bigger shoes"}};
    for (const auto& [text, step] : cases) {
        const Wish wish = Wish::in(text);
        EXPECT_EQ(wish.kind, Wish::Kind::AddStep) << text;
        EXPECT_EQ(wish.subject.toStdString(), step) << text;
    }
}

TEST(Topic, IsWhatSomebodyWantsToMake)
{
    const std::pair<const char*, const char*> cases[] = {{"I want to set up a blog", "blog"},
        {"Set up a home server", ""}, {"Help me install my printer", ""},
        {"Help me set up Claude Code", "Claude Code"}, {"I want to build a web application", "app"},
        {"My application for a job at the zoo", "interview"}, {"My job application", "interview"},
        {"I want to make a short product video.", "video"}, {"A video app", "app"},
        {"Learn to edit videos", "learning"}, {"Learn video editing", "learning"},
        {"Build my own website about apps", "website"}, {"Write my thesis", ""},
        {"Launch a product", ""}, {"Grow tomatoes", ""}, {"A talk about my job", "presentation"}};
    for (const auto& [goal, topic] : cases) EXPECT_EQ(Topic::of(goal).name, topic) << goal;
}

TEST(Wish, IsNotLookedForInLongTextsForEver)
{
    for (const char* piece : {"okay ", "which is ", "compare this or that, ", "not "})
        EXPECT_NE(Wish::in(QString(piece).repeated(20000)).kind, Wish::Kind::StepDone);
}

TEST(Wish, DecidesBetweenWordsThatSoundAlike)
{
    struct Case {
        const char* best;
        std::vector<Reading> others;
        const char* meant;
    };
    for (const Case& c :
        {Case{"but the plan away", {{"put the plan away", 50}}, "put the plan away"},
            {"but the plan away", {{"put the plan away", 900}}, "but the plan away"},
            {"hide the guide", {{"hide the plan", 10}}, "hide the guide"},
            {"i'm not done", {{"i'm done", 0}}, "i'm not done"},
            {"i'm knot done", {{"i'm done", 90}, {"i'm not done", 20}}, "i'm not done"},
            {"i'm now done", {{"i'm not done", 50}}, ""},
            {"i'm done", {{"i'm not done", 900}}, "i'm done"}})
        EXPECT_EQ(meantWords(c.best, c.others).toStdString(), c.meant) << c.best;
}

TEST(Wish, IsNotHeardInADenial)
{
    SpeechRecognizer recognizer(LiveModel::phrases());
    for (const char* text : {"I'm not done.", "Don't hide the plan.", "I don't need a plan.",
             "Don't start a challenge.", "I haven't finished."})
        for (const char* voice : {"rms", "slt"}) {
            const auto utterance = recognizer.begin(16000);
            utterance.hear(spokenWords(text, 16000, voice));
            const QString heard =
                runTask([&](std::stop_token stop) { return utterance.words(stop); });
            EXPECT_FALSE(Wish::in(heard).isRequest()) << text << " -> " << qPrintable(heard);
        }
}

}
