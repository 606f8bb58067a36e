#include "OnboardingPanelManager.h"

#include "LaunchSurface.h"
#include "PanelPlacement.h"
#include "base/Text.h"

using namespace std::chrono_literals;
using Step = OnboardingStep;

OnboardingPanelManager::OnboardingPanelManager(const PanelServices& services, const Ways& ways)
    : m_services(services)
    , m_userID(services.account.storedUserID())
    , m_page(
          "onboarding/state", [this] { return toJson(pageState()); }, services.appearance,
          services.clock)
    , m_panel(services.engine, "onboarding", m_page)
    , m_firstProject(services, m_panel, m_step)
    , m_completion(services, m_panel, m_step, m_firstProject)
{
    m_firstProject.onPrepared = [this] {
        m_completion.finishOnboarding(OnboardingCompletionHandoff::FirstProject);
    };
    m_completion.onFinished = [this] { closePanel(); };
    m_completion.onCompleted = ways.onCompleted;
    answerPage(ways);

    const CompanionState& companion = services.companion.state();
    const BetaAccessManager& account = services.account;
    const auto& status = services.companion.session().state().status;
    m_page.follow(m_step, m_firstProject.project, status, companion.hasAccessibilityPermission,
        companion.hasScreenRecordingPermission, companion.hasMicrophonePermission,
        companion.hasScreenContentPermission, companion.isRequestingScreenContent,
        account.isGoogleSignedIn, account.isValidating, account.validationErrorMessage,
        account.emailInput, services.companion.shortcuts().holdShortcut);

    const auto check = [this](const auto&) { m_firstProject.check(); };
    const auto permissionChanged = [this](bool) {
        followPermissions();
        m_firstProject.check();
    };
    m_observations = {m_step.observeLater([this](Step) {
                          m_firstProject.check();
                          updatePermissionPolling();
                      }),
        status.observeLater(check),
        companion.hasAccessibilityPermission.observeLater(permissionChanged),
        companion.hasScreenRecordingPermission.observeLater(permissionChanged),
        companion.hasMicrophonePermission.observeLater(permissionChanged),
        companion.hasScreenContentPermission.observeLater(permissionChanged),
        account.isGoogleSignedIn.observeLater(
            [this](bool isSignedIn) { handleSignInStateChange(isSignedIn); })};
}

// The panel

void OnboardingPanelManager::show(std::optional<Step> step)
{
    if (m_completion.isRunning()) return;
    if (step) m_step.set(*step == Step::Home ? Step::FirstSession : *step);
    m_services.companion.permissions().refreshPermissions();
    m_movement.cancel();
    // In the middle the keyring may ask something before it saves the sign-in.
    const BetaAccessManager& account = m_services.account;
    const bool isAside = account.isValidating() && !account.isGoogleSignedIn();
    m_anchor = isAside ? OnboardingAnchor::RightEdge : OnboardingAnchor::Center;
    const QRect screen = screenUnderPointer();
    const QRect middle = centeredIn(screen, panelSize(screen));
    m_panel.show(isAside ? onboardingPanelAside(screen, middle, middle.size()) : middle);
    m_panel.window()->host().dragOverlay().onGrabbed = [this] {
        m_movement.cancel();
        m_anchor = OnboardingAnchor::Center;
    };
    updatePermissionPolling();
}

void OnboardingPanelManager::close()
{
    m_firstProject.cancel();
    m_completion.cancel();
    closePanel();
}

void OnboardingPanelManager::closePanel()
{
    m_movement.cancel();
    m_panel.close();
    m_contentHeight.reset();
    updatePermissionPolling();
}

QSize OnboardingPanelManager::panelSize(const QRect& screen) const
{
    return onboardingPanelSize(m_step(), m_contentHeight.pixels(), screen);
}

