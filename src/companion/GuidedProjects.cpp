#include "GuidedProjects.h"

#include "app/UserDefaultsKeyCatalog.h"
#include "base/Failure.h"
#include "base/Localized.h"
#include "challenges/ChallengeCurriculumLibrary.h"
#include "projects/ProjectContext.h"
#include "projects/ProjectTitles.h"

using ImportError = SessionInstructionTemplateImportError;

namespace {

Json eventProperties(const QString& slug, const std::optional<QString>& launchID)
{
    Json properties{{"template_slug", toJson(slug)}};
    if (launchID) properties["template_launch_id"] = toJson(*launchID);
    return properties;
}

Json eventProperties(
    const SessionInstructionTemplate& guide, const std::optional<QString>& launchID)
{
    Json properties = eventProperties(guide.slug, launchID);
    properties["template_name"] = toJson(guide.name);
    properties["template_category"] = toJson(guide.category);
    if (guide.workflowID) properties["workflow_id"] = toJson(*guide.workflowID);
    return properties;
}

void logChallengeLink(const QString& text)
{
    qInfo("%s", qUtf8Printable("ℹ️ CompanionManager.startChallengeFromURL: " + text));
}

void warnOfChallengeLink(const QString& text)
{
    qWarning("%s", qUtf8Printable("⚠️ CompanionManager.startChallengeFromURL: " + text));
}

}

GuidedProjects::GuidedProjects(const CompanionServices& services, CompanionProjects& projects,
    ChallengeProjects& challenges, LiveMode& liveMode, AdaptiveBarWindowManager& barWindows)
    : m_services(services)
    , m_projects(projects)
    , m_challenges(challenges)
    , m_liveMode(liveMode)
    , m_barWindows(barWindows)
    , m_website(websiteBaseURL(QProcessEnvironment::systemEnvironment()))
{
    m_services.state.hasCompletedOnboarding.set(
        m_services.settings.flag(UserDefaultsKeyCatalog::hasCompletedGeminiLiveOnboarding));
    m_services.storage.callbacks.onProjectsLoaded = [this] {
        adoptOlderInstructions();
        m_challenges.follow();
        m_liveMode.dropProjectsOfKilledSessions();
    };
    m_workChanges = m_services.memory.atWork.project.observeLater([this](const auto& project) {
        const auto id = project ? std::optional(project->id) : std::nullopt;
        if (std::exchange(m_lastProjectID, id) == id || !id) return;
        m_missingInstructions.start(
            [this, id](std::stop_token stop) { return loadMissingInstructions(*id, stop); });
    });
}

void GuidedProjects::startChallengeFromURL(const QUrl& url)
{
    try {
        const ChallengeLink link = parseChallengeURL(url);
        const WorkPlace asked = m_services.memory.atWork.place();
        m_challengeLink.start([this, link, asked](std::stop_token stop) -> Task<> {
            co_await m_services.storage.refreshForTalk(stop);
            // A challenge that the user is doing would begin anew otherwise.
            if (!co_await m_services.storage.bootstrap().hasChallengesAndProjects(stop))
                co_return warnOfChallengeLink("the user's challenges could not be loaded");
            co_await loadLastTalk(QuillfernProjectSourceType::ChallengeTemplate, link.slug, stop);
            openChallenge(link, asked);
        });
    } catch (const ChallengeURLImportError& error) {
        if (error.reason == ChallengeURLImportError::UnknownSlug)
            warnOfChallengeLink("unknown challenge slug \"" + error.slug + "\"");
        else
            warnOfChallengeLink(
                "could not parse " + url.toString() + ": " + QString::fromUtf8(error.what()));
    }
}

Task<> GuidedProjects::loadLastTalk(
    QuillfernProjectSourceType sourceType, QString sourceSlug, std::stop_token stop)
{
    const auto project = m_services.memory.projects.activeProjectFrom(sourceType, sourceSlug);
    if (project && project->activeSessionID)
        co_await m_services.storage.loadLastTalk(*project->activeSessionID, stop);
}

