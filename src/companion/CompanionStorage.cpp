#include "CompanionStorage.h"

#include "memory/ScreenQuestionHistoryStore.h"

using namespace std::chrono_literals;

CompanionStorage::CompanionStorage(AccountStorage::Services services, CompanionMemory& memory)
    : m_services(std::move(services))
    , m_memory(memory)
    , m_snapshots(memory, callbacks)
    , m_challenges(memory.challenges)
    , m_bootstrap(memory, callbacks, m_challenges, m_snapshots, m_services.clock)
{
    const auto syncWorkingContext = [this] {
        if (m_account) m_snapshots.syncWorkingContext(*m_account);
    };
    m_memory.workingContext.onSnapshotChanged = syncWorkingContext;
    const auto syncWork = [syncWorkingContext](const auto&) { syncWorkingContext(); };
    m_workChanges = {m_memory.atWork.project.observeChanges(syncWork),
        m_memory.atWork.plan.observeChanges(syncWork)};
    m_memory.userProfile.onSnapshotChanged = [this](const auto&) {
        if (m_account) m_snapshots.syncUserProfile(*m_account);
    };
}

CompanionStorage::~CompanionStorage()
{
    m_memory.workingContext.onSnapshotChanged = nullptr;
    m_memory.userProfile.onSnapshotChanged = nullptr;
}

bool CompanionStorage::holdsDataOfAnotherUser() const
{
    const auto userID = m_services.account.storedUserID();
    return userID && m_userID && *userID != *m_userID;
}

void CompanionStorage::start()
{
    const auto userID = m_services.account.storedUserID();
    if (!userID) return;
    if (holdsDataOfAnotherUser()) {
        leaveAccount(std::nullopt);
        m_memory.forget();
    }
    m_userID = userID;
    m_memory.challenges.clearCurrentChallenge(ChallengeMilestoneManager::Lists::Empty);
    if (m_account) {
        m_account->restart();
    } else {
        m_account = std::make_unique<AccountStorage>(*userID, m_services);
        for (const auto& former : m_formerAccounts)
            if (former.storage->userID == *userID) m_account->startAfter(former.end);
    }
    m_bootstrap.start(*m_account);
}

void CompanionStorage::stop() { m_bootstrap.stop(); }

void CompanionStorage::signOut()
{
    leaveAccount(holdsDataOfAnotherUser() ? std::nullopt : m_services.account.storedAccessToken());
    m_memory.sessionHistory.clear();
    m_memory.workingContext.replaceSnapshot(std::nullopt);
    m_memory.userProfile.replaceSnapshot(std::nullopt);
    m_memory.challenges.clearCurrentChallenge(ChallengeMilestoneManager::Lists::Empty);
}

void CompanionStorage::leaveAccount(std::optional<QString> lastToken)
{
    m_bootstrap.stop();
    if (!m_account) return;
    const auto former = m_formerAccounts.emplace(m_formerAccounts.end());
    former->storage = std::move(m_account);
    former->storage->leave(std::move(lastToken));
    former->leaving.start([this, former](std::stop_token stop) -> Task<> {
        co_await former->storage->finish(stop);
        former->end.resolve(true);
        m_formerAccounts.erase(former);
    });
}

void CompanionStorage::clearAllUserData()
{
    m_bootstrap.stop();
    m_memory.clear();
    if (m_account) m_account->clearUserData();
}

Task<> CompanionStorage::finish(std::stop_token stop)
{
    m_bootstrap.stop();
    std::vector<Promise<bool>> ends;
    for (const auto& former : m_formerAccounts) ends.push_back(former.end);
    const Deadline limit(m_services.clock, 3s, stop);
    try {
        if (m_account) co_await m_account->finish(limit.token());
        for (const auto& end : ends) co_await end.result(limit.token());
    } catch (const Cancelled&) {
        if (!limit.hasPassed()) throw;
    }
}

template <typename Request>
void CompanionStorage::send(StorageQueue AccountStorage::* queue, const char* failureText,
    StorageRoute<Request> route, std::type_identity_t<Request> body)
{
    if (!m_account) return;
    const auto run = [account = m_account.get(), route, body = std::move(body)](
                         std::stop_token stop) -> Task<> {
        co_await account->post(route, body, stop);
    };
    ((*m_account).*queue).add({failureText, run});
}

std::optional<ProjectCreateRequest> CompanionStorage::projectCreation(
    const QuillfernProjectSelection& selection) const
{
    const auto& store = m_memory.projects;
    const auto project = store.project(selection.projectID);
    const auto session =
        std::ranges::find(store.sessions(), selection.sessionID, &QuillfernProjectSession::id);
    if (!project || session == store.sessions().end()) return std::nullopt;
    return ProjectCreateRequest{
        *project, *session, store.planItemsForProject(selection.projectID), {}};
}

