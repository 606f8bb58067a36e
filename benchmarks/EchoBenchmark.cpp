// What is heard of a person beside all that the speaker plays, in random rooms. Whoever changes how
// an echo is found or taken out compares these figures before and after.

#include "Measuring.h"
#include "live/inputs/audio/SimulatedRoom.h"
#include "live/inputs/audio/SpokenSounds.h"
#include "live/inputs/audio/Voices.h"
#include "service/live/SpeechDetector.h"

#include <atomic>
#include <thread>

namespace {

constexpr unsigned rooms = 10;
constexpr int rate = SimulatedRoom::rate;
constexpr int playedRate = EchoCanceller::playedRate;
constexpr int playedSeconds = 16;

// What other programs play

// Also a tone with its overtones.
void addNote(Samples& sound, size_t begin, double pitch, double loudness)
{
    for (size_t i = begin; i < std::min(begin + playedRate, sound.size()); ++i) {
        const double second = double(i - begin) / playedRate;
        for (int overtone = 1; overtone < 8; ++overtone)
            sound[i] += float(loudness * std::exp(-3 * second * overtone) / overtone
                * std::sin(2 * std::numbers::pi * pitch * overtone * second));
    }
}

Samples music()
{
    std::mt19937 random(1);
    Samples sound(playedSeconds * playedRate);
    for (size_t begin = 0; begin < sound.size(); begin += playedRate / 8)
        addNote(sound, begin, 110 * std::pow(2, double(random() % 36) / 12), 0.06);
    return sound;
}

Samples dings()
{
    Samples sound(playedSeconds * playedRate);
    for (size_t begin = 3 * playedRate; begin < sound.size(); begin += 3 * playedRate)
        addNote(sound, begin, 880, 0.3);
    return sound;
}

struct Sounds {
    Sounds()
    {
        for (unsigned number = 0; number < 20; ++number) words.push_back(interruption(number, -28));
    }

