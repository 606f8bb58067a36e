#pragma once

#include <pulse/pulseaudio.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

struct ClosePulseStream {
    void operator()(pa_stream* stream) const;
};
using PulseStream = std::unique_ptr<pa_stream, ClosePulseStream>;

struct ClosePulseClient {
    void operator()(pa_context* client) const;
};
using PulseClient = std::unique_ptr<pa_context, ClosePulseClient>;

// The time that a ready stream's device takes. Needs the connection's lock.
std::chrono::microseconds deviceLatency(pa_stream* stream);

// For recording with little delay.
pa_buffer_attr shortFragments(int sampleRate);
// All samples that a recording stream has ready. Needs the connection's lock.
std::vector<float> recordedSamples(pa_stream* stream);

// What the server records where there is no microphone: all that the loudspeaker plays.
inline bool isOwnVoiceSource(std::string_view sourceName)
{
    return sourceName.ends_with(".monitor");
}

// One connection to the sound server, with a thread on which its streams call back. Lock it to use
// a stream from another thread.
class PulseConnection {
public:
    using Connect = std::function<int(pa_stream*)>;

    // Throws when the server doesn't answer. `onLost` is called once, on the connection's thread,
    // when the connection or one of its streams breaks later on.
    // While `hurries` isn't 0, all that waits for the server soon throws LiveAudioHurried.
    PulseConnection(const std::atomic<int>& hurries, std::function<void()> onLost);
    ~PulseConnection();
    PulseConnection(const PulseConnection&) = delete;
    PulseConnection& operator=(const PulseConnection&) = delete;

    void lock() { pa_threaded_mainloop_lock(m_loop); }
    void unlock() { pa_threaded_mainloop_unlock(m_loop); }
    pa_context* context() const { return m_client.get(); }
    pa_mainloop_api* api() const { return pa_threaded_mainloop_get_api(m_loop); }

    bool isLost() const { return m_isLost; }
    bool hasMicrophone();

    // Needs the lock. `connect` connects a new stream of mono float samples, which is returned when
    // it is ready for use.
    PulseStream openStream(const char* name, int sampleRate, const Connect& connect);
    // The same for one that may fail. On the connection's thread it doesn't wait either. Mixers
    // keep what is set for a stream by application, or by this identifier.
    PulseStream tryStream(
        const char* name, int sampleRate, const Connect& connect, const char* identifier = nullptr);

private:
    explicit PulseConnection(const std::atomic<int>& hurries);

    PulseClient newClient() const;
    // Returns whether it is ready for use.
    bool connectClient(pa_context* client);
    void waitUntil(const std::function<bool()>& isDone);
    void wakeWaiter() { pa_threaded_mainloop_signal(m_loop, 0); }
    [[noreturn]] void fail(const pa_context* client) const;
    void lose();

    const std::atomic<int>& m_hurries;
    pa_threaded_mainloop* m_loop;
    PulseClient m_client; // asks and keeps time
    // One for each stream, by its name: PipeWire sends nothing of a recording while its client is
    // to be told anything else, and one that plays is asked for more all the time.
    std::map<std::string, PulseClient> m_clients;
    std::function<void()> m_onLost;
    std::atomic<bool> m_isLost = false;
};