void CompanionStorage::syncProjectCreation(const QuillfernProjectSelection& selection)
{
    if (const auto creation = projectCreation(selection))
        send(&AccountStorage::projects, "Failed to sync project", StorageRoutes::projectsCreate,
            *creation);
}

void CompanionStorage::startProjectPlanSync(
    QUuid projectID, const std::vector<QuillfernProjectPlanItem>& planItems)
{
    send(&AccountStorage::projects, "Failed to sync project plan", StorageRoutes::projectPlanUpdate,
        {projectID, planItems});
}

void CompanionStorage::syncProject(const QuillfernProject& project)
{
    send(&AccountStorage::projects, "Failed to sync project details", StorageRoutes::projectsUpdate,
        {project});
}

void CompanionStorage::syncProjectDeletion(QUuid id)
{
    send(
        &AccountStorage::projects, "Failed to delete project", StorageRoutes::projectsDelete, {id});
}

void CompanionStorage::syncAllProjectsDeletion(const std::vector<QUuid>& ids)
{
    if (!m_account) return;
    const auto run = [account = m_account.get(), ids](std::stop_token stop) -> Task<> {
        for (const QUuid& id : ids)
            co_await account->post(StorageRoutes::projectsDelete, {id}, stop);
    };
    m_account->projects.add({"Failed to delete all projects", run});
}

void CompanionStorage::syncProjectSession(const QuillfernProjectSession& session)
{
    send(&AccountStorage::projects, "Failed to sync project session",
        StorageRoutes::projectSessionsCreate, {session});
}

void CompanionStorage::syncProjectMessages(
    QUuid projectID, QUuid sessionID, const std::vector<QuillfernProjectMessage>& messages)
{
    if (!m_account || messages.empty()) return;
    m_account->unloadedSessions.addMessages(sessionID, messages);
    const auto run = [this, account = m_account.get(),
                         creation = projectCreation({projectID, sessionID}), projectID, sessionID,
                         messages](std::stop_token stop) -> Task<> {
        if (creation) co_await account->post(StorageRoutes::projectsCreate, *creation, stop);
        auto& unloaded = account->unloadedSessions;
        if (unloaded.contains(sessionID)) {
            auto reply =
                co_await account->post(StorageRoutes::projectMessagesList, {sessionID}, stop);
            auto all = unloaded.take(sessionID, std::move(reply.messages));
            if (account->isCurrent()) m_memory.projects.replaceMessages(std::move(all), sessionID);
        }
        auto numbered = messages;
        unloaded.renumber(numbered);
        co_await account->post(
            StorageRoutes::projectMessagesAppend, {projectID, sessionID, numbered}, stop);
    };
    m_account->projects.add({"Failed to sync project messages", run});
}

void CompanionStorage::syncProjectLiveRunStart(
    const QuillfernProjectLiveRun& run, const QuillfernProjectSelection& selection)
{
    if (!m_account) return;
    const auto start = [account = m_account.get(), creation = projectCreation(selection), run](
                           std::stop_token stop) -> Task<> {
        if (creation) co_await account->post(StorageRoutes::projectsCreate, *creation, stop);
        co_await account->post(StorageRoutes::projectLiveRunsStart, {run}, stop);
    };
    m_account->projects.add({"Failed to sync project live run", start});
}

void CompanionStorage::syncProjectLiveRunEnd(const QuillfernProjectLiveRun& run)
{
    send(&AccountStorage::projects, "Failed to sync project live run end",
        StorageRoutes::projectLiveRunsEnd, {run});
}

Task<> CompanionStorage::loadProjectMessages(QUuid sessionID, std::stop_token stop)
{
    if (m_account && !hasMessages(sessionID))
        co_await m_account->loadProjectMessages(sessionID, m_memory.projects, stop);
}

bool CompanionStorage::hasMessages(QUuid sessionID) const
{
    return !m_account->unloadedSessions.contains(sessionID)
        && std::ranges::count(
            m_memory.projects.messages(), sessionID, &QuillfernProjectMessage::sessionID);
}

void CompanionStorage::loadProjectMessagesIfNeeded(QUuid sessionID)
{
    m_messageLoads.add([this, sessionID](std::stop_token stop) -> Task<> {
        try {
            co_await loadProjectMessages(sessionID, stop);
        } catch (const std::exception& error) {
            logStorageFailure("Failed to load project messages", error);
        }
    });
}

