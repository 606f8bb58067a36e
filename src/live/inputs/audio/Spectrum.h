#pragma once

#include <complex>
#include <span>
#include <vector>

// From 0 Hz to half the sample rate, both included.
using Spectrum = std::vector<std::complex<float>>;

// Of the samples and silence after them. `size` is even, best a power of two.
Spectrum spectrumOf(std::span<const float> samples, size_t size);
std::vector<float> soundOf(const Spectrum& spectrum);

// Of all these bins together.
float powerOf(std::span<const std::complex<float>> bins);
