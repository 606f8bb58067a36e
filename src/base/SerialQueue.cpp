#include "SerialQueue.h"

#include <future>

SerialQueue::SerialQueue() : m_thread([this] { run(); }) { }

SerialQueue::~SerialQueue()
{
    {
        const std::lock_guard lock(m_mutex);
        m_isStopping = true;
    }
    m_changed.notify_one();
    m_thread.join();
}

void SerialQueue::add(Work work, std::chrono::milliseconds delay)
{
    {
        const std::lock_guard lock(m_mutex);
        m_work.emplace(Clock::now() + delay, std::move(work));
    }
    m_changed.notify_one();
}

void SerialQueue::runBlocking(const Work& work)
{
    std::packaged_task<void()> task(std::cref(work));
    auto result = task.get_future();
    add([&task] { task(); });
    result.get();
}

bool SerialQueue::finish(std::chrono::milliseconds limit)
{
    const auto reached = std::make_shared<std::promise<void>>();
    add([reached] { reached->set_value(); });
    return reached->get_future().wait_for(limit) == std::future_status::ready;
}

void SerialQueue::run()
{
    std::unique_lock lock(m_mutex);
    while (!m_isStopping) {
        if (m_work.empty()) {
            m_changed.wait(lock);
        } else if (const auto due = m_work.begin()->first; due > Clock::now()) {
            m_changed.wait_until(lock, due);
        } else {
            auto next = m_work.extract(m_work.begin());
            lock.unlock();
            next.mapped()();
            next = {}; // what the work holds is released without the lock too
            lock.lock();
        }
    }
}
