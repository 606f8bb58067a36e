#pragma once

#include "live/inputs/audio/LiveAudioEngine.h"

#include <atomic>
#include <stdexcept>

// Hears what the test says, and ends the scheduled buffers when the test says so.
struct FakeAudioEngine : LiveAudioEngine {
    void installInputTap(int, TapHandler handler) override
    {
        if (isBroken) throw std::runtime_error("No sound");
        tap = std::move(handler);
    }
    void removeInputTap() override { tap = nullptr; }
    void schedulePlaybackBuffer(AudioBuffer buffer, Completion completion) override
    {
        if (isBroken) throw std::runtime_error("No sound");
        scheduled.push_back(std::move(buffer.samples));
        completions.push_back(std::move(completion));
        ++scheduledCount;
    }
    void flushPlayback() override { ++flushCount; }
    void teardown(VoiceProcessing) override { ++teardownCount; }

    TapHandler tap;
    std::atomic<bool> isBroken = false;
    std::atomic<int> scheduledCount = 0; // what has been counted may be read
    std::atomic<int> flushCount = 0;
    std::atomic<int> teardownCount = 0;
    std::vector<std::vector<float>> scheduled;
    std::vector<Completion> completions;
};
