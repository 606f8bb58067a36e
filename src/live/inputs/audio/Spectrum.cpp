#include "Spectrum.h"

#include <algorithm>
#include <numbers>

namespace {

using Complex = std::complex<float>;
constexpr size_t largestSize = 16384;

// Half a circle, clockwise.
const Spectrum& turns()
{
    static const Spectrum turns = [] {
        Spectrum result;
        for (size_t i = 0; i <= largestSize / 2; ++i)
            result.emplace_back(std::polar(1.0, -2 * std::numbers::pi * double(i) / largestSize));
        return result;
    }();
    return turns;
}

// The fast Fourier transform.
void transform(Spectrum& values)
{
    const size_t size = values.size();
    for (size_t i = 1, mirrored = 0; i < size; ++i) {
        size_t bit = size / 2;
        for (; mirrored & bit; bit /= 2) mirrored ^= bit;
        mirrored ^= bit;
        if (i < mirrored) std::swap(values[i], values[mirrored]);
    }
    const Spectrum& circle = turns();
    for (size_t half = 1; half < size; half *= 2) {
        const size_t step = largestSize / 2 / half;
        for (size_t start = 0; start < size; start += 2 * half)
            for (size_t i = 0; i < half; ++i) {
                const Complex turned = values[start + half + i] * circle[i * step];
                values[start + half + i] = values[start + i] - turned;
                values[start + i] += turned;
            }
    }
}

}

// Two real samples make one complex value, which halves the work.
Spectrum spectrumOf(std::span<const float> samples, size_t size)
{
    const size_t half = size / 2;
    Spectrum pairs(half);
    std::ranges::copy(samples, reinterpret_cast<float*>(pairs.data()));
    transform(pairs);
    pairs.push_back(pairs.front());
    const Spectrum& circle = turns();
    const size_t step = largestSize / size;
    Spectrum spectrum(half + 1);
    for (size_t i = 0; i <= half; ++i) {
        const Complex one = pairs[i], other = std::conj(pairs[half - i]);
        spectrum[i] = 0.5f * (one + other - Complex(0, 1) * (one - other) * circle[i * step]);
    }
    return spectrum;
}

std::vector<float> soundOf(const Spectrum& spectrum)
{
    const size_t half = spectrum.size() - 1;
    const Spectrum& circle = turns();
    const size_t step = largestSize / 2 / half;
    Spectrum pairs(half);
    for (size_t i = 0; i < half; ++i) {
        const Complex one = std::conj(spectrum[i]), other = spectrum[half - i];
        pairs[i] = one + other - Complex(0, 1) * (one - other) * circle[i * step];
    }
    transform(pairs);
    std::vector<float> samples(2 * half);
    for (size_t i = 0; i < half; ++i) {
        samples[2 * i] = pairs[i].real() / float(2 * half);
        samples[2 * i + 1] = -pairs[i].imag() / float(2 * half);
    }
    return samples;
}

float powerOf(std::span<const Complex> bins)
{
    float power = 0;
    for (const Complex& bin : bins) power += std::norm(bin);
    return power;
}
