#include "CompanionManager.h"

#include "AccessToken.h"
#include "CompanionTexts.h"
#include "bar/control/AdaptiveBarAnswers.h"
#include "base/Localized.h"
#include "base/Text.h"
#include "projects/EarlierWork.h"
#include "projects/ProjectContext.h"
#include "projects/ProjectPromptContext.h"

CompanionManager::CompanionManager(CompanionSurroundings surroundings)
    : m_services{std::move(surroundings), m_state, m_memory, m_storage, m_session, m_shortcuts,
          m_events, m_bar}
    , m_memory(m_state, m_services.clock)
    , m_storage({m_services.account, GeminiLiveServerStorageClient(m_services.backend), m_worker,
                    m_services.clock, m_services.unsentFilePath},
          m_memory)
    , m_summaries(m_services.backend)
    , m_session(sessionServices(), m_services.inputs, *this, *this)
    , m_shortcuts(m_services.settings)
    , m_events(m_services.analytics, m_services.clientContext, m_session.state(), m_state)
    , m_bar({.companion = *this,
          .liveSession = m_session,
          .holdShortcut = m_shortcuts.holdShortcut,
          .atWork = m_memory.atWork,
          .challenges = m_memory.challenges,
          .analytics = m_services.analytics,
          .notifications = m_services.notifications,
          .settings = m_services.settings,
          .clock = m_services.clock,
          .screens = m_services.screens})
    , m_barWindows(m_services.makeBarWindows(m_bar))
    , m_permissions({.state = m_state,
          .desktop = m_services.permissions,
          .shortcuts = m_shortcuts,
          .takePicture = m_services.takePicture,
          .analytics = m_services.analytics,
          .events = m_events,
          .settings = m_services.settings,
          .clock = m_services.clock})
    , m_recorder(m_services)
    , m_projects(m_services, m_recorder)
    , m_challengeProjects(m_services, m_projects)
    , m_liveMode(m_services, m_permissions, m_projects)
    , m_listening(m_services)
    , m_screenQuestions(m_services, m_recorder, m_projects)
    , m_planning(m_services, m_projects, m_challengeProjects, m_liveMode)
    , m_thinking(m_services, m_recorder, m_projects, m_planning)
    , m_guidedProjects(m_services, m_projects, m_challengeProjects, m_liveMode, *m_barWindows)
{
    deleteLegacyLocalStorageFiles();
    m_storage.callbacks.onWorkflowMemoryLoaded = [this](const auto& entries) {
        m_session.workflowMemory().merge(entries);
    };
    m_projects.onProjectLeftEmpty = [this] { m_liveMode.dropUntouchedProject(); };
    m_projects.onProjectDeleted = [this](QUuid id) { m_liveMode.forgetProject(id); };
    m_liveMode.onStarting = [this] {
        m_storage.stopRefresh();
        m_screenQuestions.forgetAnswer();
    };
    m_liveMode.onStopping = [this] {
        cancelWork();
        m_screenQuestions.forgetAnswer();
    };
    m_planning.onSignInLost = [this] { stop(); };
    m_observations = {m_services.account.emailInput.observeLater([this](const auto&) {
                          m_session.settings().setCanSelectProvider(
                              m_services.account.isDeveloperAccount());
                      }),
        m_services.account.isGoogleSignedIn.observeLater([this](bool) { tellOfLostSignIn(); }),
        m_storage.disk().hasFailed.observeChanges([this](bool) { tellOfFullDisk(); }),
        m_session.state().status.observeLater([this](const auto& status) {
            if (status == GeminiLiveSessionStatus::Disconnected) tellOfFullDisk();
            tellOfLostSignIn();
        })};
}

// From sign-in to sign-out