void GuidedProjects::openChallenge(const ChallengeLink& link, const WorkPlace& asked)
{
    const auto known = m_services.memory.challenges.record(link.slug);
    const bool isResumed = known && isCurrentWork(known->status);
    const auto challenge =
        isResumed ? known : ChallengeCurriculumLibrary::record(link.slug, m_services.clock.now());
    if (!challenge)
        return warnOfChallengeLink("curriculum library has no record for \"" + link.slug + "\"");

    std::map<QString, QString> context;
    if (link.launchID) context["launch_id"] = *link.launchID;
    const auto place = m_challenges.start(*challenge, context);
    if (m_services.memory.atWork.hasTalkBegunSince(asked)) {
        m_projects.takeUpChallenge(); // that talk's own
    } else {
        m_liveMode.startLiveMode(LiveMode::WhenRunning::Restart, place);
        Q_EMIT m_services.notifications.quillfernDismissPanel();
    }
    logChallengeLink((isResumed ? "resumed" : "started") + (" challenge \"" + link.slug)
        + "\" (launchID=" + link.launchID.value_or("nil") + ").");
}

void GuidedProjects::importSessionInstructionTemplate(const QUrl& url)
{
    try {
        const GuidedProjectLink link = parseGuidedProjectLink(url);
        m_importLaunchID = std::nullopt;
        m_importUserID = m_services.account.isGoogleSignedIn() ? m_services.account.storedUserID()
                                                               : std::nullopt;
        setImportState(TemplateImportLoading{link.slug});
        m_services.events.trackEvent(
            "project_template_import_started", eventProperties(link.slug, link.launchID));
        m_import.start([this, link](std::stop_token stop) { return runImport(link, stop); });
    } catch (const ImportError& error) {
        m_importLaunchID = std::nullopt;
        setImportState(TemplateImportFailure{error.text()});
    }
}

Task<> GuidedProjects::runImport(GuidedProjectLink link, std::stop_token stop)
{
    try {
        const auto guide = co_await fetchSessionInstructionTemplate(link.slug, link.locale, stop);
        const StorageBootstrap& bootstrap = m_services.storage.bootstrap();
        if (bootstrap.isLoading()) // the link has started the program
            co_await bootstrap.hasChallengesAndProjects(stop);
        co_await loadLastTalk(QuillfernProjectSourceType::GuidedTemplate, link.slug, stop);
        m_importLaunchID = link.launchID;
        setImportState(guide);
        m_services.events.trackEvent(
            "project_template_import_succeeded", eventProperties(guide, link.launchID));
    } catch (const std::exception& error) {
        m_importLaunchID = std::nullopt;
        setImportState(TemplateImportFailure{templateImportFailureMessage(error, m_website)});
        Json properties = eventProperties(link.slug, link.launchID);
        properties["error_category"] = toJson(templateImportErrorCategory(error));
        m_services.events.trackEvent("project_template_import_failed", properties);
    }
}

void GuidedProjects::applySessionInstructionTemplateImport()
{
    const auto state = m_services.state.sessionInstructionTemplateImportState();
    const auto* const guide = std::get_if<SessionInstructionTemplate>(&state);
    if (!guide) return;
    const auto selection =
        applySessionInstructionTemplate(*guide, std::exchange(m_importLaunchID, std::nullopt));
    if (!selection)
        return setImportState(
            TemplateImportFailure{"quillfern could not save this guided project."});
    m_liveMode.moveLiveSessionIfRunning(*selection);
    if (m_services.session.isRunning()) m_liveMode.presentProjectAtWork();
    setImportState({});
}

void GuidedProjects::dismissSessionInstructionTemplateImport()
{
    m_import.cancel();
    m_importLaunchID = std::nullopt;
    setImportState({});
}

Task<SessionInstructionTemplate> GuidedProjects::fetchSessionInstructionTemplate(
    QString slug, std::optional<QString> locale, std::stop_token stop) const
{
    const HttpReply reply = co_await m_services.backend.http.send(
        {.method = "GET", .url = SessionInstructionTemplate::remoteURL(slug, locale, m_website)},
        stop);
    if (reply.status != 200) throw ImportError(ImportError::Kind::Unavailable);
    co_return SessionInstructionTemplate::decode(
        reply.body, slug, SessionInstructionTemplate::maximumInstructionsLength);
}

