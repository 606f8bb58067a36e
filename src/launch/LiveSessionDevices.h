#pragma once

#include "live/inputs/audio/GeminiLiveAudioPlaybackEngine.h"
#include "live/inputs/audio/GeminiLiveMicrophoneStreamer.h"
#include "live/inputs/audio/QuillfernLiveVoiceProcessingAudioEngine.h"
#include "live/inputs/screen/CurrentApplicationContextProvider.h"
#include "live/inputs/screen/ScreenSnapshotProvider.h"
#include "live/session/LiveSessionInputs.h"

// This computer's microphone, loudspeaker and screen, for the live session.
class LiveSessionDevices {
public:
    LiveSessionDevices(Settings& settings, Notifications& notifications, Clock& clock);

    LiveSessionInputs inputs();
    const ScreenSnapshotProvider& snapshots() const { return m_snapshots; }
    const Permissions& permissions() const { return m_permissions; }
    ScreenCaptureApplicationVisibilitySettings& visibility() { return m_visibility; }

private:
    const InstalledApplications m_installed;
    const RunningApplications m_running;
    ScreenCaptureApplicationVisibilitySettings m_visibility;
    const Permissions m_permissions;
    CurrentApplicationContextProvider m_frontApplication;
    const GeminiLiveSessionSounds m_sounds;
    QuillfernLiveVoiceProcessingAudioEngine m_engine;
    GeminiLiveMicrophoneStreamer m_microphone;
    GeminiLiveAudioPlaybackEngine m_playback;
    GeminiScreenShareStreamer m_screen;
    const ScreenSnapshotProvider m_snapshots;
};
