#pragma once

#include "platform/SingleInstance.h"

#include <deque>

// Keeps what further starts ask for until the program can answer, and then hands it on in order.
class LaunchRequests {
public:
    using Handler = std::function<void(const LaunchRequest&)>;

    void add(const LaunchRequest& request)
    {
        m_waiting.push_back(request);
        handOn();
    }

    // To be called when start-up has finished.
    void handleWith(Handler handler)
    {
        m_handler = std::move(handler);
        handOn();
    }

private:
    void handOn()
    {
        // A handler may show a dialog, in which the next request arrives: that one waits as well.
        if (!m_handler || m_isHandling) return;
        m_isHandling = true;
        while (!m_waiting.empty()) {
            const LaunchRequest next = m_waiting.front();
            m_waiting.pop_front();
            m_handler(next);
        }
        m_isHandling = false;
    }

    std::deque<LaunchRequest> m_waiting;
    Handler m_handler;
    bool m_isHandling = false;
};
