#pragma once

#include "support/PrivateSoundServer.h"

#include <algorithm>
#include <atomic>
#include <thread>

// A room with a person, in which the microphone also hears the speaker. It lives in real time from
// construction to close().
class Room {
public:
    struct Sounds {
        std::vector<float> echo, person;
    };

    // The person's speech has a rate of 48000 Hz and begins with speak().
    Room(PrivateSoundServer& server, std::vector<float> speech)
        : m_speech(std::move(speech))
        , m_thread([this, &server] { run(server); })
    {
    }

    ~Room()
    {
        if (m_thread.joinable()) close();
    }

    void speak() { m_isSpeaking = true; }

    // What the microphone has heard.
    Sounds close()
    {
        m_isOpen = false;
        m_thread.join();
        return std::move(m_heard);
    }

private:
    void run(PrivateSoundServer& server)
    {
        SpeakerListener listener(48000);
        std::vector<float> played(1500); // silence for the first reflections
        size_t spoken = 0;
        while (m_isOpen) {
            std::vector<qint16> heard;
            for (const qint16 sample : listener.listen(480)) {
                played.push_back(float(sample) / 32768);
                const auto ago = [&](int samples) { return played[played.size() - 1 - samples]; };
                m_heard.echo.push_back(0.5f * ago(480) - 0.2f * ago(800) + 0.15f * ago(1500));
                m_heard.person.push_back(
                    m_isSpeaking && spoken < m_speech.size() ? m_speech[spoken++] : 0);
                const float sum = m_heard.echo.back() + m_heard.person.back();
                heard.push_back(qint16(std::clamp(sum, -1.0f, 1.0f) * 32767));
            }
            server.speak(heard);
        }
    }

    std::vector<float> m_speech;
    Sounds m_heard;
    std::atomic<bool> m_isSpeaking = false;
    std::atomic<bool> m_isOpen = true;
    std::thread m_thread;
};
