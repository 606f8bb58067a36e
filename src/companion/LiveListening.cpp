#include "LiveListening.h"

void LiveListening::start()
{
    GeminiLiveShortcutMonitor& shortcuts = m_services.shortcuts;
    shortcuts.nextStepShortcutPublisher = [this] {
        handleNavigationShortcut(&LiveRequests::requestNextStep);
    };
    shortcuts.nextCardShortcutPublisher = [this] {
        handleNavigationShortcut(&LiveRequests::requestNextCard);
    };
    shortcuts.geminiLivePushToTalkPublisher = [this](ShortcutTransition transition) {
        handlePushToTalkTransition(transition);
    };
    const LiveSessionState& session = m_services.session.state();
    const auto update = [this](const auto&) { updateAdaptiveBarListeningState(); };
    m_observations = {session.status.observeLater(update),
        session.hasMicrophone.observeLater(update), session.isMicrophoneMuted.observeLater(update),
        session.interactionPhase.observeLater(update),
        session.isUserSpeechActive.observeLater(update)};
}

void LiveListening::stop()
{
    m_services.shortcuts.nextStepShortcutPublisher = nullptr;
    m_services.shortcuts.nextCardShortcutPublisher = nullptr;
    m_services.shortcuts.geminiLivePushToTalkPublisher = nullptr;
    m_observations.clear();
}

void LiveListening::handleNavigationShortcut(void (LiveRequests::*request)())
{
    if (!m_services.session.state().isConnected()) return;
    Q_EMIT m_services.notifications.quillfernDismissPanel();
    (m_services.session.requests().*request)();
}

void LiveListening::handlePushToTalkTransition(ShortcutTransition transition)
{
    const LiveSessionState& session = m_services.session.state();
    const bool isTap = transition == ShortcutTransition::Tapped;
    if (session.listeningMode() == GeminiLiveListeningMode::HandsFree) {
        if (isTap) setListeningActive(session.isMicrophoneMuted(), "hotkey");
    } else if (!isTap) {
        setListeningActive(transition == ShortcutTransition::Pressed, "hotkey");
    }
}

void LiveListening::setListeningActive(bool isActive, const QString& source)
{
    const LiveSessionState& session = m_services.session.state();
    const bool isConnecting = session.status() == GeminiLiveSessionStatus::Connecting;
    const bool isPushToTalk = session.listeningMode() == GeminiLiveListeningMode::PushToTalk;
    if (isConnecting) {
        m_services.session.setLivePaused(!isActive);
        if (isPushToTalk) return;
    }
    if (!session.isConnected()) {
        if (!isActive) m_services.bar.change(updateListeningState, false);
        return;
    }
    if (!isPushToTalk) {
        const bool hasChanged = session.isLivePaused() == isActive;
        m_services.session.setLivePaused(!isActive);
        if (hasChanged)
            m_services.analytics.captureListeningToggled(
                isActive, nameOf(session.listeningMode()), source);
    } else {
        m_services.session.setMicrophoneMuted(!isActive);
    }
    updateAdaptiveBarListeningState();
}

void LiveListening::updateAdaptiveBarListeningState()
{
    const LiveSessionState& session = m_services.session.state();
    m_services.bar.change(updateListeningState,
        session.isConnected() && session.hasMicrophone() && !session.isMicrophoneMuted()
            && session.interactionPhase() == GeminiLiveInteractionPhase::Listening
            && (session.listeningMode() == GeminiLiveListeningMode::PushToTalk
                || session.isUserSpeechActive()));
}
