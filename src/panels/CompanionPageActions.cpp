#include "CompanionPageActions.h"

#include "companion/CompanionTexts.h"
#include "live/providers/GeminiLiveSetup.h"
#include "live/session/LiveContextDebugSnapshot.h"
#include "webpanel/PageRequests.h"

#include <QClipboard>
#include <QGuiApplication>

CompanionPageActions::CompanionPageActions(
    WebPanelPage& page, const CompanionPanelServices& services, std::function<void()> hidePanel)
    : m_page(page)
    , m_services(services)
    , m_hidePanel(std::move(hidePanel))
    , m_companion(m_services.companion)
    , m_account(m_services.account)
{
    answerSessionActions();
    answerSessionSettings();
    answerSettings();
    answerInstructions();
    answerAccountActions();

    const auto openWebPage = [this](const char* name) {
        const QUrl website =
            websiteBaseURL(QProcessEnvironment::systemEnvironment(), m_services.configuration);
        m_services.engine.openLink(websitePage(website, name));
    };
    on("companion/openFeedback", [openWebPage] { openWebPage("feedback"); });
    on("companion/openProjectTemplates", [this] { m_companion.openProjectsWebPage(); });
    on("companion/openProjectPlanner",
        [this] { m_services.notifications.quillfernShowStartProjectPanel(); });
    answerTextActions(page, m_services.engine);
    on("companion/checkForUpdates", [this] {
        m_companion.events().trackEvent("settings_update_check_clicked");
        m_services.checkForUpdates();
    });
    on("companion/quit", [this] { m_services.quit(); });
}

void CompanionPageActions::on(const QString& type, WebPanelPage::Handler handler)
{
    m_page.on(type, [this, handler = std::move(handler)](const Json& payload) {
        handler(payload);
        m_page.stateChanged();
    });
}

void CompanionPageActions::on(const QString& type, std::function<void()> handler)
{
    on(type, [handler = std::move(handler)](const Json&) { handler(); });
}

void CompanionPageActions::answerSessionActions()
{
    LiveSessionManager& session = m_companion.session();
    on("companion/startLiveMode", [this] {
        m_companion.continueProject();
        m_hidePanel();
    });
    on("companion/startQuickLiveMode", [this] {
        m_companion.startQuickLiveMode();
        m_hidePanel();
    });
    on("companion/showAdaptiveBar", [this] {
        m_companion.liveMode().showAdaptiveBar();
        m_hidePanel();
    });
    // The panel stays, for Escape leads back to it.
    on("companion/enterAdaptiveBar", [this] { m_companion.barWindows().takeKeyboard(); });
    on("companion/stopSession", [this] { m_companion.stopSession(); });
    on("companion/summarizeAndStop", [this] { m_companion.summarizeAndEndSession(); });
    on("companion/discardSessionWithoutSummary",
        [this] { m_companion.discardSessionWithoutSummary(); });
    on("companion/setListeningActive", [this](const Json& payload) {
        m_companion.setListeningActive(flagIn(payload, "isActive").value_or(false), "panel_web");
    });
    on("companion/keepLiveSessionRunning", [&session] { session.recordUserActivity(); });
    on("companion/debugForceGeminiReconnect",
        [&session] { session.debugForceReconnect("companion_panel"); });
    on("companion/requestPermission",
        [this](const Json& payload) { requestPermission(textIn(payload, "kind").value_or("")); });
}

// X11 neither asks people for access nor has settings for it. What is missing shows when it is
// tried.
void CompanionPageActions::requestPermission(const QString& kind)
{
    if (kind == "screenContent")
        m_companion.permissions().requestScreenContentPermission();
    else if (kind == "microphone" || kind == "screenRecording" || kind == "accessibility")
        m_companion.permissions().refreshPermissions();
}

void CompanionPageActions::answerSessionSettings()
{
    LiveSessionSettings& settings = m_companion.session().settings();
    on("companion/setProvider", [&settings](const Json& payload) {
        if (const auto provider = namedValueIn<QuillfernLiveProvider>(payload, "provider"))
            settings.selectLiveProvider(*provider);
    });
    on("companion/setLanguage", [&settings](const Json& payload) {
        if (const auto language =
                namedValueIn<GeminiResponseLanguagePreference>(payload, "language"))
            settings.setResponseLanguagePreference(*language);
    });
    on("companion/setGeminiLiveVoice", [this](const Json& payload) {
        const auto name = textIn(payload, "voiceName");
        if (name && m_account.isDeveloperAccount() && m_account.isDeveloperModeEnabled())
            setPreferredVoiceName(*name, m_services.settings);
    });

    GeminiLiveShortcutMonitor& shortcuts = m_companion.shortcuts();
    on("companion/beginRecordingHoldShortcut", [this, &shortcuts] {
        recordClick("hold_shortcut_change_started");
        shortcuts.beginHoldShortcutRecording();
    });
    on("companion/cancelRecordingHoldShortcut", [this, &shortcuts] {
        recordClick("hold_shortcut_change_cancelled");
        shortcuts.cancelHoldShortcutRecording();
    });
    on("companion/resetHoldShortcut", [this, &shortcuts] {
        recordClick("hold_shortcut_reset");
        shortcuts.setHoldShortcut({});
        shortcuts.cancelHoldShortcutRecording();
    });
}