std::optional<QuillfernProjectSelection> GuidedProjects::applySessionInstructionTemplate(
    const SessionInstructionTemplate& guide, const std::optional<QString>& launchID)
{
    SessionInstructionTemplate valid;
    try {
        valid = guide.validated(
            guide.slug.trimmed(), SessionInstructionTemplate::maximumInstructionsLength);
    } catch (const ImportError&) {
        Json properties = eventProperties(guide, launchID);
        properties["error_category"] = "save_failed";
        m_services.events.trackEvent("project_template_apply_failed", properties);
        return std::nullopt;
    }
    const auto selection = m_projects.addOrUpdateProject(
        {.title = valid.name,
            .summary = valid.summary,
            .sourceType = QuillfernProjectSourceType::GuidedTemplate,
            .sourceSlug = valid.slug,
            .context = withInstructions({{"template_updated_at", valid.updatedAt}},
                {.text = valid.sessionInstructions,
                    .workflowID = valid.workflowID,
                    .guide = SessionInstructions::Guide{.launchID = launchID}})},
        finishedPlanBegunAnew(valid.slug));
    m_services.events.trackEvent("project_template_applied", eventProperties(valid, launchID));
    return selection;
}

std::optional<PlanItems> GuidedProjects::finishedPlanBegunAnew(const QString& slug) const
{
    const auto& projects = m_services.memory.projects;
    const auto project =
        projects.activeProjectFrom(QuillfernProjectSourceType::GuidedTemplate, slug);
    PlanItems plan = project ? projects.planItemsForProject(project->id) : PlanItems();
    if (plan.empty() || !std::ranges::all_of(plan, isComplete, &QuillfernProjectPlanItem::status))
        return std::nullopt;
    for (auto& step : plan) step.status = QuillfernProjectPlanItemStatus::Pending;
    plan.front().status = QuillfernProjectPlanItemStatus::Active;
    return plan;
}

Task<std::optional<SessionInstructionTemplate>> GuidedProjects::loadOnboardingFirstProjectTemplate(
    QString slug, std::optional<QString> locale, std::stop_token stop)
{
    try {
        co_return co_await fetchSessionInstructionTemplate(slug, locale, stop);
    } catch (const std::exception& error) {
        Json properties = eventProperties(slug, std::nullopt);
        properties["error_category"] = toJson(templateImportErrorCategory(error));
        m_services.events.trackEvent("project_template_import_failed", properties);
        qWarning("⚠️ Failed to load onboarding first project template %s: %s", qUtf8Printable(slug),
            qUtf8Printable(loggedFailureText(error)));
    }
    co_return std::nullopt;
}

bool GuidedProjects::applyOnboardingFirstProjectTemplate(const SessionInstructionTemplate& guide)
{
    return applySessionInstructionTemplate(guide, std::nullopt).has_value();
}

void GuidedProjects::startFreeformOnboardingFirstProject()
{
    m_projects.addProject({.title = firstProjectTitle(),
        .summary = welcomeSummary(),
        .context = withInstructions(
            {{"onboarding_starter_id", "freeform"}}, {.text = welcomeInstructions()})});
    m_services.events.trackEvent("onboarding_first_project_selected", {{"starter_id", "freeform"}});
}

void GuidedProjects::completeOnboarding()
{
    if (m_services.state.hasCompletedOnboarding()) return;
    m_services.state.hasCompletedOnboarding.set(true);
    m_services.settings.set(UserDefaultsKeyCatalog::hasCompletedGeminiLiveOnboarding, true);
}

void GuidedProjects::hideAdaptiveBarForOnboarding()
{
    m_barWindows.setOpacity(1); // a fade may have left it transparent
    m_services.bar.change(hideAndReset);
}

