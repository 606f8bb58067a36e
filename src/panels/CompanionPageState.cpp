#include "CompanionPageState.h"

#include "ChallengeState.h"
#include "webpanel/WebPanelPage.h"

namespace {

using Status = GeminiLiveSessionStatus;

Json accountState(const BetaAccessManager& account)
{
    return {{"isGoogleSignedIn", account.isGoogleSignedIn()},
        {"isValidating", account.isValidating()},
        {"errorMessage", toJson(account.validationErrorMessage())},
        {"email", toJson(account.emailInput().trimmed())}};
}

Json permissionsState(CompanionManager& companion)
{
    const CompanionState& state = companion.state();
    return {{"microphone", state.hasMicrophonePermission()},
        {"screenRecording", state.hasScreenRecordingPermission()},
        {"screenContent", state.hasScreenContentPermission()},
        {"accessibility", state.hasAccessibilityPermission()},
        {"isRequestingScreenContent", state.isRequestingScreenContent()},
        {"allGranted", companion.permissions().hasRequiredLivePermissions()},
        {"microphoneButtonTitle", toJson(localized("Open"))}, // nobody is asked for it on X11
        {"showsScreenRecordingRelaunchPrompt", false}};
}

Json transcriptState(const std::vector<GeminiLiveTranscriptEntry>& entries)
{
    Json lines = Json::array();
    for (const auto& entry : entries) {
        const bool isModel = entry.speaker == GeminiLiveTranscriptSpeaker::Gemini;
        lines.push_back({{"id", entry.id},
            {"speaker", toJson(isModel ? localized("Quillfern") : localized("You"))},
            {"text", toJson(entry.text)}});
    }
    return lines;
}

// Who has written them has nothing left to apply.
QString instructionsStatusText(LiveSessionManager& session)
{
    const LiveSessionSettings& settings = session.settings();
    const bool isInUse = session.state().isActive() && !settings.hasUnappliedChanges();
    if (isInUse || settings.effectiveSessionContextText().trimmed().isEmpty())
        return settings.instructionsStatusText();
    return localized("This project's next session follows these instructions.");
}

Json sessionState(CompanionManager& companion)
{
    const LiveSessionState& session = companion.session().state();
    const Status status = session.status();
    const auto instructions = companion.session().settings().instructions();
    Json state = {{"isActive", session.isActive()}, {"status", toJson(status.kind)},
        {"statusText", toJson(status.titleText())},
        {"isListeningActive", session.isActive() && !session.isLivePaused()},
        {"isLivePaused", session.isLivePaused()}, {"hasMicrophone", session.hasMicrophone()},
        {"isAdaptiveBarVisible", companion.bar().state().position.isVisible},
        {"listeningMode", toJson(session.listeningMode())},
        {"provider", toJson(session.liveProvider())},
        {"providerTitle", toJson(titleText(session.liveProvider()))},
        {"responseLanguage", toJson(session.responseLanguagePreference())},
        {"responseLanguageTitle", toJson(shortTitleText(session.responseLanguagePreference()))},
        {"sessionContextText", toJson(instructions.text)},
        {"sessionContextLoadStatusText", toJson(instructionsStatusText(companion.session()))},
        {"idleAutoEndWarningRemainingSeconds",
            toJson(session.idleAutoEndWarningRemainingSeconds())},
        {"canDiscardWithoutSummary", companion.canDiscardSessionWithoutSummary()},
        {"transcriptEntries", transcriptState(session.conversationTranscriptEntries())},
        {"latestErrorMessage", toJson(session.lastErrorMessage())}};
    state.update(sessionTemplateState(instructions));
    return state;
}

std::optional<QString> purposeIn(const QString& instructions)
{
    const QString label = "Purpose:";
    for (const QString& text : instructions.split('\n')) {
        const QString line = text.trimmed();
        if (!line.startsWith(label, Qt::CaseInsensitive)) continue;
        const QString purpose = line.mid(label.size()).trimmed();
        return purpose.isEmpty() ? std::nullopt : std::optional(purpose);
    }
    return std::nullopt;
}

}