void CompanionPageActions::answerSettings()
{
    on("companion/setDockIconVisible", [this](const Json& payload) {
        m_services.dockIcon.setDockIconVisible(flagIn(payload, "isVisible").value_or(true));
    });
    on("companion/setAppearanceMode", [this](const Json& payload) {
        if (const auto mode = storedAppearanceMode(textIn(payload, "mode").value_or(QString())))
            m_services.appearance.setMode(*mode);
    });
    on("companion/setDeveloperModeEnabled", [this](const Json& payload) {
        m_account.setDeveloperModeEnabled(flagIn(payload, "isEnabled").value_or(false));
    });

    ScreenCaptureApplicationVisibilitySettings& capture = m_services.screenCapture;
    on("companion/setScreenCaptureMode", [&capture](const Json& payload) {
        if (const auto mode = namedValueIn<ScreenCaptureApplicationVisibilityMode>(payload, "mode"))
            capture.setMode(*mode);
    });
    on("companion/addScreenCaptureApplication", [&capture](const Json& payload) {
        capture.addApplication(textIn(payload, "bundleIdentifier").value_or(QString()));
    });
    on("companion/removeScreenCaptureApplication", [&capture](const Json& payload) {
        capture.removeApplication(textIn(payload, "bundleIdentifier").value_or(QString()));
    });
}

void CompanionPageActions::answerInstructions()
{
    LiveSessionManager& session = m_companion.session();
    GuidedProjects& guides = m_companion.guidedProjects();
    on("companion/applySessionInstructions", [this](const Json& payload) {
        instruct(textIn(payload, "text").value_or(QString()), idIn(payload));
    });
    on("companion/clearSessionInstructions", [this] { clearSessionInstructions(); });
    on("companion/dismissSessionInstructionTemplateImport",
        [&guides] { guides.dismissSessionInstructionTemplateImport(); });
    on("companion/applySessionInstructionTemplateImport",
        [&guides] { guides.applySessionInstructionTemplateImport(); });
    on("companion/copyLoadedSessionContext", [this, &session] {
        QGuiApplication::clipboard()->setText(
            liveContextDebugSnapshot(session, m_services.makeClient).text());
    });
    on("companion/clearWorkflowMemory", [this, &session] {
        recordClick("workflow_memory_cleared");
        session.workflowMemory().clear(LiveWorkflowMemory::Stored::Clear);
    });
    on("companion/clearAllUserData", [this] { m_companion.clearAllUserData(); });
}

// Another project may have come to work since somebody began to write.
void CompanionPageActions::instruct(const QString& text, std::optional<QUuid> projectID)
{
    LiveSessionSettings& settings = m_companion.session().settings();
    const QString previous = settings.effectiveSessionContextText();
    const CompanionMemory& memory = m_companion.memory();
    if (projectID && !memory.atWork.is(*projectID) && memory.projects.project(*projectID))
        m_companion.projects().setInstructions(*projectID, {.text = text});
    else
        m_companion.projects().instruct(text);
    settings.instructionsChanged(previous);
}

// With the instructions of a guided project goes the project itself, unless a session runs in it.
void CompanionPageActions::clearSessionInstructions()
{
    const bool isGuided = m_companion.session().settings().instructions().guide.has_value();
    instruct({});
    if (isGuided && !m_companion.memory().atWork.isInSession())
        m_companion.memory().projects.clearSelection();
}

void CompanionPageActions::answerAccountActions()
{
    on("startSignIn", [this] { signIn(); });
    on("cancelSignIn", [this] { m_account.cancelSignIn(); });
    on("betaSignOut", [this] { m_account.signOut(std::nullopt, BetaAccessManager::Email::Clear); });
    on("companion/signOut", [this] { m_companion.signOut(); });
}

void CompanionPageActions::signIn()
{
    m_account.signInWithGoogle();
    m_signInEnd = m_account.isValidating.observeChanges([this](bool isValidating) {
        if (!isValidating) m_companion.start(); // does nothing when nobody has signed in
    });
}

void CompanionPageActions::recordClick(const char* action)
{
    m_services.analytics.capture(
        "settings_action_clicked", {{"action", action}, {"source", "settings"}});
}
