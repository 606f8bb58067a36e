#pragma once

#include "GeminiLiveScreenQualityConfiguration.h"
#include "LiveScreen.h"
#include "VisibleWindows.h"

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <thread>

class GeminiScreenShareStreamerError : public std::runtime_error {
public:
    explicit GeminiScreenShareStreamerError(const QString& message)
        : runtime_error(message.toStdString())
    {
    }
};

// One capture of the preferred display, else of that under the pointer. It runs on a thread of its
// own for as long as this object lives.
class ScreenCapture : public QObject {
public:
    // The listener may destroy this object.
    ScreenCapture(const GeminiLiveScreenQualityConfiguration& quality,
        const ScreenCaptureApplicationVisibilitySettings& settings,
        const InstalledApplications& installed, std::optional<quint32> preferredScreen,
        LiveScreen::Listener& listener);
    ~ScreenCapture() override;

    // Returns once the capture runs. Throws Cancelled when this object goes meanwhile.
    Task<> untilRunning(std::stop_token stop) const;

    const std::optional<SharedScreen>& screen() const { return m_screen; }
    // Sends the next frame even when it is like the last.
    void requestFrame();

private:
    void run(std::stop_token stop);
    void sendFrames(xcb_connection_t* connection, const SharedScreen& screen, std::stop_token stop);
    using Time = std::chrono::steady_clock::time_point;
    // Ends at `earliest` where a frame was requested. False when the capture is to stop.
    bool waitUntil(Time due, Time earliest, std::stop_token stop);
    ScreenVisibility visibility() const;

    const GeminiLiveScreenQualityConfiguration m_quality;
    const InstalledApplications& m_installed;
    const std::optional<quint32> m_preferredScreen;
    LiveScreen::Listener& m_listener;

    Promise<SharedScreen> m_started;
    std::optional<SharedScreen> m_screen;

    mutable std::mutex m_mutex;
    std::condition_variable_any m_wakeUp;
    ScreenVisibility m_visibility;
    std::atomic<bool> m_isFrameRequested = false;
    std::vector<Observation> m_settingsChanges;
    std::jthread m_thread;
};
