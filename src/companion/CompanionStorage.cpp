#include "CompanionStorage.h"

#include "memory/ScreenQuestionHistoryStore.h"

CompanionStorage::CompanionStorage(AccountStorage::Services services, CompanionMemory& memory)
    : m_services(std::move(services))
    , m_memory(memory)
{
}

CompanionStorage::~CompanionStorage() = default;

void CompanionStorage::start()
{
    const auto userID = m_services.account.storedUserID();
    if (!userID || (m_account && m_account->userID == *userID)) return;
    m_account = std::make_unique<AccountStorage>(*userID, m_services);
}

template <typename Request, typename Response>
void CompanionStorage::send(StorageQueue AccountStorage::* queue, const char* failureText,
    StorageRoute<Request, Response> route, std::type_identity_t<Request> body)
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

template <typename Request, typename Response>
void CompanionStorage::sendWithProject(const char* failureText,
    const QuillfernProjectSelection& selection, StorageRoute<Request, Response> route,
    std::type_identity_t<Request> body)
{
    if (!m_account) return;
    const auto run = [account = m_account.get(), creation = projectCreation(selection), route,
                         body = std::move(body)](std::stop_token stop) -> Task<> {
        if (creation) co_await account->post(StorageRoutes::projectsCreate, *creation, stop);
        co_await account->post(route, body, stop);
    };
    m_account->projects.add({failureText, run});
}

void CompanionStorage::syncProjectCreation(const QuillfernProjectSelection& selection)
{
    if (const auto creation = projectCreation(selection))
        send(&AccountStorage::projects, "Failed to sync project", StorageRoutes::projectsCreate,
            *creation);
}

void CompanionStorage::syncProjectCreationAndPlan(const QuillfernProjectSelection& selection,
    const std::vector<QuillfernProjectPlanItem>& planItems)
{
    sendWithProject("Failed to sync project plan", selection, StorageRoutes::projectPlanUpdate,
        {selection.projectID, planItems});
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
    if (messages.empty()) return;
    sendWithProject("Failed to sync project messages", {projectID, sessionID},
        StorageRoutes::projectMessagesAppend, {projectID, sessionID, messages});
}

void CompanionStorage::syncProjectLiveRunStart(
    const QuillfernProjectLiveRun& run, const QuillfernProjectSelection& selection)
{
    sendWithProject(
        "Failed to sync project live run", selection, StorageRoutes::projectLiveRunsStart, {run});
}

void CompanionStorage::syncProjectLiveRunEnd(const QuillfernProjectLiveRun& run)
{
    send(&AccountStorage::projects, "Failed to sync project live run end",
        StorageRoutes::projectLiveRunsEnd, {run});
}

Task<> CompanionStorage::loadProjectMessages(QUuid sessionID, std::stop_token stop)
{
    if (!m_account || !m_memory.projects.messagesForSession(sessionID).empty()) co_return;
    AccountStorage& account = *m_account;
    const auto ask = [&account, sessionID](std::stop_token stop) {
        return account.post(StorageRoutes::projectMessagesList, {sessionID}, stop);
    };
    auto reply = co_await account.projects.load<ProjectMessagesResponse>(ask, stop);
    m_memory.projects.replaceMessages(std::move(reply.messages), sessionID);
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
    m_memory.projects.replaceSessions(reply.sessions, projectID);
    co_return reply.sessions;
}

void CompanionStorage::syncSessionHistory(const GeminiLiveSessionHistoryEntry& entry)
{
    std::set<QUuid> usedIDs;
    if (const auto clean = GeminiLiveSessionHistoryStore::normalizedEntry(entry, usedIDs))
        send(&AccountStorage::sessionHistory, "Failed to sync session history",
            StorageRoutes::sessionHistorySync, {{*clean}});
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
    if (!clean.empty())
        send(&AccountStorage::screenQuestions, "Failed to sync screen question history",
            StorageRoutes::screenQuestionHistorySync, {clean});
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
    if (entries.empty())
        send(&AccountStorage::workflowMemory, "Failed to clear server workflow memory",
            StorageRoutes::workflowMemoryClear, {});
    else
        send(&AccountStorage::workflowMemory, "Failed to sync workflow memory",
            StorageRoutes::workflowMemorySync, {entries});
}

void CompanionStorage::queueChallengeRecordSync(const ChallengeRecord& record)
{
    if (!m_account) return;
    const auto run = [account = m_account.get(), record](std::stop_token stop) -> Task<> {
        co_await account->post(StorageRoutes::challengeSync, {record}, stop);
    };
    m_account->challenges.add({"Failed to sync challenge", run, record.id, record.updatedAt});
}
