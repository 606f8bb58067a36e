#pragma once

#include "OnboardingCompletion.h"
#include "OnboardingPageState.h"
#include "OnboardingPlacement.h"
#include "webpanel/PageRequests.h"

// Leads a new user from the sign-in to the first session. It also starts the companion after each
// sign-in, whether its panel is open or not.
class OnboardingPanelManager {
public:
    // What leads elsewhere
    struct Ways {
        std::function<void()> onCompleted; // without a session
        std::function<void()> quit;
        std::function<void()> quitAndReopen; // where the program has to start anew
    };
    OnboardingPanelManager(const PanelServices& services, const Ways& ways);

    // Without a step, at the one where the user was. While the panel gives way to the first
    // session it is left alone.
    void show(std::optional<OnboardingStep> step = {});
    // Ends everything that the panel has begun.
    void close();
    WebPanelPage& page() { return m_page; }
    bool isVisible() const { return m_panel.isVisible(); }
    // Out of the way of what the user has to look at.
    void movePanelAside();

private:
    void answerPage(const Ways& ways);
    void moveForward();
    void moveBack();
    void requestPermission(const QString& kind);
    void submitRole(const QString& roleID, const QString& otherDetail);

    void handleSignInStateChange(bool isSignedIn);
    void followPermissions();
    void closePanel();
    void updatePermissionPolling();
    bool isAskingForPermissions() const;

    QSize panelSize(const QRect& screen) const;
    void resizePanelToContent();
    OnboardingPageState pageState() const;

    const PanelServices m_services;
    Published<OnboardingStep> m_step{OnboardingStep::SignIn};
    std::optional<OnboardingUserRole> m_role;
    QString m_otherRole;
    bool m_hasHandledCurrentSignIn = false;
    std::optional<QString> m_userID; // who is signed in, or has lost their sign-in

    WebPanelPage m_page;
    Panel m_panel;
    ContentHeight m_contentHeight{330};
    OnboardingAnchor m_anchor = OnboardingAnchor::Center;
    FirstProjectStart m_firstProject;
    OnboardingCompletion m_completion;

    TaskSlot m_movement;
    TaskSlot m_permissionPolling;
    std::vector<Observation> m_observations;
};