    Samples film = ::film();
    Samples music = ::music();
    Samples dings = ::dings();
    std::vector<Samples> words;
};

using Conditions = SimulatedRoom::Conditions;
enum class Room { Known, New };

struct Situation {
    const char* name;
    Samples Sounds::* played;
    Conditions conditions = {};
    Room room = Room::Known;
    void (*change)(SimulatedRoom&) = nullptr; // before each further sound
};

void turnUpOrDown(SimulatedRoom& room)
{
    room.conditions.echo = room.conditions.echo > 0.3f ? 0.15f : 0.5f;
}

void move(SimulatedRoom& room) { room.rearrange(); }

const Situation besideOthers[] = {
    {"film", &Sounds::film, {.echo = 0.5f}},
    {"film, new room", &Sounds::film, {.echo = 0.5f}, Room::New},
    {"loud film", &Sounds::film, {.echo = 1.5f}},
    {"quiet film, volume set in software", &Sounds::film, {.echo = 0.03f, .recorded = 0.06f}},
    {"film on headphones", &Sounds::film, {.echo = 0}, Room::New},
    {"film, the speaker is moved", &Sounds::film, {.echo = 0.5f}, Room::Known, move},
    {"music", &Sounds::music, {.echo = 0.5f}},
    {"dings", &Sounds::dings, {.echo = 0.5f}},
    {"dings, new room", &Sounds::dings, {.echo = 0.5f}, Room::New},
};

const Situation overAnswers[] = {
    {"answers", nullptr, {.echo = 0.5f}},
    {"answers, new room", nullptr, {.echo = 0.5f}, Room::New},
    {"loud answers in a hall", nullptr, {.echo = 1.5f, .reverberation = 0.4}, Room::New},
    {"answers with gaps, two clocks", nullptr, {.creep = 2e-4, .jumpsPerSecond = 0.2}},
    {"answers on headphones", nullptr, {.echo = 0}, Room::New},
    {"answers, quiet microphone", nullptr, {.microphone = -22, .noise = -46}, Room::New},
    {"answers, volume set in software", nullptr, {.echo = 0.004f, .recorded = 0.008f}, Room::New},
    {"answers, amplifier behind that", nullptr, {.echo = 0.5f, .recorded = 0.008f}, Room::New},
    {"answers, volume changes", nullptr, {.echo = 0.5f}, Room::Known, turnUpOrDown},
    {"answers, the speaker is moved", nullptr, {.echo = 0.5f}, Room::Known, move},
    {"answers beside a film", &Sounds::film, {.echo = 0.5f}},
};

// What is measured

struct Figures {
    // Of what is said
    double heard = 0, said = 0; // tenths of a second, or interruptions
    double lateness = 0; // of the interruptions, in seconds
    // While nobody speaks
    double taken = 0, quiet = 0; // for speech; hundredths of a second, or answers
    double power = 0; // left of what is played
};

void learn(SimulatedRoom& room)
{
    room.play(answers().back());
    room.beginNextSession();
}

// Each tenth of a second counts, unless it has lost half of its loudness.
void addWords(const Samples& words, size_t begin, const Samples& sound, Figures& figures)
{
    constexpr size_t part = rate / 10, longestDelay = rate * 3 / 100;
    for (size_t at = 0; at + part <= words.size(); at += part) {
        const auto said = words.begin() + ptrdiff_t(at);
        const auto there = sound.begin() + ptrdiff_t(begin + at);
        const double decibels =
            decibelsOf({said, said + part}, {there, there + part + longestDelay}, rate, 0);
        figures.heard += decibels > -6;
        ++figures.said;
    }
}

void addSpeech(const Samples& sound, Figures& figures)
{
    SpeechDetector detector(rate);
    bool isSpeech = false;
    detector.onStart = [&] { isSpeech = true; };
    detector.onEnd = [&] { isSpeech = false; };
    constexpr size_t piece = rate / 100;
    for (auto at = sound.begin(); at + piece <= sound.end(); at += piece) {
        detector.hear(pcm16Of({at, at + piece}));
        figures.taken += isSpeech;
        figures.power += std::pow(rootMeanSquare({at, at + piece}), 2);
        ++figures.quiet;
    }
}

Figures besideOthersIn(const Situation& situation, const Sounds& sounds, unsigned seed)
{
    Figures figures;
    for (const bool isPersonThere : {true, false}) {
        SimulatedRoom room(situation.conditions, seed);
        if (situation.room == Room::Known) learn(room);
        room.conditions.film = &(sounds.*situation.played);
        for (int round = 0; round < (situation.change ? 2 : 1); ++round) {
            if (round > 0) situation.change(room);
            std::vector<std::pair<const Samples*, size_t>> said;
            Samples person(playedSeconds * rate);
            for (size_t second = 2; isPersonThere && second < playedSeconds - 3; second += 3) {
                said.emplace_back(&sounds.words[(seed + second) % 20], second * rate + seed * 1000);
                mixInto(person, *said.back().first, said.back().second);
            }
            room.play(Samples(playedSeconds * playedRate), person);
            for (const auto& [words, begin] : said)
                addWords(*words, begin, room.cleaned(), figures);
            if (!isPersonThere) addSpeech(room.cleaned(), figures);
        }
    }
    return figures;
}

Figures overAnswersIn(const Situation& situation, const Sounds& sounds, unsigned seed)
{
    Figures figures;
    SimulatedRoom room(situation.conditions, seed);
    if (situation.room == Room::Known) learn(room);
    if (situation.played) room.conditions.film = &(sounds.*situation.played);
    for (unsigned round = 0; round < 8; ++round) {
        if (round > 0 && situation.change) situation.change(room);
        const Samples& answer = answers()[round % 4];
        if (round % 2 == (situation.room == Room::New)) { // speak over the first voice, too
            figures.taken += room.play(answer).has_value();
            ++figures.quiet;
        } else {
            const double second = 0.3 + 0.3 * ((seed + round) % 10);
            const auto stop = room.play(answer, sounds.words[(seed + round) % 20], second);
            ++figures.said;
            if (!(stop > second)) continue;
            ++figures.heard;
            figures.lateness += *stop - second;
        }
    }
    return figures;
}

// In all rooms, side by side
std::vector<Figures> measured(std::span<const Situation> situations, const auto& tryIn)
{
    std::vector<Figures> figures(situations.size() * rooms);
    std::atomic<unsigned> next = 0;
    std::vector<std::jthread> threads;
    for (unsigned i = 0; i < std::max(1u, std::thread::hardware_concurrency()); ++i)
        threads.emplace_back([&] {
            for (unsigned job = next++; job < figures.size(); job = next++)
                figures[job] = tryIn(situations[job / rooms], job % rooms);
        });
    threads.clear();
    std::vector<Figures> sums(situations.size());
    for (size_t job = 0; job < figures.size(); ++job) {
        Figures& sum = sums[job / rooms];
        const Figures& one = figures[job];
        sum.heard += one.heard, sum.said += one.said, sum.lateness += one.lateness;
        sum.taken += one.taken, sum.quiet += one.quiet, sum.power += one.power;
    }
    return sums;
}

}

void measure(int argc, char** argv)
{
    const QCoreApplication application(argc, argv);
    const Sounds sounds;
    const auto film = measured(besideOthers, [&](const Situation& situation, unsigned seed) {
        return besideOthersIn(situation, sounds, seed);
    });
    for (size_t i = 0; i < film.size(); ++i)
        std::printf("%s: %.0f %% of the words arrive; left of it %.0f dB, for speech taken %.1f s "
                    "a minute\n",
            besideOthers[i].name, 100 * film[i].heard / film[i].said,
            10 * std::log10(film[i].power / film[i].quiet), 60 * film[i].taken / film[i].quiet);
    const auto voice = measured(overAnswers, [&](const Situation& situation, unsigned seed) {
        return overAnswersIn(situation, sounds, seed);
    });
    for (size_t i = 0; i < voice.size(); ++i)
        std::printf("%s: %.0f %% stopped by a person, after %.2f s; %.0f %% by themselves\n",
            overAnswers[i].name, 100 * voice[i].heard / voice[i].said,
            voice[i].lateness / voice[i].heard, 100 * voice[i].taken / voice[i].quiet);
}
