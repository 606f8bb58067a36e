#include "TalkBar.h"

#include "bar/control/AdaptiveBarAnswers.h"
#include "bar/windows/AdaptiveBarDisplays.h"

std::optional<QString> BarDisplay::cardText() const
{
    return visibleBarContextText(m_bar->state());
}

std::optional<QString> BarDisplay::planText() const { return planContextText(m_bar->state()); }

TalkBar::TalkBar(const Services& services)
    : m_shortcuts(services.settings)
    , m_atWork(m_projects, services.challenges)
    , m_palette(services.settings)
    , m_manager({.companion = services.companion,
          .liveSession = services.session,
          .holdShortcut = m_shortcuts.holdShortcut,
          .atWork = m_atWork,
          .challenges = services.challenges,
          .analytics = services.analytics,
          .notifications = services.notifications,
          .settings = services.settings,
          .clock = services.clock,
          .screens = connectedBarScreens})
    , m_windows({.manager = m_manager,
          .engine = services.engine,
          .appearance = services.appearance,
          .palette = m_palette,
          .clock = services.clock})
{
    services.display.setBar(m_manager);
    services.companion.setBar(m_manager);
    m_shortcuts.geminiLivePushToTalkPublisher = [&companion = services.companion](auto transition) {
        companion.setListeningActive(transition == ShortcutTransition::Pressed, "hotkey");
    };
    m_shortcuts.nextStepShortcutPublisher = [&session = services.session] {
        session.requests().requestNextStep();
    };
    m_shortcuts.nextCardShortcutPublisher = [&session = services.session] {
        session.requests().requestNextCard();
    };
    m_shortcuts.start();
    m_manager.change(reveal);
}
