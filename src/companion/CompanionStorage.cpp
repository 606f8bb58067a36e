#include "CompanionStorage.h"

#include "LateRecords.h"
#include "memory/ScreenQuestionHistoryStore.h"

using namespace std::chrono_literals;

CompanionStorage::CompanionStorage(AccountStorage::Services services, CompanionMemory& memory)
    : m_services(std::move(services))
    , m_memory(memory)
    , m_delivery(memory, callbacks, m_services)
    , m_bootstrap(memory, callbacks, m_delivery, m_services.clock)
{
    m_memory.workingContext.onSnapshotChanged = [this] { syncWorkingContext(); };
    const auto syncWork = [this](const auto&) { syncWorkingContext(); };
    m_workChanges = {m_memory.atWork.project.observeChanges(syncWork),
        m_memory.atWork.plan.observeChanges(syncWork)};
    m_memory.userProfile.onSnapshotChanged = [this](const auto& profile) {
        send(StorageRoutes::userProfileSync, {profile});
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
        std::vector<Promise<bool>> formerEnds;
        for (const auto& former : m_formerAccounts)
            if (former.storage->userID == *userID) formerEnds.push_back(former.end);
        m_account = m_delivery.open(*userID, std::move(formerEnds));
        m_account->storedProjectIDs = std::exchange(m_storedProjectIDs, {});
    }
    m_bootstrap.start(*m_account);
}

void CompanionStorage::retryNow()
{
    if (!m_account) return;
    m_account->queue.retryNow();
    m_bootstrap.retryNow();
}

void CompanionStorage::refresh()
{
    if (m_account && !m_memory.atWork.isInSession()) m_bootstrap.refresh(*m_account);
}

Task<> CompanionStorage::refreshForTalk(std::stop_token stop, Talk talk)
{
    retryNow(); // what waits for the network holds up the news
    if (talk == Talk::New)
        refresh();
    else if (m_account)
        m_bootstrap.refresh(*m_account);
    if (!m_bootstrap.isRefreshing()) co_return;
    const Deadline limit(m_services.clock, 1s, stop);
    try {
        co_await m_bootstrap.refreshed(limit.token());
    } catch (const Cancelled&) {
        if (!limit.hasPassed()) throw;
        if (talk == Talk::Running) stopRefresh();
    }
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
    m_storedProjectIDs = m_account->storedProjectIDs;
    const auto former = m_formerAccounts.emplace(m_formerAccounts.end());
    former->storage = std::move(m_account);
    former->storage->leave(std::move(lastToken));
    former->leaving.start([this, former](std::stop_token stop) -> Task<> {
        co_await former->storage->queue.finish(stop);
        former->end.resolve(true);
        m_formerAccounts.erase(former);
    });
}

void CompanionStorage::clearAllUserData()
{
    m_bootstrap.stop();
    m_memory.clear();
    if (m_account) m_delivery.clearUserData(*m_account);
}

void CompanionStorage::replaceDraft(const std::function<void()>& describe)
{
    if (m_account) m_delivery.replaceDraft(*m_account, describe);
}

Task<> CompanionStorage::finish(std::stop_token stop)
{
    m_bootstrap.stop();
    std::vector<Promise<bool>> ends;
    for (const auto& former : m_formerAccounts) ends.push_back(former.end);
    const Deadline limit(m_services.clock, 3s, stop);
    try {
        if (m_account) co_await m_account->queue.finish(limit.token());
        for (const auto& end : ends) co_await end.result(limit.token());
    } catch (const Cancelled&) {
        if (!limit.hasPassed()) throw;
    }
}

std::optional<ProjectCreateRequest> CompanionStorage::projectCreation(
    const QuillfernProjectSelection& selection) const
{
    const auto& store = m_memory.projects;
    const auto project = store.project(selection.projectID);
    const auto session = store.session(selection.sessionID);
    if (!project || !session) return std::nullopt;
    return ProjectCreateRequest{
        *project, *session, store.planItemsForProject(selection.projectID), {}};
}

void CompanionStorage::syncProjectCreation(const QuillfernProjectSelection& selection)
{
    if (const auto creation = projectCreation(selection))
        send(StorageRoutes::projectsCreate, *creation, selection.projectID);
}

void CompanionStorage::startProjectPlanSync(
    QUuid projectID, const std::vector<QuillfernProjectPlanItem>& planItems)
{
    send(StorageRoutes::projectPlanUpdate, {projectID, planItems}, projectID);
}

void CompanionStorage::syncProject(const QuillfernProject& project)
{
    send(StorageRoutes::projectsUpdate, {project}, project.id);
}

void CompanionStorage::syncProjectDeletion(QUuid id)
{
    send(StorageRoutes::projectsDelete, {id}, id);
}

void CompanionStorage::syncAllProjectsDeletion(const std::vector<QUuid>& ids)
{
    for (const QUuid& id : ids) syncProjectDeletion(id);
}

void CompanionStorage::syncProjectSession(const QuillfernProjectSession& session)
{
    send(StorageRoutes::projectSessionsCreate, {session}, session.projectID);
}

