#include "LiveMode.h"

#include "app/UserDefaultsKeyCatalog.h"
#include "projects/EarlierWork.h"
#include "projects/ProjectTitles.h"

using namespace std::chrono_literals;
using Selection = QuillfernProjectSelection;
using Status = GeminiLiveSessionStatus;

LiveMode::LiveMode(const CompanionServices& services, const CompanionPermissions& permissions,
    CompanionProjects& projects)
    : m_services(services)
    , m_permissions(permissions)
    , m_projects(projects)
    , m_sessionEnds(services.session.state().status.observeLater(
          [this](const auto&) { leaveEndedSession(); }))
{
    m_days.start([this](std::stop_token stop) { return followDays(stop); });
}

bool LiveMode::startLiveMode(WhenRunning whenRunning, const std::optional<Selection>& givenPlace)
{
    if (!m_permissions.hasRequiredLivePermissions()) return false;
    const bool isRunning = m_services.session.state().isActive();
    if (isRunning && whenRunning == WhenRunning::Refuse) return false;
    m_services.session.finishEndingSession(); // or its project would look untouched
    m_placeAfterSummary = std::nullopt;

    QuillfernProjectStore& projects = m_services.memory.projects;
    ProjectAtWork& atWork = m_services.memory.atWork;
    const bool hadProject = !projects.activeProjects().empty();
    const QDateTime now = m_services.clock.now();
    auto place = givenPlace ? givenPlace : atWork.selection();
    if (!place) place = projects.ensureActiveSelection({}, {}, now);
    projects.recordSessionActivity(place->projectID, place->sessionID, now);
    if (!hadProject) setMadeForSession(place->projectID);

    m_services.memory.challenges.refreshCurrentDay(); // the computer may just have slept
    onStarting();
    if (!m_services.shortcuts.isPushToTalkAvailable())
        qWarning("⚠️ Gemini Live starting without hold-to-talk shortcuts - accessibility "
                 "permission required");
    if (isRunning) m_services.session.restartSession();
    atWork.beginSession(*place, now);
    if (m_madeForSession != place->projectID) dropUntouchedProject();
    m_isDisposable = m_madeForSession.has_value();
    m_projects.takeUpChallenge(
        givenPlace ? CompanionProjects::Paused::Resume : CompanionProjects::Paused::Leave);
    m_services.storage.syncProjectCreation(*place);
    presentProjectAtWork();
    if (!isRunning) m_services.session.start();
    return true;
}

void LiveMode::startQuickLiveMode()
{
    if (!m_permissions.hasRequiredLivePermissions() || m_services.session.state().isActive())
        return;
    m_services.session.finishEndingSession();
    // After a start that has failed there is an empty project already.
    const auto& atWork = m_services.memory.atWork;
    auto place = atWork.selection();
    if (!place || place->projectID != m_madeForSession
        || !isUntouched(m_services.memory.projects, place->projectID)) {
        dropUntouchedProject();
        place = m_projects.addProject({.title = defaultProjectTitle()});
        setMadeForSession(place->projectID);
    }
    startLiveMode(WhenRunning::Refuse, place);
}

void LiveMode::moveLiveSessionIfRunning(const Selection& place)
{
    if (m_services.session.state().status() == Status::Stopping) m_placeAfterSummary = place;
    if (!m_services.session.isRunning()) return;
    m_services.session.restartSession();
    m_services.memory.atWork.beginSession(place, m_services.clock.now());
}

Task<> LiveMode::followDays(std::stop_token stop)
{
    const auto today = [this] { return m_services.clock.now().toLocalTime().date(); };
    for (QDate day = today();;) {
        co_await m_services.clock.sleep(5min, stop); // a longer one would stand still in standby
        const QDate now = today();
        if (std::exchange(day, now) != now) m_services.memory.challenges.refreshCurrentDay();
    }
}

void LiveMode::presentProjectAtWork()
{
    AdaptiveBarManager& bar = m_services.bar;
    bar.change(resetBarContent); // it may show a card of another project
    showAdaptiveBar();
    const auto& plan = m_services.memory.atWork.plan();
    if (plan && plan->hasOpenTask()) bar.presentPlan();
    if (bar.state().content.mode == AdaptiveBarMode::Minimized)
        bar.change(presentSessionStartCard, m_services.memory.atWork.project());
}

