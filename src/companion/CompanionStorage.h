#pragma once

#include "RecordDelivery.h"
#include "StorageBootstrap.h"

#include <list>

// Keeps the user's data on the server in step with the program's memory.
//
// Who changes a store tells it here, in the same turn of the main loop. Then the change is sent in
// the background: in order for each kind of data, again after an outage or a new start of the
// program, and never for another account. Nobody waits for it, and failures are only logged.
// Records are passed as they are now; what happens to the stores later changes nothing. While
// nobody is signed in nothing happens.
//
// Working context and profile need no call: their changes are noticed here.
class CompanionStorage {
public:
    CompanionStorage(AccountStorage::Services services, CompanionMemory& memory);
    ~CompanionStorage();

    StorageCallbacks callbacks;

    // Whether the memory holds the data of somebody else than the user who is signed in.
    bool holdsDataOfAnotherUser() const;
    // Loads all that is stored for the signed-in user, and stores their changes from now on.
    // Forgets another user's data first.
    void start();
    const StorageBootstrap& bootstrap() const { return m_bootstrap; }
    const UnsentRecords& disk() const { return m_delivery.disk(); }
    SerialQueue& worker() const { return m_services.worker; }
    // Does not wait any longer for the network or a sign-in.
    void retryNow();
    // To be called at each sign of the user, who may have worked on another computer meanwhile.
    void refresh();
    // The same before a talk, which then begins with the news, or goes on with them where its
    // connection is replaced. Waits for one second at most.
    enum class Talk { New, Running };
    Task<> refreshForTalk(std::stop_token stop, Talk talk = Talk::New);
    // To be called when a talk begins: nothing that it is about changes under it.
    void stopRefresh() { m_bootstrap.stopRefresh(); }
    // Loads nothing more. Changes are stored still.
    void stop();

    // To be called while the account is still signed in: what waits is sent. Projects and questions
    // stay in memory for the same user.
    void signOut();
    // Empties the memory and the server.
    void clearAllUserData();
    // What would have to be stored if the program ended now, told by the functions below. It is, if
    // the program can't do it any more. Takes the place of the last draft.
    void replaceDraft(const std::function<void()>& describe);
    // For the end of the program: sends what waits, as far as that is possible in three seconds.
    Task<> finish(std::stop_token stop);

    // Projects. Each call that needs the project on the server creates it there first.
    void syncProjectCreation(const QuillfernProjectSelection& selection);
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
    // Whether the server may have messages of it that aren't here.
    bool hasUnloadedMessages(QUuid sessionID) const;
    // For a talk that is to go on there. It begins without them when they can't be had now.
    Task<> loadLastTalk(QUuid sessionID, std::stop_token stop);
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
    template <typename Request, typename Response>
    void send(StorageRoute<Request, Response> route, const std::type_identity_t<Request>& body,
        const QString& about = "")
    {
        if (m_account) m_delivery.add(*m_account, route, body, about);
    }
    template <typename Request, typename Response>
    void send(StorageRoute<Request, Response> route, const std::type_identity_t<Request>& body,
        QUuid about)
    {
        send(route, body, about.toString());
    }
    void syncWorkingContext();
    std::optional<ProjectCreateRequest> projectCreation(
        const QuillfernProjectSelection& selection) const;
    bool hasMessages(QUuid sessionID) const;
    void leaveAccount(std::optional<QString> lastToken);

    const AccountStorage::Services m_services;
    CompanionMemory& m_memory;
    RecordDelivery m_delivery;

    std::optional<QString> m_userID; // whose data is in memory
    std::set<QUuid> m_storedProjectIDs; // from a sign-out to the next sign-in, like the projects
    std::shared_ptr<AccountStorage> m_account; // none while nobody is signed in
    // Those that are sending their last requests
    struct FormerAccount {
        std::shared_ptr<AccountStorage> storage;
        Promise<bool> end;
        TaskSlot leaving;
    };
    std::list<FormerAccount> m_formerAccounts;
    StorageBootstrap m_bootstrap;
    TaskQueue m_messageLoads;
    std::vector<Observation> m_workChanges; // part of the working context
};
