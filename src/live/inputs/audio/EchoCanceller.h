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

    // As the speaker's recording tells it, and as our voice does. Other programs are heard in the
    // recording alone. But it may be muted, or far quieter than the speaker.
    struct Room {
        EchoTracker ofSpeaker, ofVoice;
        float recordedPart = 0; // of our voice
    };

    EchoCanceller() : EchoCanceller(Room()) { }
    // With what an earlier one has learnt of the room, and nothing else of its sound.
    explicit EchoCanceller(Room room);
    ~EchoCanceller();
    Room room() const { return {m_speaker.echo, m_voice.echo, m_recordedPart}; }

    // What was just sent to the speaker.
    void addPlayed(std::span<const float> samples) { m_voice.echo.addPlayed(samples); }
    // Forgets what was sent ahead, since it was stopped or is too old.
    void dropPlayed() { m_voice.echo.dropPlayed(); }
    // All that the speaker plays, recorded there.
    void addRecorded(std::span<const float> samples) { m_speaker.echo.addPlayed(samples); }
    void keepPace() { m_speaker.echo.keepPace(); }
    bool isAnythingPlayed() const
    {
        return m_speaker.echo.mayHaveEcho() || m_voice.echo.mayHaveEcho();
    }

    // Cleans 10 ms of captured sound in place. `deviceLatency` is that of speaker and microphone
    // together. While the room is still unknown, nobody is heard next to our voice.
    // Returns how loud somebody spoke beside what is played.
    float clean(std::span<float> captured, std::chrono::microseconds deviceLatency);
    // What was said meanwhile, once that is found out: from the first word up to now.
    std::vector<float> takeMissedSpeech();

private:
    // What is heard beside the one or the other
    struct Hearing {
        void follow(std::span<const float> captured, std::chrono::microseconds deviceLatency,
            bool isVoicePlaying, bool isBelieved);

        EchoTracker echo;
        SpeechOverVoice speech = {};
        SecondHearing again = {};
        float loudness = 0;
    };

    bool isVoiceRecorded() const { return m_recordedPart > 0.5f; }
    void raise(std::span<float> sound);

    Hearing m_speaker, m_voice;
    float m_recordedPart;
    // Of the speaker's last second, and of the last one without our voice
    float m_recordedPower = 0, m_othersPower = 0;
    float m_lastSample = 0; // of the sound without what is played
    int m_piecesNearSound = 0; // still to come
    std::unique_ptr<webrtc::AudioProcessing> m_processing;
    VoiceMeter m_meter{capturedRate};
    float m_loudestSyllable = 0;
    float m_gain = 1;
};
