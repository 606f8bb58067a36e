#pragma once

#include "SecondHearing.h"

#include <memory>

namespace webrtc {
class AudioProcessing;
}

// Takes what the speaker plays out of what the microphone hears, and the room's noise. Then it
// raises a quiet microphone.
class EchoCanceller {
public:
    static constexpr int playedRate = EchoPath::sampleRate;
    static constexpr int capturedRate = 2 * playedRate;

    // With what an earlier one has learnt of the room, and nothing else of its sound.
    explicit EchoCanceller(EchoTracker room = {});
    ~EchoCanceller();
    EchoTracker room() const { return m_echo; }

    // What was just sent to the speaker, or recorded of it.
    void addPlayed(std::span<const float> samples) { m_echo.addPlayed(samples); }
    // Forgets what was sent ahead, since it was stopped or is too old.
    void dropPlayed() { m_echo.dropPlayed(); }
    // For what is recorded: it never ends.
    void keepPace() { m_echo.keepPace(); }
    bool isAnythingPlayed() const { return m_echo.mayHaveEcho(); }

    // Cleans 10 ms of captured sound in place. `deviceLatency` is that of speaker and microphone
    // together. While the room is still unknown, nothing is heard next to what is played. But where
    // it stays unknown, only our own voice keeps others from being heard.
    // Returns how loud somebody spoke beside what is played.
    float clean(std::span<float> captured, std::chrono::microseconds deviceLatency,
        bool isVoicePlaying = true);
    // What was said meanwhile, once that is found out: from the first word up to now.
    std::vector<float> takeMissedSpeech();

private:
    void raise(std::span<float> sound);

    EchoTracker m_echo;
    SpeechOverVoice m_speech;
    float m_lastSample = 0; // of its sound
    SecondHearing m_secondHearing;
    int m_piecesNearVoice = 0; // still to come
    int m_doubt = 0; // whether the room can be learnt
    std::unique_ptr<webrtc::AudioProcessing> m_processing;
    VoiceMeter m_meter{capturedRate};
    float m_loudestSyllable = 0;
    float m_gain = 1;
};
