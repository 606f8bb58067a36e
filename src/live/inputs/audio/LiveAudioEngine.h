#pragma once

#include <atomic>
#include <functional>
#include <stdexcept>
#include <vector>

struct AudioFormat {
    int sampleRate = 48000;
    int channelCount = 1;

    bool operator==(const AudioFormat&) const = default;
};

// Samples from -1 to 1, the channels of a frame side by side.
struct AudioBuffer {
    AudioFormat format;
    std::vector<float> samples;
    // From the microphone: how loud somebody spoke beside what is played, as the root mean square
    // that a usual microphone would give, also where this one is quiet.
    float speechOverVoice = 0;
    // Also from there, seldom: somebody turns out to have spoken over the voice. It is the sound
    // from their first word up to the end of this buffer.
    std::vector<float> missedSpeech = {};

    int frameCount() const { return int(samples.size()) / format.channelCount; }
    double duration() const { return double(frameCount()) / format.sampleRate; }
};

enum class VoiceProcessing { Keep, Disable };

// The sound server was still to answer when somebody could not wait for it.
struct LiveAudioHurried : std::runtime_error {
    LiveAudioHurried() : runtime_error("The sound server does not answer") { }
};

// What the microphone and the playback of a live session ask of the one engine that serves both.
// Every call blocks until it is done. The functions handed in are called on the engine's threads,
// must only pass on what they get, and are never called again once they were removed.
class LiveAudioEngine {
public:
    using TapHandler = std::function<void(AudioBuffer)>;
    using Completion = std::function<void()>;

    virtual ~LiveAudioEngine() = default;

    // For the main thread, while it waits for a call. The calls that wait for the sound server then
    // give up within a moment and throw LiveAudioHurried.
    class Hurry {
    public:
        explicit Hurry(LiveAudioEngine& engine) : m_count(engine.m_hurries) { ++m_count; }
        ~Hurry() { --m_count; }
        Hurry(const Hurry&) = delete;
        Hurry& operator=(const Hurry&) = delete;

    private:
        std::atomic<int>& m_count;
    };

    // Hands over the microphone's sound in buffers of exactly `bufferSize` frames. Replaces an
    // earlier tap. Throws when there is no microphone. The tap stays even so, and buffers come as
    // soon as there is one. Once the desktop has muted it, a second of silence comes and then none.
    virtual void installInputTap(int bufferSize, TapHandler handler) = 0;
    virtual void removeInputTap() = 0;

    // Plays a mono buffer of 24000 Hz after those already scheduled. `completion` is called when it
    // was heard or dropped. Throws when the sound can't be played.
    virtual void schedulePlaybackBuffer(AudioBuffer buffer, Completion completion) = 0;
    // Drops all that is scheduled. Later buffers play at once.
    virtual void flushPlayback() = 0;

    // Ends everything; the next tap or buffer starts anew. The room that was learnt is remembered,
    // and with kept voice processing also how loud it is and what was just said in it.
    virtual void teardown(VoiceProcessing processing) = 0;

protected:
    std::atomic<int> m_hurries = 0;
};