void LiveMode::stopSession()
{
    onStopping();
    m_services.session.stop();
    leaveEndedSession();
    m_services.bar.change(resetToIdleMinimized);
}

void LiveMode::summarizeAndEndSession()
{
    // A second click would stop the summary that the first one asked for.
    if (m_services.session.state().status() == Status::Stopping) return;
    m_isDisposable = false; // a session that has a summary is kept, with its project
    m_services.session.endSessionWithSummary();
}

void LiveMode::leaveEndedSession()
{
    const Status status = m_services.session.state().status();
    if (m_services.session.isRunning() || status == Status::Stopping) return;
    m_services.memory.atWork.endSession();
    if (const auto next = std::exchange(m_placeAfterSummary, std::nullopt))
        m_services.memory.projects.selectProject(next->projectID, next->sessionID);
    if (status == Status::Disconnected) dropUntouchedProject(); // else the user will try again
}

void LiveMode::dropUntouchedProject()
{
    const auto made = m_madeForSession;
    if (!made) return;
    setMadeForSession(std::nullopt);
    if (isUntouched(m_services.memory.projects, *made)) m_projects.deleteProject(*made);
}

void LiveMode::setMadeForSession(std::optional<QUuid> projectID)
{
    if (projectID == m_madeForSession) return;
    auto made = projectsMadeForSessions();
    std::erase(made, m_madeForSession.value_or(QUuid()));
    if (projectID) made.push_back(*projectID);
    m_madeForSession = projectID;
    m_services.settings.set(UserDefaultsKeyCatalog::projectsMadeForSessions, made);
}

std::vector<QUuid> LiveMode::projectsMadeForSessions() const
{
    return m_services.settings
        .value<std::vector<QUuid>>(UserDefaultsKeyCatalog::projectsMadeForSessions)
        .value_or(std::vector<QUuid>());
}

void LiveMode::dropProjectsOfKilledSessions()
{
    m_cleaning.start([this](std::stop_token stop) -> Task<> {
        for (const QUuid& id : projectsMadeForSessions()) {
            try {
                for (const auto& session : m_services.memory.projects.sessionsForProject(id))
                    co_await m_services.storage.loadProjectMessages(session.id, stop);
            } catch (const std::exception&) {
                co_return; // the next start tries again
            }
            const auto place = m_services.memory.atWork.selection();
            const bool isInUse =
                m_services.session.state().isActive() && place && place->projectID == id;
            if (id == m_madeForSession || isInUse) continue;
            auto made = projectsMadeForSessions();
            std::erase(made, id);
            m_services.settings.set(UserDefaultsKeyCatalog::projectsMadeForSessions, made);
            if (isUntouched(m_services.memory.projects, id)) m_projects.deleteProject(id);
        }
    });
}

bool LiveMode::canDiscardSessionWithoutSummary() const
{
    return m_services.account.isDeveloperAccount() && m_services.account.isDeveloperModeEnabled()
        && m_isDisposable && m_madeForSession && m_services.session.state().isActive();
}

void LiveMode::discardSessionWithoutSummary()
{
    if (!canDiscardSessionWithoutSummary()) return;
    const QUuid projectID = *m_madeForSession;
    setMadeForSession(std::nullopt);
    onStopping();
    m_services.session.discardSession();
    leaveEndedSession();
    m_services.bar.change(resetToIdleMinimized);
    m_projects.deleteProject(projectID);
}

void LiveMode::forgetProject(QUuid id)
{
    if (m_madeForSession == id) setMadeForSession(std::nullopt);
}

void LiveMode::showAdaptiveBar(const std::optional<AdaptiveBarScreen>& centeredOn)
{
    m_services.bar.change([&](AdaptiveBarState& state) {
        state.content.mode = AdaptiveBarMode::Minimized;
        if (centeredOn) centerOnScreen(state, centeredOn, Movement::AtOnce);
        state.position.isVisible = true;
    });
}
