// QUILLFERN_RANDOM_RUNS has each talk in so many rooms, from QUILLFERN_RANDOM_SEED on.

#include "SimulatedRoom.h"
#include "SpokenSounds.h"
#include "Voices.h"

#include <gtest/gtest.h>

#include <ranges>

namespace {

using Conditions = SimulatedRoom::Conditions;

auto seeds()
{
    const auto first = unsigned(qEnvironmentVariableIntValue("QUILLFERN_RANDOM_SEED"));
    const auto runs = unsigned(std::max(1, qEnvironmentVariableIntValue("QUILLFERN_RANDOM_RUNS")));
    return std::views::iota(first, first + runs);
}

}

TEST(SpeechOverVoice, TheVoiceNeverStopsItself)
{
    const Samples question = voiceSaying("What do you want to work on?");
    const std::pair<const char*, Conditions> cases[] = {
        {"very loud", {.echo = 1.5f}},
        {"jumps", {.echo = 1.5f, .jumpsPerSecond = 0.5}},
        {"two clocks", {.echo = 1.5f, .creep = 2e-4}},
        {"the server catches up", {.echo = 1.5f, .creep = -2e-3}},
        {"far later than told", {.echo = 1.5f, .latency = 150, .untold = 180}},
        {"a small speaker in a hall", {.echo = 1.5f, .reverberation = 0.6, .isDistorted = true}},
        {"a quiet microphone", {.microphone = -22, .noise = -50, .jumpsPerSecond = 0.5}},
    };
    for (const auto& [name, conditions] : cases)
        for (const unsigned seed : seeds()) {
            EXPECT_EQ(SimulatedRoom(conditions, seed).play(question), std::nullopt)
                << name << ", a short first voice, seed " << seed;
            SimulatedRoom room(conditions, seed);
            for (const Samples& answer : answers())
                EXPECT_EQ(room.play(answer), std::nullopt) << name << ", seed " << seed;
        }
}

TEST(SpeechOverVoice, GetsUsedToAnotherSpeaker)
{
    for (const unsigned seed : seeds()) {
        SimulatedRoom room({}, seed);
        // Headphones, a speaker, turned up, moved, turned down, headphones again
        for (unsigned step = 0; const float echo : {0.0f, 0.4f, 1.5f, 1.5f, 0.2f, 0.0f}) {
            SCOPED_TRACE(testing::Message() << "step " << ++step << ", seed " << seed);
            if (std::exchange(room.conditions.echo, echo) == echo) room.rearrange();
            EXPECT_EQ(room.play(answers()[(seed + step) % 4]), std::nullopt);
            EXPECT_GT(
                room.play(answers()[(seed + step + 1) % 4], interruption(seed + step, -20), 2), 2);
        }
    }
}

TEST(SpeechOverVoice, OtherDevicesInTheNextSessionStopNoVoice)
{
    const Conditions sessions[] = {{.echo = 0}, {.echo = 1.5f}, {.microphone = -22, .noise = -50},
        {.echo = 1.5f, .latency = 150, .untold = 180}, {.echo = 0.2f}};
    for (const unsigned seed : seeds()) {
        SimulatedRoom room({}, seed);
        for (unsigned number = 0; const Conditions& conditions : sessions) {
            room.conditions = conditions;
            room.rearrange();
            EXPECT_EQ(room.play(answers()[(seed + ++number) % 4]), std::nullopt)
                << "session " << number << ", seed " << seed;
            room.beginNextSession();
        }
    }
}

TEST(SpeechOverVoice, PeopleAreHeardWithinHalfASecond)
{
    const struct {
        const char* name;
        Conditions conditions;
        float decibels;
        int percent;
    } cases[] = {
        {"over a very loud voice", {.echo = 1.5f, .creep = 1e-4, .jumpsPerSecond = 0.05}, -20, 95},
        {"quieter than the voice", {.echo = 0.5f}, -30, 90},
        {"a quiet microphone", {.microphone = -22, .noise = -46}, -20, 90},
        {"a quiet headset", {.echo = 0}, -42, 90},
    };
    for (const auto& [name, conditions, decibels, percent] : cases) {
        int tries = 0;
        int heard = 0;
        for (const unsigned seed : seeds()) {
            SimulatedRoom room(conditions, seed);
            room.play(answers().back());
            for (unsigned number = seed * 5; number < seed * 5 + 5; ++number, ++tries) {
                const double second = 0.5 + 0.37 * (number % 9);
                const auto stop =
                    room.play(answers()[number % 3], interruption(number, decibels), second);
                heard += stop > second && stop <= second + 0.5;
            }
        }
        std::printf("%s: %d of %d\n", name, heard, tries);
        EXPECT_GE(heard, tries * percent / 100) << name;
    }
}

TEST(SpeechOverVoice, WhatIsSaidOverTheFirstVoiceIsKept)
{
    const Samples question = voiceSaying("What do you want to work on?");
    for (const float echo : {0.0f, 0.3f, 1.0f})
        for (const unsigned seed : seeds())
            for (unsigned step = 0; step < 4; ++step) {
                const double second = 0.3 * step;
                SCOPED_TRACE(testing::Message() << echo << " at " << second << ", seed " << seed);
                const Samples words = interruption(seed + step, -20);
                SimulatedRoom room({.echo = echo}, seed);
                EXPECT_GT(room.play(question, words, second), second);
                Samples said(room.cleaned().size());
                mixInto(said, words, size_t(second * SimulatedRoom::rate));
                EXPECT_GT(decibelsOf(said, room.cleaned(), SimulatedRoom::rate, 0), -6);
            }
}