void CompanionManager::start()
{
    const auto userID = m_services.account.storedUserID();
    if (!m_services.account.isGoogleSignedIn() || !userID) return;
    // Somebody else may have signed in since the program last ran.
    const QString lastUserID = m_services.settings.text(UserDefaultsKeyCatalog::companionUserID);
    if (!lastUserID.isEmpty() && lastUserID != *userID) {
        stop();
        forgetUser();
    }
    m_services.settings.set(UserDefaultsKeyCatalog::companionUserID, *userID);
    m_bar.change([&](AdaptiveBarState& state) { state.userID = *userID; });
    m_permissions.refreshPermissions();
    if (m_isStarted) return m_storage.retryNow(); // after a sign-in that was lost

    m_isStarted = true;
    qInfo("🔑 quillfern start — %s", qPrintable(m_permissions.description()));
    m_permissions.start();
    m_listening.start();
    m_storage.start();
    if (m_state.hasCompletedOnboarding() && m_permissions.hasAllPermissions())
        m_liveMode.showAdaptiveBar();
}

void CompanionManager::stop()
{
    m_isStarted = false;
    m_starting.cancel();
    m_screenQuestions.cancelScreenAnalysisTasks();
    m_session.stop();
    m_liveMode.leaveEndedSession();
    m_liveMode.dropUntouchedProject();
    m_bar.change([](AdaptiveBarState& state) { state.position.isVisible = false; });
    m_shortcuts.stop();
    m_listening.stop();
    m_storage.stop();
    m_permissions.stop();
}

void CompanionManager::signOut()
{
    m_events.trackEvent("beta_sign_out");
    m_services.analytics.reset();
    stop();
    cancelWork();
    m_planning.forgetUser();
    m_session.clearSessionSummary();
    m_session.workflowMemory().clear(LiveWorkflowMemory::Stored::Leave);
    m_bar.change(dismissSessionSummary);
    m_storage.signOut();
    m_services.account.signOut(std::nullopt, BetaAccessManager::Email::Clear);
}

void CompanionManager::clearAllUserData()
{
    if (!m_services.account.isDeveloperAccount() || !m_services.account.isDeveloperModeEnabled())
        return;
    m_services.analytics.capture("settings_action_clicked",
        {{"action", "developer_user_data_cleared"}, {"source", "settings"}});
    const GeminiLiveSessionStatus& status = m_session.state().status();
    if (m_session.state().isActive() || status == GeminiLiveSessionStatus::Stopping)
        m_session.discardSession();
    m_liveMode.leaveEndedSession();
    m_storage.clearAllUserData();
    forgetUser();
}

Task<> CompanionManager::finish(std::stop_token stopToken)
{
    stop();
    co_await m_storage.finish(stopToken);
}

void CompanionManager::startRefreshed(std::function<void()> start)
{
    if (m_starting.isRunning()) return; // a second click
    m_storage.refresh();
    if (!m_storage.bootstrap().isRefreshing()) return start();
    m_starting.start([this, start](std::stop_token stop) -> Task<> {
        co_await m_storage.refreshForTalk(stop);
        start();
    });
}

// The talk goes on without it, and nothing is lost until they sign in again.
void CompanionManager::tellOfLostSignIn()
{
    const auto& message = m_services.account.validationErrorMessage();
    const bool isLost = m_isStarted && !m_services.account.isGoogleSignedIn() && message;
    if (isLost) m_session.showMessage(message);
    if (!isLost && m_state.isSignInLost()) m_session.showMessage(std::nullopt);
    m_state.isSignInLost.set(isLost);
}

// Said again after each session, for in one it is soon gone from the bar.
void CompanionManager::tellOfFullDisk()
{
    const QString text = localized("This computer's disk is full. Until there is room, what is not "
                                   "saved online yet is lost if Quillfern or the computer stops.");
    const bool isFull = m_storage.disk().hasFailed();
    if (isFull && !m_state.isSignInLost()) m_session.showMessage(text);
    if (!isFull && m_session.state().lastErrorMessage() == text)
        m_session.showMessage(std::nullopt);
}

void CompanionManager::cancelWork()
{
    m_screenQuestions.cancelScreenAnalysisTasks();
    m_thinking.cancelLiveDelegatedDeepThinkingTask();
}

