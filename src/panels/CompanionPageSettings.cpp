#include "CompanionPageState.h"

#include "HistoryState.h"
#include "companion/CompanionTexts.h"
#include "live/providers/GeminiLiveSetup.h"
#include "projects/ProjectPlan.h"

namespace {

Json applicationsState(
    const std::vector<ScreenCaptureApplicationVisibilityApplication>& applications)
{
    Json state = Json::array();
    for (const auto& application : applications)
        state.push_back({{"bundleIdentifier", toJson(application.bundleIdentifier)},
            {"displayName", toJson(application.displayName)}});
    return state;
}

Json workflowMemoryState(
    const std::vector<GeminiLiveWorkflowMemoryEntry>& entries, bool isDeveloper)
{
    Json list = Json::array();
    for (const auto& entry : entries) {
        QStringList learned;
        for (const auto& milestone : entry.completedMilestones()) learned += milestone.learnedText;
        list.push_back(
            {{"id", toJson(entry.workflowID)}, {"titleText", toJson(titleText(entry.workflowID))},
                {"completedMilestones", toJson(learned)},
                {"nextStepText", toJson(entry.nextStepText)}});
    }
    return {{"statusText", toJson(workflowMemoryStatusText(entries))}, {"entries", list},
        {"canClear", !entries.empty()}, {"canCopyLoadedContext", isDeveloper}};
}

Json liveProviders()
{
    Json list = Json::array();
    for (const auto& [provider, name] : namesOf<QuillfernLiveProvider>)
        list.push_back({{"value", name}, {"label", toJson(titleText(provider))}});
    return list;
}

QString sourceLabel(QuillfernProjectSourceType source)
{
    switch (source) {
    case QuillfernProjectSourceType::GuidedTemplate:
        return localized("Guided project");
    case QuillfernProjectSourceType::ChallengeTemplate:
        return localized("Challenge");
    case QuillfernProjectSourceType::Generated:
        return localized("Personalized");
    case QuillfernProjectSourceType::Blank:
        break;
    }
    return localized("Project");
}

}

Json companionSettingsState(const CompanionPanelServices& services)
{
    const BetaAccessManager& account = services.account;
    CompanionManager& companion = services.companion;
    const LiveSessionState& session = companion.session().state();
    const auto& capture = services.screenCapture;
    const QString email = account.emailInput().trimmed();
    const bool isDeveloper = account.isDeveloperAccount() && account.isDeveloperModeEnabled();
    const bool hasLanguages =
        canSelectLanguage(session.responseLanguagePreference(), QLocale::system().uiLanguages());
    return {{"accountEmail", toJson(email.isEmpty() ? localized("Local development") : email)},
        {"dockIconVisible", services.dockIcon.isDockIconVisible()},
        {"appearanceMode", toJson(services.appearance.mode())},
        {"isDeveloperAccount", account.isDeveloperAccount()},
        {"isDeveloperModeEnabled", account.isDeveloperModeEnabled()},
        {"showsDeveloperFacingItems", isDeveloper},
        {"appVersionText",
            toJson(appVersionText(services.configuration.version, services.configuration.build))},
        {"canSelectProvider", session.canSelectProvider()}, {"liveProviders", liveProviders()},
        {"canSelectLanguage", hasLanguages || isDeveloper},
        {"selectedGeminiLiveVoiceName", toJson(preferredVoiceName(services.settings))},
        {"geminiLiveVoiceNames", Json::array({"Charon", "Gacrux"})},
        {"screenCaptureMode", toJson(capture.mode())},
        {"selectedApplications", applicationsState(capture.selectedApplications())},
        {"availableApplications", applicationsState(capture.unselectedAvailableApplications())},
        {"shortcut",
            holdShortcutState(companion.shortcuts(), session.listeningMode(),
                companion.state().hasAccessibilityPermission())},
        {"workflowMemory", workflowMemoryState(session.workflowMemoryEntries(), isDeveloper)}};
}

QString appVersionText(const QString& version, const QString& build)
{
    const QString known = version.isEmpty() ? "Unknown" : version;
    return build.isEmpty() || build == version ? known : known + " (" + build + ")";
}

