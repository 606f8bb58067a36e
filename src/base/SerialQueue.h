#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <thread>

// A thread that runs one piece of work after the other, in the order of arrival. Destroying it
// lets the running piece finish and drops the others; finish() before it keeps them.
class SerialQueue {
public:
    using Work = std::function<void()>;

    SerialQueue();
    ~SerialQueue();

    void add(Work work, std::chrono::milliseconds delay = {});
    // Waits until `work` has run and passes its exception on. Never call it from the queue itself.
    void runBlocking(const Work& work);
    // Waits until all that is due has run, at most as long as the limit. True when it has.
    bool finish(std::chrono::milliseconds limit);

private:
    using Clock = std::chrono::steady_clock;

    void run();

    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::multimap<Clock::time_point, Work> m_work; // by the time when it is due
    bool m_isStopping = false;
    std::thread m_thread;
};