// All that is not in the memory, which the storage forgets.
void CompanionManager::forgetUser()
{
    cancelWork();
    m_screenQuestions.forgetAnswer();
    m_planning.forgetUser();
    m_guidedProjects.forgetUser();
    m_liveMode.forgetUser();
    m_recorder.forgetUser();
    m_session.clearSessionSummary();
    m_session.workflowMemory().clear(LiveWorkflowMemory::Stored::Leave);
    m_session.setupText().oneTimeOpeningPrefix = std::nullopt;
    m_bar.change(dismissSessionSummary);
    m_bar.change(resetBarContent);
}

void CompanionManager::openProjectsWebPage() { ::openProjectsWebPage(); }

// What the live session asks for

LiveSessionManager::Services CompanionManager::sessionServices()
{
    return {.makeClient = m_services.makeClient,
        .summarize = [this](auto request,
                         std::stop_token stop) { return summarize(std::move(request), stop); },
        .challenges = m_memory.challenges,
        .clientContext = m_services.clientContext,
        .settings = m_services.settings,
        .clock = m_services.clock,
        .standardProvider = m_services.standardProvider};
}

Task<GeminiLiveSessionSummary> CompanionManager::summarize(
    WorkingSessionSummaryRequest request, std::stop_token stop)
{
    if (const auto facts = userProfileText())
        request.currentWorkflowMemoryText += "\n\nWhat is known of the user, as \"[kind] key: "
                                             "value\". A fact that changes keeps its key.\n"
            + *facts;
    if (const QString notes = m_recorder.readNotes(); !notes.isEmpty())
        request.currentWorkflowMemoryText +=
            "\n\nWhat was noted of the work before this session. Former summaries begin with "
            "\"As of\". What none of them tells belongs into the lists, like this session, also "
            "what the user decided and told of themselves there. Of what they tell comes only "
            "what is still open, if anything is, as one sentence at the end of summaryText: that "
            "it is from before, and up to five things of each project, first those with a "
            "deadline, then the newest, in the same words and with the day on which each was "
            "first noted. What is done, over, a step of a plan or named as another project's stays "
            "out, and what was \"Decided\" stays known anyway.\n"
            + notes;
    const auto ask = [this, request, stop](std::optional<QString> token) {
        return m_summaries.summarize(request, token, stop);
    };
    co_return co_await askWithAccessToken<GeminiLiveSessionSummary>(m_services.account, ask, stop);
}

void CompanionManager::show(const LiveDirective& directive)
{
    const auto* plan = std::get_if<GeminiLiveTodoPlanDirective>(&directive);
    if (plan && plan->shouldHidePlan) m_memory.workingContext.notePlan(std::nullopt);
    if (const auto* card = std::get_if<GeminiQuillfernDirective>(&directive)) keepTextOf(*card);
    using News = CompanionProjects::News;
    if (plan && plan->plan)
        m_projects.showPlan(m_projects.goBackIfMeant(*plan->plan),
            m_thinking.isPlanning() ? News::Plans : News::PlansAndSteps);
    else
        m_bar.change(applyDirective, directive); // the project keeps a plan that is hidden
}

// A letter is more than a command, and the next card takes its place.
void CompanionManager::keepTextOf(const GeminiQuillfernDirective& card)
{
    const QString text = card.copyableText.value_or(QString());
    if (characterCount(text) <= 100) return;
    const auto kept = m_recorder.unsavedAnswers();
    if (std::ranges::count(kept, text, &QuillfernProjectMessage::text)) return;
    m_recorder.keepAnswer(m_memory.atWork.place(),
        {.role = QuillfernProjectMessageRole::Assistant,
            .kind = QuillfernProjectMessageKind::AssistantText,
            .text = text});
}