Json companionPageState(const CompanionPanelServices& services, CompanionPanelPage page)
{
    CompanionManager& companion = services.companion;
    const ChallengeMilestoneManager& challenges = companion.memory().challenges;
    const auto& challenge = challenges.activeChallenge();
    Json state = companionStatus(companion.session().state().status(), companion.permissions());
    state["page"] = toJson(page);
    state["beta"] = accountState(services.account);
    state["permissions"] = permissionsState(companion);
    state["session"] = sessionState(companion);
    state["settings"] = companionSettingsState(services);
    state["challenges"] = {{"activeTitle", challenge ? toJson(challenge->title) : Json()},
        {"activeDetailText", challenge ? toJson(detailText(*challenge)) : Json()},
        {"count", challenges.allChallenges().size()}};
    state["currentProject"] = currentProjectState(companion.memory());
    state["sessionInstructionImport"] =
        templateImportState(companion.state().sessionInstructionTemplateImportState());
    return state;
}

void followCompanion(WebPanelPage& page, const CompanionPanelServices& services)
{
    CompanionManager& companion = services.companion;
    const CompanionState& state = companion.state();
    page.follow(state.hasAccessibilityPermission, state.hasScreenRecordingPermission,
        state.hasMicrophonePermission, state.hasScreenContentPermission,
        state.isRequestingScreenContent, state.sessionInstructionTemplateImportState);

    const LiveSessionState& session = companion.session().state(); // not its sound levels
    page.follow(session.status, session.isLivePaused, session.hasMicrophone, session.listeningMode,
        session.liveProvider, session.responseLanguagePreference, session.canSelectProvider,
        session.conversationTranscriptEntries, session.lastErrorMessage,
        session.idleAutoEndWarningRemainingSeconds, session.workflowMemoryEntries);

    const BetaAccessManager& account = services.account;
    page.follow(account.isGoogleSignedIn, account.isValidating, account.validationErrorMessage,
        account.emailInput, account.isDeveloperModeEnabled);

    const GeminiLiveShortcutMonitor& shortcuts = companion.shortcuts();
    page.follow(shortcuts.holdShortcut, shortcuts.isRecordingHoldShortcut,
        shortcuts.holdShortcutRecordingPreviewText, shortcuts.holdShortcutRecordingErrorText);

    const QuillfernProjectStore& projects = companion.memory().projects;
    page.follow(companion.memory().atWork.project, projects.planItems, projects.messages,
        projects.liveRuns);
    const ChallengeMilestoneManager& challenges = companion.memory().challenges;
    page.follow(challenges.activeChallenge, challenges.allChallenges);
    page.follow(companion.bar().state, services.dockIcon.isDockIconVisible,
        services.screenCapture.mode, services.screenCapture.selectedBundleIdentifiers,
        services.screenCapture.availableApplications);
}

Json companionStatus(Status status, const CompanionPermissions& permissions)
{
    const auto state = [](const QString& text, const char* kind) {
        return Json{{"statusText", toJson(text)}, {"statusKind", kind}};
    };
    switch (status.kind) {
    case Status::Connecting:
        return state(localized("Starting Session"), "live");
    case Status::Connected:
        return state(localized("Live Session"), "live");
    case Status::Failed:
        return state(localized("Session Error"), "error");
    case Status::Disconnected:
    case Status::Stopping:
        break;
    }
    if (!permissions.hasRequiredLivePermissions())
        return state(localized("Needs Access"), "needsAccess");
    const bool hasShortcuts = permissions.permissionStatus().hasAccessibility;
    return state(hasShortcuts ? localized("Ready") : localized("Shortcuts Off"), "ready");
}

Json sessionTemplateState(const SessionInstructions& instructions)
{
    Json state = {{"activeImportedSessionTemplateName", nullptr},
        {"activeImportedSessionTemplateSummary", nullptr},
        {"activeSessionContextSourceLabel", nullptr}};
    const auto& guide = instructions.guide;
    if (!guide) return state;

    const QString summary = guide->summary.value_or(QString()).trimmed();
    state["activeImportedSessionTemplateName"] = toJson(guide->name);
    state["activeImportedSessionTemplateSummary"] =
        summary.isEmpty() ? toJson(purposeIn(instructions.text)) : toJson(summary);
    const bool isStarter = guide->slug.startsWith("first-session-");
    state["activeSessionContextSourceLabel"] =
        toJson(localized(isStarter ? "Starter" : "Guided Project"));
    return state;
}
