#pragma once

#include "live/inputs/audio/LiveAudioEngine.h"

#include <QString>

#include <thread>

// Speaks a WAV file (16-bit PCM) into the session in the microphone's place, then stays silent.
// What the model says still goes to the speaker, or nowhere without one.
class SoundFileEngine : public LiveAudioEngine {
public:
    SoundFileEngine(const QString& path, LiveAudioEngine& speaker);

    void installInputTap(int bufferSize, TapHandler handler) override;
    void removeInputTap() override { m_reader = {}; }
    void schedulePlaybackBuffer(AudioBuffer buffer, Completion completion) override;
    void flushPlayback() override { m_speaker.flushPlayback(); }
    void teardown(VoiceProcessing processing) override;

private:
    void speak(int bufferSize, const TapHandler& handler, const std::stop_token& stop) const;

    LiveAudioEngine& m_speaker;
    AudioBuffer m_sound;
    std::jthread m_reader;
};