std::optional<QString> CompanionManager::applyProgress(const GeminiLiveTodoPlan& plan)
{
    if (const auto other = m_projects.tickElsewhere(plan)) return other->summaryText();
    m_projects.showPlan(plan, CompanionProjects::News::None);
    return std::nullopt;
}

void CompanionManager::showChallenge(const ChallengeRecord& challenge)
{
    m_challengeProjects.show(challenge);
}

void CompanionManager::goBackToChallenge(const ChallengeRecord& challenge)
{
    const auto project = m_memory.projects.activeProjectFrom(
        QuillfernProjectSourceType::ChallengeTemplate, challenge.id);
    if (project && !m_memory.atWork.plan() && m_liveMode.hasBegunInNewProject()
        && m_recorder.hasHardlyBegun())
        showChallenge(challenge);
}

std::optional<QString> CompanionManager::cardText() const
{
    return visibleBarContextText(m_bar.state());
}

std::optional<QString> CompanionManager::planText() const { return planContextText(m_bar.state()); }

Task<> CompanionManager::lookForNews(std::stop_token stop)
{
    return m_storage.refreshForTalk(stop, CompanionStorage::Talk::Running);
}

std::optional<QString> CompanionManager::userProfileText() const
{
    return joinedContextText(
        m_memory.userProfile.snapshot().backgroundProfilePromptText(), std::nullopt);
}

std::optional<QString> CompanionManager::workingContextText() const
{
    const auto text =
        joinedContextText(promptContextText(m_memory.projects, m_memory.atWork.selection(),
                              m_recorder.unsavedAnswers()),
            m_memory.workingContext.promptText());
    const auto here = m_memory.atWork.selection();
    if (!here) return text;
    const auto work = earlierWork(m_memory.projects, m_memory.challenges, {*here});
    return joinedContextText(text,
        isUntouched(m_memory.projects, here->projectID) ? earlierWorkText(work)
                                                        : otherPlansText(work));
}

SessionInstructions CompanionManager::instructions() const
{
    const auto& project = m_memory.atWork.project();
    if (!project) return {};
    SessionInstructions instructions = sessionInstructions(*project);
    const auto& plan = m_memory.atWork.plan();
    if (instructions.guide) instructions.guide->isFinished = plan && !plan->hasOpenTask();
    return instructions;
}

QString CompanionManager::projectNotes() const
{
    const auto& project = m_memory.atWork.project();
    return project ? workingSummary(*project) : QString();
}

std::optional<QString> CompanionManager::objectionTo(
    const GeminiLiveDeepThinkingRequest& request) const
{
    return request.planTitle ? m_projects.objectionToPlan(*request.planTitle) : std::nullopt;
}

bool CompanionManager::begin(const GeminiLiveDeepScreenAnalysisRequest& request)
{
    m_screenQuestions.handleDeepScreenAnalysisRequest(request);
    return true;
}

bool CompanionManager::begin(const GeminiLiveDeepThinkingRequest& request)
{
    m_thinking.handleDeepThinkingRequest(request);
    return true;
}

void CompanionManager::onUsageEvent(const QString& name, const Json& properties)
{
    m_events.trackEvent(name, properties);
    m_recorder.handleProjectLiveRunEvent(name, properties);
}

void CompanionManager::onLatencyMetric(const QuillfernLiveLatencyMetric& metric)
{
    m_events.trackEvent(
        "gemini_live_latency_metric", m_services.clientContext.analyticsProperties(metric));
}

void CompanionManager::onSessionHistoryEntry(const GeminiLiveSessionHistoryEntry& entry)
{
    m_recorder.handleSessionHistoryEntry(entry);
}

void CompanionManager::onWorkflowMemoryEntriesChanged(
    const std::vector<GeminiLiveWorkflowMemoryEntry>& entries)
{
    m_storage.syncWorkflowMemory(entries);
}

void CompanionManager::onUserProfileFacts(
    const std::vector<UserProfileFact>& facts, UserProfileProvenance provenance)
{
    m_memory.userProfile.mergeFacts(facts, provenance);
}
