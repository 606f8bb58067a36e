#include "HistoryPanelManager.h"

#include "HistoryState.h"
#include "PanelPlacement.h"
#include "base/Localized.h"
#include "base/Text.h"
#include "base/WorkerTask.h"

static constexpr char savedSessionsKey[] = "sessions";

HistoryPanelManager::HistoryPanelManager(const PanelServices& services)
    : m_services(services)
    , m_page(
          "history/state", [this] { return state(); }, services.appearance, services.clock)
    , m_panel(services.engine, "history", m_page)
    , m_choice(services.companion, services.clock)
{
    m_choice.onResuming = [this] { m_panel.hide(); };
    answerPage();

    const auto& companion = services.companion.state();
    const auto& projects = services.companion.memory().projects;
    const auto& isLoading = services.companion.storage().bootstrap().isLoading;
    m_page.follow(projects.projects, projects.sessions, projects.messages, projects.planItems,
        projects.selectedSessionID, services.companion.memory().atWork.project,
        companion.screenQuestionHistoryEntries, companion.activeScreenQuestionThreadID,
        services.account.isDeveloperModeEnabled, isLoading);

    m_page.expectPart(savedSessionsKey);
    const auto refresh = [this](const auto&) {
        if (m_panel.window()) refreshSavedSessions();
    };
    m_observations = {companion.sessionHistoryEntries.observeChanges(refresh),
        services.account.isDeveloperModeEnabled.observeChanges(refresh),
        isLoading.observeChanges(refresh),
        services.companion.memory().atWork.project.observeChanges([this](const auto&) {
            m_hasOtherWork |= !m_panel.isVisible() || !m_panel.window()->isActiveWindow();
        }),
        services.account.isGoogleSignedIn.observeChanges([this](bool isSignedIn) {
            if (!isSignedIn) forgetUser();
        }),
        services.engine.places().panels.observeChanges([this](const auto&) {
            if (!m_panel.isVisible()) m_services.companion.bar().change(comeBackFromProjects);
        })};
}

void HistoryPanelManager::show(HistoryPanelTab tab)
{
    m_selectedTab = tab;
    if (std::exchange(m_hasOtherWork, false)) ++m_visit;
    if (!m_panel.window()) refreshSavedSessions();
    m_panel.show(centeredIn(screenUnderPointer(), {860, 620}));
    m_page.sendNow();
}

Json HistoryPanelManager::state() const
{
    const CompanionState& companion = m_services.companion.state();
    const CompanionMemory& memory = m_services.companion.memory();
    const auto isUnloaded = [&storage = m_services.companion.storage()](
                                QUuid sessionID) { return storage.hasUnloadedMessages(sessionID); };
    Json projects =
        projectsSection(memory.projects, memory.atWork.selection(), canClear(), isUnloaded);
    Json questions = screenQuestionsSection(companion.screenQuestionHistoryEntries(),
        companion.activeScreenQuestionThreadID(), canClear());
    const Json isLoading = toJson(localized("Still loading"));
    if (isMissing(StorageKind::Projects) && projects["entries"].empty())
        projects["statusText"] = isLoading;
    if (isMissing(StorageKind::ScreenQuestions) && questions["threads"].empty())
        questions["statusText"] = isLoading;
    return {{"selectedTab", toJson(m_selectedTab)}, {"visit", m_visit}, {"projects", projects},
        {"screenQuestions", questions}};
}

bool HistoryPanelManager::isMissing(StorageKind kind) const
{
    return m_services.companion.storage().bootstrap().isMissing(kind);
}

bool HistoryPanelManager::canClear() const
{
    return m_services.account.isDeveloperAccount() && m_services.account.isDeveloperModeEnabled();
}

void HistoryPanelManager::refreshSavedSessions()
{
    m_writing.start([this](std::stop_token stop) -> Task<> {
        const auto write = [entries = m_services.companion.state().sessionHistoryEntries(),
                               canClear = canClear(), earlier = m_savedSessions,
                               isLoading = isMissing(StorageKind::SessionHistory)] {
            return SavedSessionsText(
                entries, canClear, earlier ? *earlier : SavedSessionsText(), isLoading);
        };
        m_savedSessions = co_await runOn(m_worker, write, stop);
        m_page.setPart(savedSessionsKey, m_savedSessions->json());
    });
}

