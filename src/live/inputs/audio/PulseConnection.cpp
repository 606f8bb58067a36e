#include "PulseConnection.h"

#include "LiveAudioEngine.h"

#include <mutex>
#include <optional>
#include <stdexcept>

namespace {
constexpr pa_usec_t answerTimeout = 5 * PA_USEC_PER_SEC;
constexpr pa_usec_t hurryInterval = 50 * PA_USEC_PER_MSEC;
constexpr int fragmentsPerSecond = 50;
}

void ClosePulseStream::operator()(pa_stream* stream) const
{
    pa_stream_set_state_callback(stream, nullptr, nullptr);
    pa_stream_set_read_callback(stream, nullptr, nullptr);
    pa_stream_set_write_callback(stream, nullptr, nullptr);
    pa_stream_set_moved_callback(stream, nullptr, nullptr);
    pa_stream_disconnect(stream);
    pa_stream_unref(stream);
}

std::chrono::microseconds deviceLatency(pa_stream* stream)
{
    // The configured latency is steady. The measured one is far off while a device wakes up.
    const pa_timing_info* const timing = pa_stream_get_timing_info(stream);
    if (!timing) return std::chrono::milliseconds(20);
    return std::chrono::microseconds(timing->configured_sink_usec + timing->configured_source_usec);
}

pa_buffer_attr shortFragments(int sampleRate)
{
    const uint32_t any = -1;
    return {any, any, any, any, uint32_t(sampleRate / fragmentsPerSecond * sizeof(float))};
}

std::vector<float> recordedSamples(pa_stream* stream)
{
    std::vector<float> result;
    const void* data = nullptr;
    size_t byteCount = 0;
    while (pa_stream_peek(stream, &data, &byteCount) >= 0 && byteCount > 0) {
        const size_t count = byteCount / sizeof(float);
        if (const auto* const samples = static_cast<const float*>(data))
            result.insert(result.end(), samples, samples + count);
        else // a hole in the recording
            result.resize(result.size() + count);
        pa_stream_drop(stream);
    }
    return result;
}

void ClosePulseClient::operator()(pa_context* client) const
{
    pa_context_set_state_callback(client, nullptr, nullptr);
    pa_context_disconnect(client);
    pa_context_unref(client);
}

PulseConnection::PulseConnection(const std::atomic<int>& hurries)
    : m_hurries(hurries)
    , m_loop(pa_threaded_mainloop_new())
    , m_client(newClient())
{
    pa_threaded_mainloop_start(m_loop);
}

// The delegated constructor makes the object whole, so that it is destroyed when this one throws.
PulseConnection::PulseConnection(const std::atomic<int>& hurries, std::function<void()> onLost)
    : PulseConnection(hurries)
{
    const std::lock_guard guard(*this);
    if (!connectClient(context())) fail(context());

    m_onLost = std::move(onLost);
    pa_context_set_state_callback(
        context(), [](pa_context*, void* self) { static_cast<PulseConnection*>(self)->lose(); },
        this);
}

PulseConnection::~PulseConnection()
{
    pa_threaded_mainloop_stop(m_loop);
    m_clients.clear();
    m_client.reset();
    pa_threaded_mainloop_free(m_loop);
}

bool PulseConnection::hasMicrophone()
{
    struct Answer {
        PulseConnection& connection;
        std::optional<bool> hasMicrophone;
    } answer{*this, {}};
    const auto onAnswer = [](pa_context*, const pa_server_info* info, void* data) {
        auto& answer = *static_cast<Answer*>(data);
        const char* const name = info ? info->default_source_name : nullptr;
        answer.hasMicrophone = name && *name && !isOwnVoiceSource(name);
        answer.connection.wakeWaiter();
    };
    const std::lock_guard guard(*this);
    pa_operation* const operation = pa_context_get_server_info(context(), onAnswer, &answer);
    if (!operation) return false;
    waitUntil([&] { return answer.hasMicrophone || m_isLost; });
    pa_operation_cancel(operation);
    pa_operation_unref(operation);
    if (!answer.hasMicrophone && m_hurries > 0) throw LiveAudioHurried();
    return answer.hasMicrophone.value_or(false);
}

