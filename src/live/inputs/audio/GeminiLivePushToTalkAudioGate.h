#pragma once

#include <QByteArray>

#include <deque>
#include <vector>

// Decides which microphone audio of a push-to-talk turn is sent: nothing until speech was heard for
// a moment, then the last bit before it and all that follows.
struct GeminiLivePushToTalkAudioGate {
    struct Action {
        enum Kind { SendAudioData, SendActivityStart, SendActivityEnd } kind;
        QByteArray audioData;

        bool operator==(const Action&) const = default;
    };
    struct BufferedAudioChunk {
        QByteArray audioData;
        double duration;

        bool operator==(const BufferedAudioChunk&) const = default;
    };

    // Durations are in seconds.
    static constexpr double speechPowerThreshold = 0.1;
    static constexpr double requiredSpeechDuration = 0.18;
    // Short words come before the first that is loud for so long.
    static constexpr double maximumBufferedAudioDuration = 1.2;

    bool isPushToTalkActive = false;
    bool hasStartedGeminiActivity = false;
    std::deque<BufferedAudioChunk> bufferedAudioChunks;
    double bufferedAudioDuration = 0;
    double consecutiveSpeechDuration = 0;

    void beginPushToTalk();
    std::vector<Action> process(const QByteArray& audioData, double power, double duration);
    std::vector<Action> endPushToTalk();
    void reset() { *this = {}; }

    bool operator==(const GeminiLivePushToTalkAudioGate&) const = default;

private:
    void appendBufferedChunk(const QByteArray& audioData, double duration);
};
