#pragma once

#include "GeminiLiveHoldShortcut.h"
#include "base/Published.h"
#include "base/Settings.h"

class GlobalKeyboard;
struct KeyboardEvent;

// Tapped comes after the release of all keys, when neither another one nor the mouse was used
// between. So a chord that belongs to another application, such as Alt + Shift + Tab, is none.
enum class ShortcutTransition { Pressed, Released, Tapped };

// The shortcuts that work while another application is in front: next step, next card, and the
// chord that is held to talk.
class GeminiLiveShortcutMonitor {
public:
    explicit GeminiLiveShortcutMonitor(Settings& settings);
    ~GeminiLiveShortcutMonitor();

    // Does nothing while it runs. Where the desktop offers no global keys it may be tried again.
    void start();
    // Forgets a held chord without telling of its release.
    void stop();

    void beginHoldShortcutRecording();
    void cancelHoldShortcutRecording();
    // One that isn't usable brings the default back, which follows the keyboard's options.
    void setHoldShortcut(GeminiLiveHoldShortcut shortcut);

    std::function<void()> nextStepShortcutPublisher;
    std::function<void()> nextCardShortcutPublisher;
    std::function<void(ShortcutTransition)> geminiLivePushToTalkPublisher;

    PublishedBy<GeminiLiveShortcutMonitor, bool> isGeminiLivePushToTalkPressed;
    PublishedBy<GeminiLiveShortcutMonitor, bool> isPushToTalkAvailable;
    PublishedBy<GeminiLiveShortcutMonitor, GeminiLiveHoldShortcut> holdShortcut;
    PublishedBy<GeminiLiveShortcutMonitor, bool> isRecordingHoldShortcut;
    PublishedBy<GeminiLiveShortcutMonitor, std::optional<QString>> holdShortcutRecordingPreviewText;
    PublishedBy<GeminiLiveShortcutMonitor, std::optional<QString>> holdShortcutRecordingErrorText;

private:
    void handleEvent(const KeyboardEvent& event);
    void handleHoldShortcutRecordingEvent(const KeyboardEvent& event);
    void updateHoldShortcut();
    void setPushToTalkPressed(bool isPressed);
    void followTap(const KeyboardEvent& event);

    Settings& m_settings;
    std::unique_ptr<GlobalKeyboard> m_keyboard;
    Observation m_keyboardOptions;
    bool m_hasReportedFailure = false;
    // Since the first modifier was pressed
    bool m_wasChordHeld = false;
    bool m_wasOtherKeyPressed = false;
    GeminiLiveHoldShortcut m_recordingCandidate; // the largest chord of this recording
};
