#include "live/inputs/audio/QuillfernPCM16AudioConverter.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace {
constexpr double toneFrequency = 440;

AudioBuffer tone(AudioFormat format, int firstFrame, int frameCount)
{
    AudioBuffer buffer{format, std::vector<float>(size_t(frameCount) * format.channelCount, 0.9f)};
    for (int frame = 0; frame < frameCount; ++frame)
        buffer.samples[size_t(frame) * format.channelCount] = 0.5f
            * float(std::sin(
                2 * std::numbers::pi * toneFrequency * (firstFrame + frame) / format.sampleRate));
    return buffer;
}

std::vector<double> samplesOf(const QByteArray& pcm16)
{
    const auto* const first = reinterpret_cast<const qint16*>(pcm16.constData());
    return {first, first + pcm16.size() / 2};
}

// How much of the sound is not the expected tone, as a share of its power.
double impurity(const std::vector<double>& samples, int sampleRate)
{
    double sine = 0, cosine = 0, power = 0;
    for (size_t i = 0; i < samples.size(); ++i) {
        const double phase = 2 * std::numbers::pi * toneFrequency * double(i) / sampleRate;
        sine += samples[i] * std::sin(phase);
        cosine += samples[i] * std::cos(phase);
        power += samples[i] * samples[i];
    }
    return 1 - 2 * (sine * sine + cosine * cosine) / double(samples.size()) / power;
}
}

TEST(PCM16AudioConverter, makesOneCleanStreamOfAnyFormat)
{
    for (const int targetRate : {16000, 24000}) {
        for (const AudioFormat format : {AudioFormat{8000, 1}, {16000, 1}, {24000, 1}, {44100, 1},
                 {44100, 2}, {48000, 1}, {48000, 6}, {96000, 2}}) {
            SCOPED_TRACE(testing::Message() << format.sampleRate << " Hz, " << format.channelCount
                                            << " channels to " << targetRate);
            QuillfernPCM16AudioConverter converter(targetRate);
            QByteArray output;
            for (int frame = 0; frame < format.sampleRate; frame += 1024)
                output += converter.convertToPCM16(tone(format, frame, 1024));
            std::vector<double> samples = samplesOf(output);
            const double expectedCount =
                std::ceil(format.sampleRate / 1024.0) * 1024 * targetRate / format.sampleRate;
            EXPECT_NEAR(double(samples.size()), expectedCount, 2);

            samples.erase(samples.begin(), samples.begin() + targetRate / 10); // the filter fills
            samples.resize(size_t(targetRate) * 8 / 10); // whole periods
            EXPECT_LT(impurity(samples, targetRate), 1e-4);
            EXPECT_NEAR(*std::max_element(samples.begin(), samples.end()), 16384, 200);
        }
    }
}

TEST(PCM16AudioConverter, startsAnewWithAnotherFormat)
{
    QuillfernPCM16AudioConverter converter(16000);
    EXPECT_EQ(converter.convertToPCM16({{0, 1}, {1, 1}}), QByteArray());
    EXPECT_EQ(converter.convertToPCM16(tone({48000, 1}, 0, 1024)).size() / 2, 342);
    EXPECT_EQ(converter.convertToPCM16(tone({16000, 2}, 0, 1024)).size() / 2, 1024);
    EXPECT_EQ(converter.convertToPCM16({{16000, 2}, {}}), QByteArray());
}

TEST(PCM16AudioConverter, limitsWhatIsTooLoud)
{
    QuillfernPCM16AudioConverter converter(16000);
    const AudioBuffer loud{{16000, 1}, std::vector<float>(1000, 2.0f)};
    EXPECT_EQ(samplesOf(converter.convertToPCM16(loud)).back(), 32767);
}
