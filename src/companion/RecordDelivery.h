#pragma once

#include "AccountStorage.h"
#include "CompanionMemory.h"
#include "StorageCallbacks.h"

// Brings the user's changes to the server as records, which are kept on the disk until they are
// there. What depends on the server's data is worked out as a record is sent, and what comes late
// replaces nothing newer.
class RecordDelivery {
public:
    RecordDelivery(CompanionMemory& memory, const StorageCallbacks& callbacks,
        AccountStorage::Services services)
        : m_memory(memory)
        , m_callbacks(callbacks)
        , m_services(std::move(services))
        , m_unsent(m_services.clock, m_services.unsentFilePath)
    {
    }

    // Goes on with what an earlier run of the program, or an earlier sign-in, left. Waits for
    // `formerEnds` first.
    std::shared_ptr<AccountStorage> open(QString userID, std::vector<Promise<bool>> formerEnds);

    // `about` is the id of the project or entry.
    template <typename Request, typename Response>
    void add(AccountStorage& account, StorageRoute<Request, Response> route,
        const std::type_identity_t<Request>& body, const QString& about = "")
    {
        add(account, route.path, jsonText(toJson(body)), about);
    }
    // What is added by `describe` stays on the disk, until the next draft takes its place. Only
    // another run of the program sends it, when this one could not finish it.
    void replaceDraft(AccountStorage& account, const std::function<void()>& describe);
    const UnsentRecords& disk() const { return m_unsent; }
    // Drops what waits, on the disk, too.
    void clearUserData(AccountStorage& account);
    // Puts what waits into the memory, where a list from the server doesn't have it.
    void showWaiting(const AccountStorage& account);
    // Puts the stored projects into the memory, as what waits will leave them.
    void showProjects(AccountStorage& account, ProjectBundleResponse stored);
    // The same with all that another computer has done. Both come together, for the project of a
    // challenge follows its record, and would go back to an old one. Returns whether any project
    // was changed.
    bool showNews(AccountStorage& account, std::vector<ChallengeRecord> challenges,
        ProjectBundleResponse projects);

private:
    using Send = Task<> (RecordDelivery::*)(AccountStorage&, UnsentRecord, std::stop_token);
    static const std::map<QString, Send> sends;

    void add(AccountStorage& account, const char* route, QByteArray body, const QString& about);
    // The later of `date` and all that was seen of the project before.
    QDateTime noteDate(QUuid projectID, const QDateTime& date);
    Task<> restore(
        AccountStorage& account, std::vector<Promise<bool>> formerEnds, std::stop_token stop);

    Task<> send(AccountStorage& account, UnsentRecord record, std::stop_token stop);
    Task<> sendToProject(AccountStorage& account, UnsentRecord record, std::stop_token stop);
    Task<> loadProjectsForLateRecords(AccountStorage& account, std::stop_token stop);
    Task<> sendCreation(AccountStorage& account, UnsentRecord record, std::stop_token stop);
    Task<> sendMessages(AccountStorage& account, UnsentRecord record, std::stop_token stop);
    Task<> sendSessionHistory(AccountStorage& account, UnsentRecord record, std::stop_token stop);
    Task<> sendScreenQuestion(AccountStorage& account, UnsentRecord record, std::stop_token stop);
    Task<> clearSessionHistory(AccountStorage& account, UnsentRecord record, std::stop_token stop);
    Task<> clearScreenQuestions(AccountStorage& account, UnsentRecord record, std::stop_token stop);
    Task<> clearWorkflowMemory(AccountStorage& account, UnsentRecord record, std::stop_token stop);
    Task<> sendWorkflowMemory(AccountStorage& account, UnsentRecord record, std::stop_token stop);
    Task<> sendWorkingContext(AccountStorage& account, UnsentRecord record, std::stop_token stop);
    Task<> sendUserProfile(AccountStorage& account, UnsentRecord record, std::stop_token stop);
    Task<> sendChallenge(AccountStorage& account, UnsentRecord record, std::stop_token stop);

    CompanionMemory& m_memory;
    const StorageCallbacks& m_callbacks;
    const AccountStorage::Services m_services;
    UnsentRecords m_unsent;
    // A change comes after all that was known when it was made, whatever the clocks say.
    std::map<QUuid, QDateTime> m_projectDates;
    std::vector<QUuid> m_addedIDs; // since the start of the program
    std::optional<std::map<QString, QUuid>> m_formerDraftIDs; // while a draft is described
};
