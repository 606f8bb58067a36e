#include "GeminiLiveShortcutMonitor.h"

#include "GlobalKeyboard.h"
#include "app/UserDefaultsKeyCatalog.h"
#include "base/Localized.h"

GeminiLiveShortcutMonitor::GeminiLiveShortcutMonitor(Settings& settings) : m_settings(settings)
{
    updateHoldShortcut();
}

GeminiLiveShortcutMonitor::~GeminiLiveShortcutMonitor() { stop(); }

void GeminiLiveShortcutMonitor::start()
{
    if (m_keyboard) return;
    const auto onLost = [this] {
        setPushToTalkPressed(false); // or the microphone would stay open
        stop();
    };
    m_keyboard =
        GlobalKeyboard::open([this](const KeyboardEvent& event) { handleEvent(event); }, onLost);
    if (!m_keyboard && !m_hasReportedFailure)
        qWarning("⚠️ Gemini Live shortcuts: couldn't watch the keyboard - is there an X server "
                 "with XInput 2.1?");
    m_hasReportedFailure = !m_keyboard; // it is tried again every few seconds
    if (!m_keyboard) return;
    updateHoldShortcut();
    m_keyboardOptions =
        m_keyboard->options.observeChanges([this](const auto&) { updateHoldShortcut(); });
    isPushToTalkAvailable.set(true);
}

void GeminiLiveShortcutMonitor::stop()
{
    isGeminiLivePushToTalkPressed.set(false);
    isPushToTalkAvailable.set(false);
    m_wasChordHeld = m_wasOtherKeyPressed = false;
    cancelHoldShortcutRecording();
    m_keyboardOptions = {};
    m_keyboard.reset();
}

void GeminiLiveShortcutMonitor::handleEvent(const KeyboardEvent& event)
{
    using enum GeminiLiveShortcutModifier;
    constexpr int keyB = 56;
    constexpr int keyN = 57;

    if (isRecordingHoldShortcut()) return handleHoldShortcutRecordingEvent(event);
    if (event.type == KeyboardEvent::Type::ModifiersChanged)
        setPushToTalkPressed(holdShortcut().matches(event.modifiers));
    followTap(event);
    if (event.type != KeyboardEvent::Type::KeyDown
        || event.modifiers != HeldModifiers{Control, Option, Command})
        return;
    if (event.keyCode == keyB && nextStepShortcutPublisher) nextStepShortcutPublisher();
    if (event.keyCode == keyN && nextCardShortcutPublisher) nextCardShortcutPublisher();
}

void GeminiLiveShortcutMonitor::setPushToTalkPressed(bool isPressed)
{
    if (isPressed == isGeminiLivePushToTalkPressed()) return;
    isGeminiLivePushToTalkPressed.set(isPressed);
    if (geminiLivePushToTalkPublisher)
        geminiLivePushToTalkPublisher(
            isPressed ? ShortcutTransition::Pressed : ShortcutTransition::Released);
}

void GeminiLiveShortcutMonitor::followTap(const KeyboardEvent& event)
{
    const auto isOfChord = [&chord = holdShortcut().modifiers](auto modifier) {
        return std::ranges::find(chord, modifier) != chord.end();
    };
    if (event.modifiers.empty()) {
        const bool wasTapped = m_wasChordHeld && !m_wasOtherKeyPressed;
        m_wasChordHeld = m_wasOtherKeyPressed = false;
        if (wasTapped && geminiLivePushToTalkPublisher)
            geminiLivePushToTalkPublisher(ShortcutTransition::Tapped);
        return;
    }
    m_wasChordHeld |= isGeminiLivePushToTalkPressed();
    m_wasOtherKeyPressed |= event.type == KeyboardEvent::Type::KeyDown
        || event.type == KeyboardEvent::Type::MouseUsed
        || !std::ranges::all_of(event.modifiers, isOfChord);
}

void GeminiLiveShortcutMonitor::beginHoldShortcutRecording()
{
    if (!isPushToTalkAvailable())
        return holdShortcutRecordingErrorText.set(
            localized("Grant Accessibility to record background shortcuts."));
    setPushToTalkPressed(false);
    cancelHoldShortcutRecording();
    isRecordingHoldShortcut.set(true);
}

void GeminiLiveShortcutMonitor::cancelHoldShortcutRecording()
{
    m_recordingCandidate = {};
    holdShortcutRecordingPreviewText.set(std::nullopt);
    holdShortcutRecordingErrorText.set(std::nullopt);
    isRecordingHoldShortcut.set(false);
}

void GeminiLiveShortcutMonitor::handleHoldShortcutRecordingEvent(const KeyboardEvent& event)
{
    if (event.type == KeyboardEvent::Type::KeyDown)
        return holdShortcutRecordingErrorText.set(localized("Use two or more modifier keys only."));
    if (event.type != KeyboardEvent::Type::ModifiersChanged) return;

    if (event.modifiers.empty()) {
        if (!m_recordingCandidate.isUsable()) return;
        setHoldShortcut(m_recordingCandidate);
        return cancelHoldShortcutRecording();
    }
    const GeminiLiveHoldShortcut held{{event.modifiers.begin(), event.modifiers.end()}};
    if (!held.isUsable())
        return holdShortcutRecordingErrorText.set(
            localized("Keep holding at least two modifier keys."));
    if (held.modifiers.size() < m_recordingCandidate.modifiers.size()) return;
    m_recordingCandidate = held;
    holdShortcutRecordingPreviewText.set(held.displayText());
    holdShortcutRecordingErrorText.set(std::nullopt);
}

void GeminiLiveShortcutMonitor::setHoldShortcut(GeminiLiveHoldShortcut shortcut)
{
    if (shortcut.isUsable())
        m_settings.set(UserDefaultsKeyCatalog::geminiLiveHoldShortcut, shortcut);
    else
        m_settings.remove(UserDefaultsKeyCatalog::geminiLiveHoldShortcut);
    updateHoldShortcut();
    setPushToTalkPressed(false);
}

void GeminiLiveShortcutMonitor::updateHoldShortcut()
{
    const auto stored =
        m_settings.value<GeminiLiveHoldShortcut>(UserDefaultsKeyCatalog::geminiLiveHoldShortcut);
    holdShortcut.set(stored && stored->isUsable()
            ? *stored
            : GeminiLiveHoldShortcut::defaultShortcut(
                  m_keyboard ? m_keyboard->options() : QStringList()));
}
