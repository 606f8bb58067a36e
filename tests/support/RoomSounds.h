#pragma once

// What a microphone hears, as samples from -1 to 1. Loudness is in decibels of the full scale.

#include "base/VoiceMeter.h"

#include <QByteArray>
#include <QtEndian>

#include <cmath>
#include <random>

using Samples = std::vector<float>;

inline Samples samplesOf(const QByteArray& pcm16)
{
    Samples samples(size_t(pcm16.size() / 2));
    for (size_t i = 0; i < samples.size(); ++i)
        samples[i] = float(qFromLittleEndian<qint16>(pcm16.constData() + 2 * i)) / 32768;
    return samples;
}

inline QByteArray pcm16Of(const Samples& samples)
{
    QByteArray pcm16(std::ssize(samples) * 2, 0);
    for (size_t i = 0; i < samples.size(); ++i)
        qToLittleEndian(
            qint16(std::lround(std::clamp(samples[i], -1.0f, 1.0f) * 32767)), pcm16.data() + 2 * i);
    return pcm16;
}

inline Samples atLoudness(Samples samples, float decibels)
{
    const float gain = std::pow(10.0f, decibels / 20) / rootMeanSquare(samples);
    for (float& sample : samples) sample *= gain;
    return samples;
}

// From -1 to 1, the same with every standard library.
inline float randomSample(std::mt19937& random) { return float(random() % 20001) / 10000 - 1; }

// A hiss, and the rumble of a fan.
inline Samples roomNoise(size_t count, float decibels, unsigned seed)
{
    std::mt19937 random(seed);
    Samples samples(count);
    float low = 0;
    for (float& sample : samples) {
        low = 0.95f * low + randomSample(random);
        sample = low + 2 * randomSample(random);
    }
    return atLoudness(std::move(samples), decibels);
}

// Some seven keys a second, each of which rings a little.
inline Samples typing(int sampleRate, int seconds, float decibels, unsigned seed)
{
    std::mt19937 random(seed);
    Samples samples(size_t(sampleRate * seconds));
    float strength = 0;
    for (float& sample : samples) {
        if (random() % unsigned(sampleRate / 7) == 0) strength = 2 + randomSample(random);
        strength *= 1 - 50 / float(sampleRate);
        sample = strength * randomSample(random);
    }
    return atLoudness(std::move(samples), decibels);
}

// What doesn't fit is left out.
inline void mixInto(Samples& sound, const Samples& part, size_t start)
{
    for (size_t i = 0; i < part.size() && start + i < sound.size(); ++i)
        sound[start + i] += part[i];
}

// With a second of the room before it and after.
inline Samples inRoom(const Samples& sound, int sampleRate, float noiseDecibels, unsigned seed)
{
    Samples room = roomNoise(sound.size() + size_t(2 * sampleRate), noiseDecibels, seed);
    mixInto(room, sound, size_t(sampleRate));
    return room;
}
