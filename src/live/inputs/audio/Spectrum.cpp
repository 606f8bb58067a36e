#include "Spectrum.h"

#include <kiss_fftr.h>
#include <map>
#include <memory>

namespace {

struct PlanFree {
    void operator()(kiss_fftr_cfg plan) const { kiss_fftr_free(plan); }
};
enum Direction { ToSpectrum, ToSound };

// Each thread has its own, for a transform writes into its plan.
kiss_fftr_cfg planFor(size_t size, Direction direction)
{
    thread_local std::map<std::pair<size_t, Direction>, std::unique_ptr<kiss_fftr_state, PlanFree>>
        plans;
    auto& plan = plans[{size, direction}];
    if (!plan) plan.reset(kiss_fftr_alloc(int(size), direction, nullptr, nullptr));
    return plan.get();
}

}

Spectrum spectrumOf(std::span<const float> samples, size_t size)
{
    std::vector<float> padded(size);
    std::ranges::copy(samples, padded.begin());
    Spectrum spectrum(size / 2 + 1);
    kiss_fftr(
        planFor(size, ToSpectrum), padded.data(), reinterpret_cast<kiss_fft_cpx*>(spectrum.data()));
    return spectrum;
}

std::vector<float> soundOf(const Spectrum& spectrum)
{
    const size_t size = 2 * (spectrum.size() - 1);
    std::vector<float> samples(size);
    kiss_fftri(planFor(size, ToSound), reinterpret_cast<const kiss_fft_cpx*>(spectrum.data()),
        samples.data());
    for (float& sample : samples) sample /= float(size);
    return samples;
}

float powerOf(std::span<const std::complex<float>> bins)
{
    float power = 0;
    for (const std::complex<float>& bin : bins) power += std::norm(bin);
    return power;
}
