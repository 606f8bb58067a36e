#pragma once

// What is said in a SimulatedRoom.

#include "service/live/Voice.h"
#include "support/RoomSounds.h"
#include "support/RunTask.h"
#include "support/SpokenWords.h"

inline Samples voiceSaying(const char* text)
{
    return samplesOf(runTask([&](std::stop_token stop) { return Voice::soundOf(text, stop); }));
}

inline const std::vector<Samples>& answers()
{
    static const auto answers = [] {
        std::vector<Samples> sounds;
        for (const char* const text :
            {"Here is a plan for your trip. First choose where to go, then book a room.",
                "The error says that a module is missing. Install it, and build once more.",
                "Well done! Three steps are left, and the next one is to write the first page.",
                "I would take the smaller one, because it is cheaper and easier to carry."})
            sounds.push_back(voiceSaying(text));
        return sounds;
    }();
    return answers;
}

// Two people who never pause together.
inline const Samples& film()
{
    static const auto film = [] {
        Samples sound;
        for (const Samples& part : answers()) sound.insert(sound.end(), part.begin(), part.end());
        Samples other = sound;
        std::ranges::rotate(other, other.begin() + other.size() / 3);
        mixInto(sound, other, 0);
        return sound;
    }();
    return film;
}

// From its first sound on.
inline Samples interruption(unsigned number, float decibels)
{
    const QStringList texts{"Stop.", "Hold on please.", "What was that?", "Go back.", "Thank you."};
    const QStringList voices{"slt", "rms", "awb", "kal16"};
    Samples words =
        samplesOf(spokenWords(texts[number % 5], SimulatedRoom::rate, voices[number % 4]));
    const auto isSound = [](float sample) { return std::abs(sample) > 0.01f; };
    words.erase(std::find_if(words.rbegin(), words.rend(), isSound).base(), words.end());
    words.erase(words.begin(), std::ranges::find_if(words, isSound));
    return atLoudness(words, decibels);
}
