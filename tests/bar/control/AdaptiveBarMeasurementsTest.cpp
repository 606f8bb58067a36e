#include "bar/control/AdaptiveBarMeasurements.h"
#include "support/BarPictures.h"

#include <gtest/gtest.h>

namespace {

// Breaks lines as a page with letters of one width would.
double textHeight(const QString& text, AdaptiveBarFont font, double width)
{
    const bool isCode = font == AdaptiveBarFont::Code;
    const auto lettersInLine = qsizetype(width / (isCode ? 7.2 : 6.1));
    int lines = 0;
    for (const QString& paragraph : text.split('\n')) {
        ++lines;
        qsizetype used = 0;
        for (const QString& word : paragraph.split(' ')) {
            if (used && used + word.size() > lettersInLine) ++lines, used = 0;
            used += word.size() + 1;
        }
    }
    constexpr double heights[] = {20, 22, 16, 18};
    return lines * heights[int(font)];
}

QSize sizeOf(const BarEdits& edits) { return panelSize(barWith(edits), textHeight); }

}

TEST(AdaptiveBarMeasurements, ThePanelHasTheSizeOfItsPicture)
{
    const std::map<QString, QSize> sizes = {{"ready", {300, 48}}, {"waysToStart", {360, 206}},
        {"project", {300, 48}}, {"question", {360, 48}}, {"longQuestion", {360, 64}},
        {"afterQuestion", {360, 94}}, {"listening", {360, 90}}, {"connecting", {300, 48}},
        {"notice", {360, 52}}, {"signInLost", {360, 72}}, {"folded", {48, 48}},
        {"card", {520, 296}}, {"cardZh", {520, 256}}, {"chipPressed", {520, 296}},
        {"exchange", {520, 156}}, {"nothing", {520, 100}}, {"answeredBelowCard", {520, 256}},
        {"thoughtOut", {520, 264}}, {"code", {520, 280}}, {"plan", {520, 208}},
        {"allSteps", {520, 425}}, {"transcript", {520, 302}}, {"deepThinking", {520, 176}},
        {"screenQuestion", {520, 148}}, {"screenAnswer", {520, 184}},
        {"talkBelowAnswer", {520, 398}}, {"earlierQuestions", {520, 258}},
        {"endQuestion", {520, 140}}, {"idleWarning", {336, 134}}, {"summaryProgress", {348, 84}},
        {"summaryFailure", {520, 120}}, {"summary", {520, 368}}, {"lost", {520, 212}},
        {"textBar", {520, 110}}, {"steps", {520, 100}}};
    for (const auto& [name, edits] : barPictures())
        EXPECT_EQ(sizeOf(edits), sizes.at(name)) << qPrintable(name);
}

TEST(AdaptiveBarMeasurements, TheBarStandsStillWhileTurnsChange)
{
    const auto listening = [](AdaptiveBarState& state) { state.liveControl.isListening = true; };
    const auto thinking = [](AdaptiveBarState& state) { state.liveControl.isThinking = true; };
    const auto paused = [](AdaptiveBarState& state) { state.liveControl.isLivePaused = true; };
    const QSize size = sizeOf({inSession, opened, card});
    EXPECT_EQ(sizeOf({inSession, opened, card, listening}), size);
    EXPECT_EQ(sizeOf({inSession, opened, card, thinking}), size);
    EXPECT_EQ(sizeOf({inSession, opened, card, paused}), size);
}

TEST(AdaptiveBarMeasurements, StepsHaveRoomForAllTheirLinesUpToALimit)
{
    const auto heightWith = [](std::size_t count, const QString& label) {
        return sizeOf({inSession, opened, plan, allSteps,
                          [&](AdaptiveBarState& state) {
                              state.plan.planTasks.assign(count, {.labelText = label});
                              state.plan.planTasks.push_back({.labelText = "Current"});
                              state.plan.currentTaskIndex = qint64(count);
                          }})
            .height();
    };
    const QString twoLines = QString("two lines of words ").repeated(5).trimmed();
    EXPECT_EQ(heightWith(4, twoLines), heightWith(0, {}) + 4 * (12 + 2 * 20));
    EXPECT_EQ(heightWith(8, twoLines), heightWith(7, "Short"));
    EXPECT_EQ(heightWith(8, "Short"), heightWith(7, "Short"));
}

TEST(AdaptiveBarMeasurements, ACardGrowsWithItsTextsUpToALimit)
{
    AdaptiveBarState state;
    const auto height = [&state] { return nowSurfaceBaseHeight(state, textHeight); };
    AdaptiveBarRichCard& card = state.content.card;
    EXPECT_EQ(height(), 100);
    card.bodyText = QString("two lines of words ").repeated(5);
    EXPECT_EQ(height(), 58 + 40 + 50);
    card.copyableTitleText = "Copy";
    EXPECT_EQ(height(), 148) << "a title without a text";
    card.copyableText = "ls";
    EXPECT_EQ(height(), 148 + 8 + 54 + 18);
    card.linkTitleText = "More";
    EXPECT_EQ(height(), 228 + 38);
    card.answerDetailText = QString("line\n").repeated(20) + "end";
    EXPECT_EQ(height(), 356);
    state.content.textPromptLineCount = 2;
    EXPECT_EQ(height(), 372);
}

TEST(AdaptiveBarMeasurements, ATranscriptHasRoomForItsLastEntries)
{
    AdaptiveBarState state;
    transcript(state);
    state.content.isTranscriptExpanded = false;
    EXPECT_EQ(transcriptListHeight(state, textHeight), 84);
    state.content.transcriptEntries.resize(1);
    EXPECT_EQ(transcriptHeight(state, textHeight), 37 + 7);
    state.content.isTranscriptExpanded = true;
    EXPECT_EQ(transcriptHeight(state, textHeight), 118 + 7);
    state.content.transcriptEntries.resize(6);
    EXPECT_EQ(transcriptHeight(state, textHeight), 220 + 31);
}