PulseStream PulseConnection::openStream(const char* name, int sampleRate, const Connect& connect)
{
    PulseStream stream = tryStream(name, sampleRate, connect);
    if (!stream || pa_stream_get_state(stream.get()) != PA_STREAM_READY)
        fail(m_clients[name].get());

    pa_stream_set_state_callback(
        stream.get(), [](pa_stream*, void* self) { static_cast<PulseConnection*>(self)->lose(); },
        this);
    return stream;
}

PulseStream PulseConnection::tryStream(
    const char* name, int sampleRate, const Connect& connect, const char* identifier)
{
    PulseClient& client = m_clients[name];
    if (!client || pa_context_get_state(client.get()) != PA_CONTEXT_READY) client = newClient();
    if (!connectClient(client.get())) return {};
    const pa_sample_spec format{PA_SAMPLE_FLOAT32NE, uint32_t(sampleRate), 1};
    pa_proplist* const properties = pa_proplist_new();
    if (identifier) pa_proplist_sets(properties, PA_PROP_APPLICATION_ID, identifier);
    PulseStream stream(
        pa_stream_new_with_proplist(client.get(), name, &format, nullptr, properties));
    pa_proplist_free(properties);
    if (!stream) return stream;

    pa_stream_set_state_callback(
        stream.get(),
        [](pa_stream*, void* self) { static_cast<PulseConnection*>(self)->wakeWaiter(); }, this);
    if (connect(stream.get()) >= 0)
        waitUntil([&] { return pa_stream_get_state(stream.get()) != PA_STREAM_CREATING; });
    return stream;
}

PulseClient PulseConnection::newClient() const
{
    return PulseClient(pa_context_new(pa_threaded_mainloop_get_api(m_loop), "Quillfern"));
}

bool PulseConnection::connectClient(pa_context* client)
{
    const auto state = [&] { return pa_context_get_state(client); };
    if (state() != PA_CONTEXT_UNCONNECTED) return state() == PA_CONTEXT_READY;
    pa_context_set_state_callback(
        client, [](pa_context*, void* self) { static_cast<PulseConnection*>(self)->wakeWaiter(); },
        this);
    if (pa_context_connect(client, nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr) >= 0)
        waitUntil([&] { return state() == PA_CONTEXT_READY || !PA_CONTEXT_IS_GOOD(state()); });
    return state() == PA_CONTEXT_READY;
}

void PulseConnection::waitUntil(const std::function<bool()>& isDone)
{
    if (pa_threaded_mainloop_in_thread(m_loop)) return;
    struct Timer {
        PulseConnection& connection;
        pa_time_event* event = nullptr;
        ~Timer() { connection.api()->time_free(event); }
    } timer{*this};
    const auto wake = [](pa_mainloop_api*, pa_time_event*, const timeval*, void* self) {
        auto& timer = *static_cast<Timer*>(self);
        pa_context_rttime_restart(
            timer.connection.context(), timer.event, pa_rtclock_now() + hurryInterval);
        timer.connection.wakeWaiter();
    };
    const pa_usec_t start = pa_rtclock_now();
    timer.event = pa_context_rttime_new(context(), start + hurryInterval, wake, &timer);
    while (!isDone() && pa_rtclock_now() < start + answerTimeout) {
        if (m_hurries > 0 && pa_rtclock_now() >= start + hurryInterval) return;
        pa_threaded_mainloop_wait(m_loop);
    }
}

void PulseConnection::fail(const pa_context* client) const
{
    if (m_hurries > 0) throw LiveAudioHurried();
    const int error = pa_context_errno(client);
    throw std::runtime_error(pa_strerror(error == PA_OK ? PA_ERR_TIMEOUT : error));
}

void PulseConnection::lose()
{
    if (m_isLost.exchange(true)) return;
    wakeWaiter();
    m_onLost();
}