void GuidedProjects::adoptOlderInstructions()
{
    Settings& settings = m_services.settings;
    const QString text = settings.text(UserDefaultsKeyCatalog::geminiLiveSessionContextText);
    const QString slug = settings.text(UserDefaultsKeyCatalog::geminiLiveSessionSourceTemplateSlug);
    const auto workflow = valueNamed<GeminiLiveSessionWorkflowID>(
        settings.text(UserDefaultsKeyCatalog::geminiLiveSessionWorkflowID));
    forgetOlderInstructions();
    if (text.trimmed().isEmpty()) return;
    const auto guided = m_services.memory.projects.activeProjectFrom(
        QuillfernProjectSourceType::GuidedTemplate, slug);
    const auto place = guided ? std::nullopt : m_projects.placeForWork({});
    if (guided || place)
        m_projects.setInstructions(
            guided ? guided->id : place->projectID, {.text = text, .workflowID = workflow});
}

void GuidedProjects::forgetOlderInstructions()
{
    using namespace UserDefaultsKeyCatalog;
    for (const QString& key : {geminiLiveSessionContextText, geminiLiveSessionWorkflowID,
             geminiLiveSessionSourceTemplateName, geminiLiveSessionSourceTemplateSummary,
             geminiLiveSessionSourceTemplateSlug})
        m_services.settings.remove(key);
}

Task<> GuidedProjects::loadMissingInstructions(QUuid projectID, std::stop_token stop)
{
    const QuillfernProjectStore& projects = m_services.memory.projects;
    const auto isMissing = [&] {
        const auto project = projects.activeProject(projectID);
        return project && project->sourceType == QuillfernProjectSourceType::GuidedTemplate
            && project->sourceSlug && !hasKnownInstructions(*project);
    };
    if (!isMissing()) co_return;
    const Deadline deadline(m_services.clock, std::chrono::seconds(5), stop);
    try {
        const auto guide = co_await fetchSessionInstructionTemplate(
            *projects.project(projectID)->sourceSlug, std::nullopt, deadline.token());
        if (isMissing())
            m_projects.setInstructions(
                projectID, {.text = guide.sessionInstructions, .workflowID = guide.workflowID});
    } catch (const Cancelled&) {
        if (!deadline.hasPassed()) throw;
    } catch (const std::exception&) {
        // The site doesn't have it, or can't be reached: next time it is asked again.
    }
}

void GuidedProjects::forgetUser()
{
    m_challengeLink.cancel();
    m_missingInstructions.cancel();
    forgetOlderInstructions();
    // What somebody opened before they signed in is for who signs in.
    if (m_importUserID) dismissSessionInstructionTemplateImport();
}

void GuidedProjects::setImportState(SessionInstructionTemplateImportState state)
{
    m_services.state.sessionInstructionTemplateImportState.set(std::move(state));
}

QString templateImportFailureMessage(const std::exception& error, const QUrl& website)
{
    if (const auto* const refusal = dynamic_cast<const ImportError*>(&error))
        return refusal->text();
    const auto* const failure = dynamic_cast<const HttpFailure*>(&error);
    if (!failure || failure->kind == HttpFailure::Other)
        return localized("quillfern could not load this guided project.");
    return localizedFormat(
        "quillfern could not reach %@. Check your connection and try again.", {website.host()});
}

QString templateImportErrorCategory(const std::exception& error)
{
    if (const auto* const refusal = dynamic_cast<const ImportError*>(&error)) {
        switch (refusal->kind()) {
        case ImportError::Kind::InvalidTemplate:
            return "invalid_template";
        case ImportError::Kind::UnsupportedURL:
            return "unsupported_url";
        case ImportError::Kind::InvalidSlug:
            return "invalid_slug";
        case ImportError::Kind::InvalidLaunchID:
            return "invalid_launch_id";
        case ImportError::Kind::Unavailable:
            return "unavailable";
        case ImportError::Kind::InvalidResponse:
            return "invalid_response";
        }
    }
    if (const auto* const failure = dynamic_cast<const HttpFailure*>(&error)) {
        switch (failure->kind) {
        case HttpFailure::TimedOut:
            return "network_timeout";
        case HttpFailure::NetworkUnavailable:
            return "network_unavailable";
        case HttpFailure::HostUnreachable:
            return "host_unreachable";
        case HttpFailure::Other:
            return "url_error";
        }
    }
    return "unknown";
}