Task<std::vector<QuillfernProjectSession>> CompanionStorage::loadProjectSessions(
    QUuid projectID, std::stop_token stop)
{
    if (!m_account) co_return {};
    AccountStorage& account = *m_account;
    const auto ask = [&account, projectID](std::stop_token stop) {
        return account.post(StorageRoutes::projectSessionsList, {projectID}, stop);
    };
    const auto reply = co_await account.projects.load<ProjectSessionsResponse>(ask, stop);
    std::vector<QuillfernProjectSession> unknown;
    for (const auto& session : reply.sessions)
        if (!std::ranges::count(
                m_memory.projects.sessions(), session.id, &QuillfernProjectSession::id))
            unknown.push_back(session);
    account.unloadedSessions.add(unknown);
    m_memory.projects.replaceSessions(reply.sessions, projectID);
    co_return reply.sessions;
}

void CompanionStorage::syncSessionHistory(const GeminiLiveSessionHistoryEntry& entry)
{
    std::set<QUuid> usedIDs;
    const auto clean = GeminiLiveSessionHistoryStore::normalizedEntry(entry, usedIDs);
    if (!m_account || !clean) return;
    const auto run = [this, account = m_account.get(), entry = *clean](
                         std::stop_token stop) -> Task<> {
        // The reply is the whole list. What was changed since comes with a later one.
        const auto isWanted = [account] {
            return account->isCurrent() && account->sessionHistory.isLast();
        };
        const auto read = [known = m_memory.sessionHistory.entries()](auto reply) {
            return normalizedSessionHistory(std::move(reply.entries), known);
        };
        const auto entries = co_await account->postAndRead(
            StorageRoutes::sessionHistorySync, {{entry}}, read, stop, isWanted);
        if (entries && isWanted()) m_memory.sessionHistory.replace(std::move(*entries));
    };
    m_account->sessionHistory.add({"Failed to sync session history", run});
}

void CompanionStorage::syncSessionHistoryDeletion(QUuid id)
{
    send(&AccountStorage::sessionHistory, "Failed to delete server session history entry",
        StorageRoutes::sessionHistoryDelete, {id});
}

void CompanionStorage::syncSessionHistoryClearing()
{
    send(&AccountStorage::sessionHistory, "Failed to clear server session history",
        StorageRoutes::sessionHistoryClear, {});
}

void CompanionStorage::syncScreenQuestionHistory(const ScreenQuestionHistoryEntry& entry)
{
    const auto clean = ScreenQuestionHistoryStore::normalizedEntries({entry});
    if (!m_account || clean.empty()) return;
    const auto run = [this, account = m_account.get(), clean](std::stop_token stop) -> Task<> {
        const auto reply =
            co_await account->post(StorageRoutes::screenQuestionHistorySync, {clean}, stop);
        if (account->isCurrent() && account->screenQuestions.isLast())
            m_memory.screenQuestions.merge(reply.entries);
    };
    m_account->screenQuestions.add({"Failed to sync screen question history", run});
}

void CompanionStorage::syncScreenQuestionDeletions(const std::vector<QUuid>& ids)
{
    for (const QUuid& id : ids)
        send(&AccountStorage::screenQuestions,
            "Failed to delete server screen question history entry",
            StorageRoutes::screenQuestionHistoryDelete, {id});
}

void CompanionStorage::syncScreenQuestionHistoryClearing()
{
    send(&AccountStorage::screenQuestions, "Failed to clear server screen question history",
        StorageRoutes::screenQuestionHistoryClear, {});
}

void CompanionStorage::syncWorkflowMemory(const std::vector<GeminiLiveWorkflowMemoryEntry>& entries)
{
    if (!m_account) return;
    const auto clear = [account = m_account.get()](std::stop_token stop) -> Task<> {
        co_await account->post(StorageRoutes::workflowMemoryClear, {}, stop);
        account->storedWorkflowMemory.emplace();
    };
    const auto sync = [this, account = m_account.get(), entries](std::stop_token stop) -> Task<> {
        auto& stored = account->storedWorkflowMemory;
        if (!stored)
            stored = (co_await account->load(StorageRoutes::workflowMemoryList, stop)).entries;
        const auto merged = GeminiLiveWorkflowMemoryStore::mergedEntries(entries, *stored);
        const auto reply =
            co_await account->post(StorageRoutes::workflowMemorySync, {merged}, stop);
        if (account->isCurrent() && account->workflowMemory.isLast())
            callbacks.onWorkflowMemoryLoaded(reply.entries);
    };
    if (entries.empty())
        m_account->workflowMemory.add({"Failed to clear server workflow memory", clear});
    else
        m_account->workflowMemory.add({"Failed to sync workflow memory", sync});
}

void CompanionStorage::queueChallengeRecordSync(const ChallengeRecord& record)
{
    if (m_account) m_challenges.sync(*m_account, record);
}