void CompanionStorage::syncProjectMessages(
    QUuid projectID, QUuid sessionID, const std::vector<QuillfernProjectMessage>& messages)
{
    if (!m_account || messages.empty()) return;
    syncProjectCreation({projectID, sessionID});
    send(StorageRoutes::projectMessagesAppend, {projectID, sessionID, messages}, projectID);
}

void CompanionStorage::syncProjectLiveRunStart(
    const QuillfernProjectLiveRun& run, const QuillfernProjectSelection& selection)
{
    syncProjectCreation(selection);
    send(StorageRoutes::projectLiveRunsStart, {run}, run.projectID);
}

void CompanionStorage::syncProjectLiveRunEnd(const QuillfernProjectLiveRun& run)
{
    send(StorageRoutes::projectLiveRunsEnd, {run}, run.projectID);
}

Task<> CompanionStorage::loadProjectMessages(QUuid sessionID, std::stop_token stop)
{
    if (m_account && !hasMessages(sessionID))
        co_await m_account->loadProjectMessages(sessionID, m_memory.projects, stop);
}

bool CompanionStorage::hasUnloadedMessages(QUuid sessionID) const
{
    return m_account && m_account->unloadedSessions.contains(sessionID);
}

bool CompanionStorage::hasMessages(QUuid sessionID) const
{
    return !hasUnloadedMessages(sessionID)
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

Task<> CompanionStorage::loadLastTalk(QUuid sessionID, std::stop_token stop)
{
    const Deadline limit(m_services.clock, 1s, stop);
    try {
        co_await loadProjectMessages(sessionID, limit.token());
    } catch (const Cancelled&) {
        if (!limit.hasPassed()) throw;
        loadProjectMessagesIfNeeded(sessionID);
    } catch (const std::exception&) {
        loadProjectMessagesIfNeeded(sessionID);
    }
}

Task<std::vector<QuillfernProjectSession>> CompanionStorage::loadProjectSessions(
    QUuid projectID, std::stop_token stop)
{
    if (!m_account) co_return {};
    AccountStorage& account = *m_account;
    const auto ask = [&account, projectID](std::stop_token stop) {
        return account.post(StorageRoutes::projectSessionsList, {projectID}, stop);
    };
    const auto reply = co_await account.loadBehindChanges<ProjectSessionsResponse>(
        StorageKind::Projects, ask, stop);
    std::vector<QuillfernProjectSession> unknown;
    for (const auto& session : reply.sessions)
        if (!m_memory.projects.session(session.id)) unknown.push_back(session);
    account.unloadedSessions.add(unknown);
    m_memory.projects.replaceSessions(reply.sessions, projectID);
    co_return reply.sessions;
}

void CompanionStorage::syncSessionHistory(const GeminiLiveSessionHistoryEntry& entry)
{
    std::set<QUuid> usedIDs;
    if (const auto clean = GeminiLiveSessionHistoryStore::normalizedEntry(entry, usedIDs))
        send(StorageRoutes::sessionHistorySync, {{*clean}}, clean->id);
}

void CompanionStorage::syncSessionHistoryDeletion(QUuid id)
{
    send(StorageRoutes::sessionHistoryDelete, {id}, id);
}

void CompanionStorage::syncSessionHistoryClearing()
{
    send(StorageRoutes::sessionHistoryClear, {});
}

void CompanionStorage::syncScreenQuestionHistory(const ScreenQuestionHistoryEntry& entry)
{
    const auto clean = ScreenQuestionHistoryStore::normalizedEntries({entry});
    if (!clean.empty()) send(StorageRoutes::screenQuestionHistorySync, {clean}, entry.id);
}

void CompanionStorage::syncScreenQuestionDeletions(const std::vector<QUuid>& ids)
{
    for (const QUuid& id : ids) send(StorageRoutes::screenQuestionHistoryDelete, {id}, id);
}

void CompanionStorage::syncScreenQuestionHistoryClearing()
{
    send(StorageRoutes::screenQuestionHistoryClear, {});
}

void CompanionStorage::syncWorkflowMemory(const std::vector<GeminiLiveWorkflowMemoryEntry>& entries)
{
    if (entries.empty())
        send(StorageRoutes::workflowMemoryClear, {});
    else
        send(StorageRoutes::workflowMemorySync, {entries});
}

void CompanionStorage::queueChallengeRecordSync(const ChallengeRecord& record)
{
    send(StorageRoutes::challengeSync, {record}, record.id);
}

void CompanionStorage::syncWorkingContext()
{
    if (!m_account) return;
    auto context = m_memory.workingContext.completeSnapshot();
    if (context.activePlan) context.activePlan->version = versionOfProjectPlan;
    const auto& stored = m_account->storedWorkingContext;
    const bool isNews = stored ? stored->context != context : !context.recentEvents.empty();
    if (isNews || m_account->queue.holds(StorageKind::WorkingContext))
        send(StorageRoutes::workingContextSync, {context});
}