Json holdShortcutState(const GeminiLiveShortcutMonitor& shortcuts,
    GeminiLiveListeningMode listeningMode, bool mayWatchKeys)
{
    const bool isRecording = shortcuts.isRecordingHoldShortcut();
    const auto& preview = shortcuts.holdShortcutRecordingPreviewText();
    const auto& error = shortcuts.holdShortcutRecordingErrorText();

    std::optional<QString> status;
    if (error)
        status = error;
    else if (isRecording && preview)
        status = localizedFormat("Release %@ to save.", {*preview});
    else if (isRecording)
        status = localized("Press two or more modifier keys, then release.");
    else if (!mayWatchKeys)
        status = localized("Grant Accessibility to change and use background shortcuts.");

    return {{"listeningLabel",
                toJson(listeningMode == GeminiLiveListeningMode::HandsFree
                        ? localized("Pause/resume Live")
                        : localized("Hold to talk"))},
        {"labels",
            toJson(isRecording && preview ? shortcutKeyCapLabels(preview->toLower())
                                          : shortcuts.holdShortcut().modifierRawValues())},
        {"canChange", mayWatchKeys || isRecording}, {"isRecording", isRecording},
        {"statusText", toJson(status)}, {"hasError", error.has_value()}};
}

QString workflowMemoryStatusText(const std::vector<GeminiLiveWorkflowMemoryEntry>& entries)
{
    if (entries.empty()) return localized("No remembered workflow progress yet");
    std::size_t milestones = 0;
    for (const auto& entry : entries)
        for (const auto& id : entry.completedMilestoneIDs)
            milestones += std::ranges::count(
                GeminiLiveWorkflowMilestone::catalog(), id, &GeminiLiveWorkflowMilestone::id);
    if (milestones > 0)
        return localizedFormat("%d workflow %@ remembered on this computer",
            {QString::number(milestones),
                milestones == 1 ? localized("milestone") : localized("milestones")});
    return localizedFormat("%d %@ with a remembered next step",
        {QString::number(entries.size()),
            entries.size() == 1 ? localized("workflow") : localized("workflows")});
}

Json currentProjectState(const CompanionMemory& memory)
{
    const QuillfernProjectStore& projects = memory.projects;
    const auto& project = memory.atWork.project();
    if (!project) return nullptr;
    const auto items = projects.planItemsForProject(project->id);
    const bool isUnderWay = std::ranges::any_of(
        items, [&](const auto& item) { return item.id == project->activePlanItemID; });
    Json next;
    // Of a challenge the steps count, not the week, as in the bar.
    if (const auto plan = visiblePlan(*project, items); plan && isUnderWay)
        for (const auto& step : plan->tasks)
            if (step.id == plan->activeTaskID) next = toJson(step.labelText);
    return {{"id", toJson(project->id)}, {"titleText", toJson(project->title)},
        {"sourceLabel", toJson(sourceLabel(project->sourceType))},
        {"summaryText", toJson(project->summary)},
        {"planProgressText", toJson(planProgressText(projects, project->id))},
        {"activePlanItemTitle", next},
        {"hasResumableActivity", projects.hasResumableActivity(project->id)},
        {"planItems", planItemsState(items)}};
}

Json templateImportState(const SessionInstructionTemplateImportState& import)
{
    Json state = {{"state", "idle"}, {"titleText", nullptr}, {"detailText", nullptr},
        {"templateName", nullptr}, {"templateSummary", nullptr}};
    if (std::holds_alternative<TemplateImportLoading>(import)) {
        state["state"] = "loading";
        state["titleText"] = toJson(localized("Loading project..."));
    } else if (const auto* guide = std::get_if<SessionInstructionTemplate>(&import)) {
        state["state"] = "ready";
        state["titleText"] = toJson(localized("Start guided project"));
        state["templateName"] = toJson(guide->name);
        state["templateSummary"] = toJson(guide->summary);
    } else if (const auto* failure = std::get_if<TemplateImportFailure>(&import)) {
        state["state"] = "failed";
        state["titleText"] = toJson(localized("Project unavailable"));
        state["detailText"] = toJson(failure->message);
    }
    return state;
}
