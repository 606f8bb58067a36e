#pragma once

#include "live/inputs/audio/BargeInDetector.h"
#include "live/inputs/audio/EchoCanceller.h"
#include "support/RoomSounds.h"

// A talk through a speaker and a microphone, without a sound server and without waiting. The echo
// of each answer has a delay of its own, as where a stream starts anew.
class SimulatedRoom {
public:
    static constexpr int rate = EchoCanceller::capturedRate;

    // They may change from one answer to the next.
    struct Conditions {
        float echo = 1; // how loud the speaker is heard
        float microphone = 0; // decibels, by which all is heard louder
        float noise = -66; // decibels, before that
        int latency = 40; // milliseconds, as it is told
        int untold = 20; // further milliseconds, to which each answer adds up to 60
        double creep = 0; // of the delay, as a part of the time
        double jumpsPerSecond = 0; // within an answer, by up to 30 ms
        double reverberation = 0.15; // seconds, until the echo has lost 60 decibels
        bool isDistorted = false;
        bool isFilm = false; // of another program, which began a second earlier
        const Samples* film = nullptr; // of another program, beside the answers
        float recorded = 1; // how loud the speaker's sound is in its recording
    } conditions;

    SimulatedRoom(Conditions first, unsigned seed) : conditions(first), m_random(seed)
    {
        rearrange();
    }

    // The speaker gets another place.
    void rearrange()
    {
        m_reflections = {{0, 1.0f}};
        float power = 1;
        for (int i = 0; i < 30; ++i) {
            const double part = std::pow(0.52 + 0.48 * randomSample(m_random), 2);
            const float gain = 0.4f * randomSample(m_random) * float(std::pow(0.001, part));
            m_reflections.push_back({size_t(part * conditions.reverberation * rate), gain});
            power += gain * gain;
        }
        for (Reflection& reflection : m_reflections) reflection.gain /= std::sqrt(power);
    }

    void beginNextSession() { m_canceller.emplace(m_canceller->room()); }

    // Plays an answer, and waits for as long as its echo is kept out. `beside` is heard from
    // `second` on. Returns the second in which the voice was stopped.
    std::optional<double> play(const Samples& answer, const Samples& beside = {}, double second = 0)
    {
        Samples speaker = answer;
        if (conditions.film) mixInto(speaker, *conditions.film, 0);
        const Samples echo = echoOf(speaker);
        Samples sound = roomNoise(echo.size(), conditions.noise, unsigned(m_random()));
        for (const auto& [later, gain] : m_reflections)
            for (size_t i = later; i < sound.size(); ++i) sound[i] += gain * echo[i - later];
        mixInto(sound, beside, size_t(second * rate));
        const float gain = std::pow(10.0f, conditions.microphone / 20);
        for (float& sample : sound) sample = std::clamp(gain * sample, -1.0f, 1.0f);

        BargeInDetector detector;
        std::optional<double> stop;
        const auto silence = std::ranges::find_if(answer, std::identity()) - answer.begin();
        constexpr size_t piece = rate / 100;
        const size_t begin = conditions.isFilm ? rate : 0;
        // Our own sound is told when it is sent, a film's while it is played.
        const double pace = conditions.isFilm ? 1 - conditions.creep : 1;
        size_t played = begin / 2;
        for (size_t at = begin; at + piece <= sound.size(); at += piece) {
            const size_t next = std::min(size_t(double(at + piece) / 2 * pace), answer.size());
            if (!conditions.isFilm)
                m_canceller->addPlayed(std::span(answer).subspan(played, next - played));
            Samples recorded(
                speaker.begin() + ptrdiff_t(played), speaker.begin() + ptrdiff_t(next));
            for (float& sample : recorded) sample *= conditions.recorded;
            m_canceller->addRecorded(recorded);
            played = next;
            const float speech = m_canceller->clean(
                std::span(sound).subspan(at, piece), std::chrono::milliseconds(conditions.latency));
            m_canceller->keepPace();
            const Samples missed = m_canceller->takeMissedSpeech();
            if (!stop && at >= 2 * size_t(silence)
                && (!missed.empty() || detector.hears(powerLevel(speech), 0.01)))
                stop = double(at + piece) / rate;
            const size_t count = std::min(missed.size(), at + piece);
            std::ranges::copy(std::span(missed).last(count), sound.data() + at + piece - count);
        }
        m_cleaned = std::move(sound);
        return stop;
    }

    // What was made of the microphone's sound during the last answer.
    const Samples& cleaned() const { return m_cleaned; }
    float loudnessFrom(int second) const
    {
        return 20 * std::log10(rootMeanSquare(std::span(m_cleaned).subspan(size_t(second * rate))));
    }

private:
    struct Reflection {
        size_t later;
        float gain;
    };

    Samples echoOf(const Samples& answer)
    {
        // At twice the rate, without the mirrored tones that repeating each sample would add.
        Samples played(answer.size() * 2);
        for (size_t i = 2; i + 3 < answer.size(); ++i) {
            played[2 * i] = answer[i];
            played[2 * i + 1] = 0.586f * (answer[i] + answer[i + 1])
                - 0.098f * (answer[i - 1] + answer[i + 2])
                + 0.012f * (answer[i - 2] + answer[i + 3]);
        }
        const auto someMilliseconds = [&] { return 30 * randomSample(m_random) * rate / 1000; };
        const double usual = (conditions.latency + conditions.untold + 30) * rate / 1000;
        double delay = usual + someMilliseconds();
        Samples echo(played.size() + rate);
        for (size_t i = 0; i < echo.size(); ++i) {
            if (double(m_random()) < conditions.jumpsPerSecond / rate * std::mt19937::max())
                delay = usual + someMilliseconds();
            delay += conditions.creep;
            const double place = double(i) - delay;
            if (place < 0 || size_t(place) + 1 >= played.size()) continue;
            const auto before = size_t(place);
            const float sample =
                std::lerp(played[before], played[before + 1], float(place - double(before)));
            echo[i] = conditions.echo
                * (conditions.isDistorted ? std::tanh(1.5f * sample) / 1.5f : sample);
        }
        return echo;
    }

    std::mt19937 m_random;
    std::vector<Reflection> m_reflections;
    std::optional<EchoCanceller> m_canceller{std::in_place};
    Samples m_cleaned;
};