void OnboardingPanelManager::movePanelAside()
{
    if (!m_panel.isVisible()) return;
    m_anchor = OnboardingAnchor::RightEdge;
    const QRect screen = screenOf(m_panel.geometry());
    const QRect aside = onboardingPanelAside(screen, m_panel.geometry(), panelSize(screen));
    const auto place = [this, aside, from = m_panel.geometry().topLeft()](double progress) {
        m_panel.setGeometry({from + (aside.topLeft() - from) * progress, aside.size()});
    };
    m_movement.start([this, place](std::stop_token stop) {
        return m_services.clock.animate(
            WebPanelEngine::isMotionReduced() ? 0ms : 220ms, place, stop);
    });
}

// At once, for the page can't follow a size that changes with each frame.
void OnboardingPanelManager::resizePanelToContent()
{
    if (!m_panel.isVisible()) return;
    const QRect screen = screenOf(m_panel.geometry());
    const QSize size = panelSize(screen);
    if (size == m_panel.geometry().size()) return;
    m_movement.cancel();
    // Its corner moves, and the page's last picture would go along.
    WebPanelHost& host = m_panel.window()->host();
    host.setContentsVisible(false);
    m_panel.setGeometry(resizedOnboardingPanel(screen, m_panel.geometry(), size, m_anchor));
    host.setContentsVisible(true);
}

// This desktop tells nobody when something is granted.
void OnboardingPanelManager::updatePermissionPolling()
{
    if (!isAskingForPermissions()) return m_permissionPolling.cancel();
    if (m_permissionPolling.isRunning()) return;
    m_permissionPolling.start([this](std::stop_token stop) -> Task<> {
        while (isAskingForPermissions()) {
            co_await m_services.clock.sleep(1s, stop);
            m_services.companion.permissions().refreshPermissions();
        }
    });
}

bool OnboardingPanelManager::isAskingForPermissions() const
{
    return m_panel.isVisible() && (m_step() == Step::ScreenAccess || m_step() == Step::Microphone);
}

// What the page asks for

void OnboardingPanelManager::answerPage(const Ways& ways)
{
    m_contentHeight.follow(
        m_page,
        [this](
            double wanted) { return std::max(wanted, double(minimumOnboardingHeight(m_step()))); },
        [this] { resizePanelToContent(); });
    m_page.hideOnChangeOf("step");
    m_page.onDrawn = [this] { resizePanelToContent(); }; // it may only be wider
    const auto on = [this](const char* type, std::function<void()> action) {
        m_page.on(type, [action = std::move(action)](const Json&) { action(); });
    };
    on("close", [this] { close(); });
    on("moveForward", [this] { moveForward(); });
    on("moveBack", [this] { moveBack(); });
    on("startSignIn", [this] {
        movePanelAside(); // it would cover the browser's page
        m_services.account.signInWithGoogle();
    });
    on("cancelSignIn", [this] { m_services.account.cancelSignIn(); });
    on("betaSignOut",
        [this] { m_services.account.signOut(std::nullopt, BetaAccessManager::Email::Clear); });
    on("startQuickSession", [this] {
        if (m_step() != Step::FirstSession)
            m_completion.finishOnboarding(OnboardingCompletionHandoff::QuickSession);
    });
    on("browseTemplates", [this] {
        if (m_step() != Step::FirstSession || !m_services.account.isGoogleSignedIn()) return;
        if (m_completion.isRunning()) return;
        m_firstProject.forgetChoice();
        m_completion.finishOnboarding(OnboardingCompletionHandoff::BrowseTemplates);
    });
    on("quit", ways.quit);
    on("quitAndReopen", ways.quitAndReopen);

    m_page.on("requestPermission", [this](const Json& payload) {
        requestPermission(textIn(payload, "kind").value_or(QString()));
    });
    m_page.on("startOnboardingFirstProject", [this](const Json& payload) {
        m_firstProject.start(textIn(payload, "id").value_or(QString()));
    });
    m_page.on("submitOnboardingRole", [this](const Json& payload) {
        submitRole(textIn(payload, "roleId").value_or(QString()),
            textIn(payload, "otherDetail").value_or(QString()));
    });
}

void OnboardingPanelManager::moveForward()
{
    if (!canMoveForward(pageState())) return;
    if (const auto next = onboardingStepMovedBy(m_step(), 1))
        m_step.set(*next);
    else
        m_completion.finishOnboarding(OnboardingCompletionHandoff::None);
}