// The next user must not even see the page for a moment.
void HistoryPanelManager::forgetUser()
{
    m_choice.cancelAll();
    m_writing.cancel();
    m_panel.close();
    m_savedSessions = nullptr;
    m_page.expectPart(savedSessionsKey);
}

void HistoryPanelManager::answerPage()
{
    const auto hide = [this](const Json&) { m_panel.hide(); };
    m_page.on("history/close", hide);
    m_page.on("close", hide);
    answerTextActions(m_page, m_services.engine);
    m_page.on("history/selectTab", [this](const Json& payload) {
        const auto tab = namedValueIn<HistoryPanelTab>(payload, "tab");
        if (!tab) return;
        m_selectedTab = *tab;
        m_page.sendNow();
    });
    answerProjectActions();
    answerHistoryActions();
}

void HistoryPanelManager::answerProjectActions()
{
    CompanionManager& companion = m_services.companion;
    m_page.on("history/startProject", [this](const Json&) {
        Q_EMIT m_services.notifications.quillfernShowStartProjectPanel();
        m_panel.hide();
    });
    onRecord("history/selectProject", [this](QUuid id) { m_choice.selectProject(id); });
    onRecord("history/selectSession", [this](QUuid id) { m_choice.selectSession(id); });
    onRecord("history/startProjectSession", [this](QUuid id) { m_choice.startProjectSession(id); });
    onRecord("history/resumeProject", [this](QUuid id) { m_choice.resumeProject(id); });
    onRecord("history/deleteProject",
        [&companion](QUuid id) { companion.projects().deleteProject(id); });
    m_page.on("history/renameProject", [&companion](const Json& payload) {
        const auto id = idIn(payload);
        const auto title = normalizedSingleLineText(textIn(payload, "title"), 120);
        if (id && title) companion.projects().renameProject(*id, *title);
    });
    onClearing("history/clearProjects", [&companion] { companion.projects().deleteAllProjects(); });
}

void HistoryPanelManager::answerHistoryActions()
{
    CompanionManager& companion = m_services.companion;
    ScreenQuestions& questions = companion.screenQuestions();
    m_page.on("history/startScreenQuestionThread", [this, &questions](const Json&) {
        m_services.analytics.capture("settings_action_clicked",
            {{"action", "screen_question_thread_created"}, {"source", "settings"}});
        m_choice.cancelSelecting();
        questions.startScreenQuestionThread();
        m_panel.hide();
        m_services.companion.bar().change(openScreenQuestionPrompt);
    });
    onRecord("history/continueScreenQuestionThread", [this, &questions](QUuid id) {
        m_choice.cancelSelecting();
        questions.continueScreenQuestionThread(id);
        m_panel.hide();
    });
    onRecord("history/deleteScreenQuestionEntry",
        [&questions](QUuid id) { questions.deleteScreenQuestionHistoryEntry(id); });
    onRecord("history/deleteScreenQuestionThread",
        [&questions](QUuid id) { questions.deleteScreenQuestionThread(id); });
    onClearing("history/clearScreenQuestionHistory",
        [&questions] { questions.clearScreenQuestionHistory(); });
    onRecord("history/deleteSessionEntry",
        [&companion](QUuid id) { companion.recorder().deleteSessionHistoryEntry(id); });
    onClearing("history/clearSessionHistory",
        [&companion] { companion.recorder().clearSessionHistory(); });
}

void HistoryPanelManager::onRecord(const QString& type, std::function<void(QUuid id)> handler)
{
    m_page.on(type, [handler = std::move(handler)](const Json& payload) {
        if (const auto id = idIn(payload)) handler(*id);
    });
}

void HistoryPanelManager::onClearing(const QString& type, std::function<void()> handler)
{
    m_page.on(type, [this, handler = std::move(handler)](const Json&) {
        if (canClear()) handler();
    });
}
