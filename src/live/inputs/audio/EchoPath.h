#pragma once

#include "Spectrum.h"

#include <deque>

// What speaker, room and microphone make of a sound, learnt while it is played: a Kalman filter for
// each frequency and each 10 ms of the echo. It learns as fast as it is uncertain, and so hardly at
// all from somebody who speaks meanwhile.
class EchoPath {
public:
    static constexpr int sampleRate = 24000;
    static constexpr size_t pieceSize = sampleRate / 100;
    static constexpr size_t pieceCount = 20;
    static constexpr size_t spectrumSize = 512;
    static constexpr size_t binCount = spectrumSize / 2 + 1;

    EchoPath() { distrust(); }

    // Once for each piece: the last `spectrumSize` samples that were played.
    void play(std::span<const float> played);
    // The echo in this piece.
    std::vector<float> foretell() const;
    // From what was heard beside the foretold echo.
    void learn(std::span<const float> left);
    // The room may have become another.
    void distrust();

    // The echo of a click.
    std::vector<float> response() const;

private:
    using Powers = std::vector<float>; // for each bin

    Powers doubt() const;
    Powers stepsFor(const Powers& doubt) const;

    std::deque<Spectrum> m_played{pieceCount, Spectrum(binCount)}; // the newest first
    std::vector<Spectrum> m_weights{pieceCount, Spectrum(binCount)};
    std::vector<Powers> m_uncertainty; // of each weight
    Powers m_left = Powers(binCount); // of late
    float m_mostLeft = 0; // in all bins together; fades
    size_t m_nextTrimmed = 0;
};