void OnboardingPanelManager::moveBack()
{
    if (const auto previous = onboardingStepMovedBy(m_step(), -1)) m_step.set(*previous);
}

// There are no prompts here. Only the screen's content needs a try.
void OnboardingPanelManager::requestPermission(const QString& kind)
{
    CompanionPermissions& permissions = m_services.companion.permissions();
    if (kind == "screenContent") {
        permissions.requestScreenContentPermission();
    } else if (kind == "screenRecording" || kind == "microphone" || kind == "accessibility") {
        if (kind == "screenRecording")
            m_services.settings.set(
                UserDefaultsKeyCatalog::hasRequestedScreenRecordingPermissionDuringOnboarding,
                true);
        permissions.refreshPermissions();
        followPermissions();
    }
}

void OnboardingPanelManager::submitRole(const QString& roleID, const QString& otherDetail)
{
    if (m_step() != Step::Role) return;
    const auto role = valueNamed<OnboardingUserRole>(roleID.trimmed());
    const QString detail = firstCharacters(otherDetail.trimmed(), 160);
    const bool isOther = role == OnboardingUserRole::Other;
    if (!role || (isOther && detail.isEmpty())) return;
    m_role = role;
    m_otherRole = isOther ? detail : QString();
    m_services.account.saveUserRole(nameOf(*role), isOther ? std::optional(detail) : std::nullopt);
    moveForward();
}

// What changes meanwhile

void OnboardingPanelManager::handleSignInStateChange(bool isSignedIn)
{
    m_firstProject.check();
    if (isSignedIn == std::exchange(m_hasHandledCurrentSignIn, isSignedIn)) return;
    if (isSignedIn) {
        m_services.companion.start();
        if (m_step() == Step::SignIn) m_step.set(Step::Promise);
        const auto lastUserID = std::exchange(m_userID, m_services.account.storedUserID());
        const bool isBack = m_services.account.hasSignedInByItself() || lastUserID == m_userID;
        if (isBack && !launchSurfaceDecision(m_services))
            close();
        else if (m_panel.isVisible() && m_anchor == OnboardingAnchor::RightEdge)
            show(); // back to the middle
        return;
    }
    if (!m_services.account.validationErrorMessage()) m_userID = std::nullopt; // it was their wish
    // Nothing that follows works for somebody who isn't signed in.
    m_step.set(Step::SignIn);
    m_role = std::nullopt;
    m_otherRole.clear();
    m_firstProject.forgetChoice();
    if (!m_completion.isRunning()) return;
    m_completion.cancel();
    show();
}

void OnboardingPanelManager::followPermissions()
{
    const QString& hasRequested =
        UserDefaultsKeyCatalog::hasRequestedScreenRecordingPermissionDuringOnboarding;
    if (m_services.companion.state().hasScreenRecordingPermission()
        && m_services.settings.flag(hasRequested))
        m_services.settings.remove(hasRequested);
}

OnboardingPageState OnboardingPanelManager::pageState() const
{
    const CompanionManager& companion = m_services.companion;
    const BetaAccessManager& account = m_services.account;
    return {.step = m_step(),
        .role = m_role,
        .otherRole = m_otherRole,
        .isSignedIn = account.isGoogleSignedIn(),
        .isSigningIn = account.isValidating(),
        .signInError = account.validationErrorMessage(),
        .email = account.emailInput(),
        .permissions = m_services.companion.permissions().permissionStatus(),
        .isRequestingScreenContent = companion.state().isRequestingScreenContent(),
        .hasRequestedScreenRecording = m_services.settings.flag(
            UserDefaultsKeyCatalog::hasRequestedScreenRecordingPermissionDuringOnboarding),
        .talkKeys = m_services.companion.shortcuts().holdShortcut().modifierRawValues(),
        .firstProject = m_firstProject.project(),
        .canStartFirstProject = m_firstProject.canStart() && !m_firstProject.project().isStarting()
            && !account.isValidating()};
}
