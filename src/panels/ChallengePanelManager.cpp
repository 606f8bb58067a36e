#include "ChallengePanelManager.h"

#include "ChallengeState.h"
#include "PanelPlacement.h"
#include "base/Localized.h"

ChallengePanelManager::ChallengePanelManager(const PanelServices& services)
    : m_services(services)
    , m_page(
          "challenge/state",
          [this] {
              Json state = challengeState(m_services.companion.memory().challenges);
              const auto& bootstrap = m_services.companion.storage().bootstrap();
              if (bootstrap.isMissing(StorageKind::Challenges) && state["challenges"].empty())
                  state["statusText"] = toJson(localized("Still loading"));
              return state;
          },
          services.appearance, services.clock)
    , m_panel(services.engine, "challenge", m_page)
    , m_account(services.account.isGoogleSignedIn.observeChanges([this](bool isSignedIn) {
        if (!isSignedIn) m_panel.close(); // the next user must not see the page for a moment
    }))
{
    const auto& challenges = services.companion.memory().challenges;
    m_page.follow(challenges.activeChallenge, challenges.allChallenges,
        services.companion.storage().bootstrap().isLoading);

    const auto hide = [this](const Json&) { m_panel.hide(); };
    m_page.on("challenge/close", hide);
    m_page.on("close", hide);
    answerTextActions(m_page, services.engine);

    onChallenge("challenge/setFocus", [](auto& all, const QString& id) { all.setFocus(id); });
    onChallenge("challenge/pause", [](auto& all, const QString& id) { all.pause(id); });
    onChallenge("challenge/resume", [](auto& all, const QString& id) { all.resume(id); });
    onChallenge("challenge/archive", [](auto& all, const QString& id) { all.archive(id); });
    onChallenge("challenge/restore", [](auto& all, const QString& id) { all.restore(id); });
}

void ChallengePanelManager::show() { m_panel.show(centeredIn(screenUnderPointer(), {640, 520})); }

void ChallengePanelManager::onChallenge(
    const QString& type, std::function<void(ChallengeMilestoneManager&, const QString& id)> act)
{
    m_page.on(type, [this, act = std::move(act)](const Json& payload) {
        const auto id = textIn(payload, "id");
        if (!id) return;
        CompanionManager& companion = m_services.companion;
        act(companion.memory().challenges, *id);
        if (companion.session().state().isActive()) companion.session().restartSession();
    });
}
