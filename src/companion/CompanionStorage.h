#pragma once

#include "AccountStorage.h"
#include "CompanionMemory.h"

// Keeps the user's data on the server in step with the program's memory.
//
// Who changes a store tells it here, in the same turn of the main loop. Then the change is sent in
// the background: in order for each kind of data, again after an outage, and never for another
// account. Nobody waits for it, and failures are only logged. Records are passed as they are now;
// what happens to the stores later changes nothing. While nobody is signed in nothing happens.
//
// Working context and profile need no call: their changes are noticed here.
class CompanionStorage {
public:
    CompanionStorage(AccountStorage::Services services, CompanionMemory& memory);
    ~CompanionStorage();

    // What is done with loaded data elsewhere. To be set before start().
    // LiveSessionManager::mergeWorkflowMemoryEntries
    std::function<void(const std::vector<GeminiLiveWorkflowMemoryEntry>&)> onWorkflowMemoryLoaded;
    // The working context was replaced: the session and the bar must learn of it.
    enum class Bar { Leave, Reveal };
    std::function<void(Bar)> onWorkingContextLoaded;

    // Stores from now on for the user who is signed in.
    void start();

    // Projects. Each call that needs the project on the server creates it there first.
    void syncProjectCreation(const QuillfernProjectSelection& selection);
    void syncProjectCreationAndPlan(const QuillfernProjectSelection& selection,
        const std::vector<QuillfernProjectPlanItem>& planItems);
    void startProjectPlanSync(
        QUuid projectID, const std::vector<QuillfernProjectPlanItem>& planItems);
    void syncProject(const QuillfernProject& project);
    void syncProjectDeletion(QUuid id);
    void syncAllProjectsDeletion(const std::vector<QUuid>& ids);
    void syncProjectSession(const QuillfernProjectSession& session);
    void syncProjectMessages(
        QUuid projectID, QUuid sessionID, const std::vector<QuillfernProjectMessage>& messages);
    void syncProjectLiveRunStart(
        const QuillfernProjectLiveRun& run, const QuillfernProjectSelection& selection);
    void syncProjectLiveRunEnd(const QuillfernProjectLiveRun& run);

    // Fills the store with a session's messages, unless it has them. Throws what went wrong.
    Task<> loadProjectMessages(QUuid sessionID, std::stop_token stop);
    void loadProjectMessagesIfNeeded(QUuid sessionID); // the same in the background
    // Replaces the project's sessions in the store, and gives them as the server has them.
    Task<std::vector<QuillfernProjectSession>> loadProjectSessions(
        QUuid projectID, std::stop_token stop);

    // Histories
    void syncSessionHistory(const GeminiLiveSessionHistoryEntry& entry);
    void syncSessionHistoryDeletion(QUuid id);
    void syncSessionHistoryClearing();
    void syncScreenQuestionHistory(const ScreenQuestionHistoryEntry& entry);
    void syncScreenQuestionDeletions(const std::vector<QUuid>& ids);
    void syncScreenQuestionHistoryClearing();
    void syncWorkflowMemory(const std::vector<GeminiLiveWorkflowMemoryEntry>& entries); // all

    void queueChallengeRecordSync(const ChallengeRecord& record);

private:
    // One request whose reply is not read.
    template <typename Request, typename Response>
    void send(StorageQueue AccountStorage::* queue, const char* failureText,
        StorageRoute<Request, Response> route, std::type_identity_t<Request> body);
    template <typename Request, typename Response>
    void sendWithProject(const char* failureText, const QuillfernProjectSelection& selection,
        StorageRoute<Request, Response> route, std::type_identity_t<Request> body);
    std::optional<ProjectCreateRequest> projectCreation(
        const QuillfernProjectSelection& selection) const;

    const AccountStorage::Services m_services;
    CompanionMemory& m_memory;
    std::unique_ptr<AccountStorage> m_account; // none until somebody has signed in
    TaskQueue m_messageLoads;
};