TEST(SpeechOverVoice, AFilmIsTakenOutBesideThePerson)
{
    const std::pair<const char*, Conditions> cases[] = {
        {"loud", {.echo = 1.5f, .isFilm = true}},
        {"quiet in a loud room", {.echo = 0.1f, .noise = -50, .isFilm = true}},
        {"the microphone changes its sound", {.jumpsPerSecond = 10, .isFilm = true}},
    };
    for (const auto& [name, conditions] : cases)
        for (const unsigned seed : seeds()) {
            if (conditions.jumpsPerSecond == 0) {
                SimulatedRoom room(conditions, seed);
                room.play(film());
                EXPECT_LT(room.loudnessFrom(1), -35) << name << ", seed " << seed;
            }
            Samples said(film().size() * 2);
            for (unsigned i = 0; i < 5; ++i)
                mixInto(said, interruption(seed + i, -20), size_t(5 + 2 * i) * SimulatedRoom::rate);
            SimulatedRoom room(conditions, seed);
            room.play(film(), said);
            said.resize(room.cleaned().size());
            const double heard =
                decibelsOf(said, room.cleaned(), SimulatedRoom::rate, 5 * SimulatedRoom::rate);
            EXPECT_GT(heard, -6) << name << ", seed " << seed;
        }
}

TEST(SpeechOverVoice, AFilmInANewRoomKeepsNobodyFromBeingHeard)
{
    for (const unsigned seed : seeds())
        for (const double second : {0.2, 0.8, 1.4}) {
            SimulatedRoom room({.echo = 0.5f, .film = &film()}, seed);
            const Samples words = interruption(seed, -20);
            room.play(Samples(4 * EchoCanceller::playedRate), words, second);
            Samples said(room.cleaned().size());
            mixInto(said, words, size_t(second * SimulatedRoom::rate));
            EXPECT_GT(decibelsOf(said, room.cleaned(), SimulatedRoom::rate, 0), -6)
                << second << ", seed " << seed;
        }
}

// The volume may be set in software, with an amplifier behind it, or the recording be muted.
TEST(SpeechOverVoice, TheVoiceIsKnownWhereItsRecordingIsTooQuiet)
{
    for (const float recorded : {0.0f, 1e-4f, 0.01f, 0.02f, 0.3f})
        for (const float echo : {0.004f, 1.0f})
            for (const unsigned seed : seeds()) {
                SCOPED_TRACE(testing::Message() << recorded << ", " << echo << ", seed " << seed);
                SimulatedRoom room({.echo = echo, .recorded = recorded}, seed);
                for (const Samples& answer : answers()) EXPECT_EQ(room.play(answer), std::nullopt);
                EXPECT_GT(room.play(answers()[0], interruption(seed, -20), 1), 1);
            }
}

// The film is known from the recording alone, our voice better as it was sent.
TEST(SpeechOverVoice, AFilmAtALowVolumeStopsNoVoice)
{
    for (const float recorded : {0.03f, 0.08f})
        for (const bool isInFirstAnswer : {true, false})
            for (const unsigned seed : seeds()) {
                SCOPED_TRACE(
                    testing::Message() << recorded << ", " << isInFirstAnswer << ", seed " << seed);
                SimulatedRoom room({.echo = 5 * recorded, .recorded = recorded}, seed);
                if (!isInFirstAnswer) room.play(answers()[0]);
                room.conditions.film = &film();
                Samples answer;
                for (const Samples& words : answers()) {
                    answer.assign(2 * EchoCanceller::playedRate, 0); // the film was there before
                    answer.insert(answer.end(), words.begin(), words.end());
                    EXPECT_EQ(room.play(answer), std::nullopt);
                }
                EXPECT_GT(room.play(answer, interruption(seed, -20), 4), 4);
            }
}

TEST(SpeechOverVoice, TheVoiceIsKnownWhenItsRecordingFails)
{
    for (const unsigned seed : seeds()) {
        SimulatedRoom room({}, seed);
        for (const float recorded : {1.0f, 0.0f, 1.0f, 0.0f}) {
            room.conditions.recorded = recorded;
            for (const Samples& answer : answers())
                EXPECT_EQ(room.play(answer), std::nullopt) << recorded << ", seed " << seed;
        }
    }
}

TEST(SpeechOverVoice, AFilmIsTakenOutForAsLongAsItPlays)
{
    // Speaker and microphone have two clocks. These part as far as others in hours.
    for (const double creep : {-4e-3, 4e-3})
        for (const unsigned seed : seeds()) {
            SimulatedRoom room({}, seed);
            room.play(answers()[0]);
            room.conditions = {.creep = creep, .isFilm = true};
            Samples longFilm;
            for (int i = 0; i < 4; ++i)
                longFilm.insert(longFilm.end(), film().begin(), film().end());
            room.play(longFilm);
            EXPECT_LT(room.loudnessFrom(60), -35) << creep << ", seed " << seed;
        }
}

TEST(SpeechOverVoice, QuietSoundsOfTheRoomStopNothing)
{
    for (const unsigned seed : seeds()) {
        SimulatedRoom room({.echo = 0.05f}, seed);
        room.play(answers()[0]);
        EXPECT_EQ(room.play(answers()[1], typing(SimulatedRoom::rate, 5, -42, seed)), std::nullopt);
        EXPECT_EQ(room.play(answers()[2], typing(SimulatedRoom::rate, 5, -34, seed)), std::nullopt);
        EXPECT_EQ(room.play(answers()[2], roomNoise(3 * SimulatedRoom::rate, -44, seed), 1),
            std::nullopt);
        // Once the user was heard aloud, a quiet voice is somebody else's.
        EXPECT_GT(room.play(answers()[3], interruption(1, -18), 1), 1);
        EXPECT_EQ(room.play(answers()[0], interruption(seed, -46), 1), std::nullopt);
    }
}
