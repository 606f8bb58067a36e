#pragma once

#include "LiveSessionInputs.h"
#include "live/inputs/audio/VoiceProcessingAudioEngine.h"
#include "live/inputs/screen/GeminiScreenShareStreamer.h"

// The computer's own microphone, speaker and screen.

class LiveMicrophoneDevice : public LiveMicrophone {
public:
    explicit LiveMicrophoneDevice(LiveAudioEngine& engine) : m_streamer(engine) { }

    Task<> start(Setup setup, Listener& listener, std::stop_token stop) override;
    void stop() override { m_streamer.stop(); }
    void setMicrophoneMuted(bool isMuted) override { m_streamer.setMicrophoneMuted(isMuted); }
    void setAudioOutputSuppressionActive(bool isActive) override
    {
        m_streamer.setAudioOutputSuppressionActive(isActive);
    }

private:
    GeminiLiveMicrophoneStreamer m_streamer;
};

class LivePlaybackDevice : public LivePlayback {
public:
    explicit LivePlaybackDevice(LiveAudioEngine& engine) : m_engine(engine) { }

    void setListener(Listener* listener) override { m_engine.setListener(listener); }
    void enqueueAudio(const QByteArray& pcm16) override { m_engine.enqueueAudio(pcm16); }
    void stopPlayback() override { m_engine.stopPlayback(); }
    void shutDown() override { m_engine.shutDown(); }

private:
    GeminiLiveAudioPlaybackEngine m_engine;
};

class LiveScreenDevice : public LiveScreen {
public:
    LiveScreenDevice(const ScreenCaptureApplicationVisibilitySettings& visibilitySettings,
        const InstalledApplications& installed)
        : m_streamer(GeminiLiveScreenQualityConfiguration::fromEnvironment(), visibilitySettings,
              installed)
    {
    }

    Task<> start(Listener& listener, std::stop_token stop) override;
    void stop() override { m_streamer.stop(); }
    void requestFrame() override { m_streamer.requestFrame(); }
    std::optional<SharedScreen> selectedScreen() const override
    {
        return m_streamer.selectedScreen();
    }
    std::optional<QSize> selectedCapturePixelSize() const override
    {
        return m_streamer.selectedCapturePixelSize();
    }

private:
    GeminiScreenShareStreamer m_streamer;
};
