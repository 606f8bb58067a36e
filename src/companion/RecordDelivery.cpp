#include "RecordDelivery.h"

#include "LateRecords.h"
#include "LegacyChallenges.h"
#include "RecordRules.h"

using namespace StorageRoutes;

const std::map<QString, RecordDelivery::Send> RecordDelivery::sends = {
    {sessionHistorySync.path, &RecordDelivery::sendSessionHistory},
    {screenQuestionHistorySync.path, &RecordDelivery::sendScreenQuestion},
    {workflowMemorySync.path, &RecordDelivery::sendWorkflowMemory},
    {workingContextSync.path, &RecordDelivery::sendWorkingContext},
    {userProfileSync.path, &RecordDelivery::sendUserProfile},
    {challengeSync.path, &RecordDelivery::sendChallenge},
};

namespace {

void awaitNumbers(UnloadedSessions& sessions, const UnsentRecord& record)
{
    const auto body = bodyOf(record, projectMessagesAppend);
    sessions.add({{.id = body.sessionID}});
    sessions.addMessages(body.sessionID, body.messages);
}

bool isReadable(const UnsentRecord& record)
{
    try {
        if (record.route == projectMessagesAppend.path) bodyOf(record, projectMessagesAppend);
        return recordRoute(record.route);
    } catch (const JsonError&) {
        return false;
    }
}

}

std::shared_ptr<AccountStorage> RecordDelivery::open(
    QString userID, std::vector<Promise<bool>> formerEnds)
{
    const auto account = std::make_shared<AccountStorage>(std::move(userID), m_services, m_unsent,
        [this](AccountStorage& account, UnsentRecord record, std::stop_token stop) {
            return send(account, std::move(record), stop);
        });
    account->olderRecords = m_addedIDs.size();
    account->restoring.start([this, &account = *account, formerEnds](std::stop_token stop) {
        return restore(account, formerEnds, stop);
    });
    return account;
}

Task<> RecordDelivery::restore(
    AccountStorage& account, std::vector<Promise<bool>> formerEnds, std::stop_token stop)
{
    for (const auto& end : formerEnds) co_await end.result(stop);
    auto records = co_await m_unsent.load(account.userID, stop);
    // What was added since is in the queue already, or in that of a later sign-in.
    const std::set<QUuid> newer(m_addedIDs.begin() + account.olderRecords, m_addedIDs.end());
    std::erase_if(records, [&](const UnsentRecord& record) {
        return newer.contains(record.id) || !isReadable(record);
    });
    for (UnsentRecord& record : records) {
        record.kind = recordRoute(record.route)->kind;
        // How many messages are before them may have changed.
        if (record.route == projectMessagesAppend.path)
            awaitNumbers(account.unloadedSessions, record);
    }
    account.queue.start(std::move(records));
    showWaiting(account);
}

void RecordDelivery::showWaiting(const AccountStorage& account)
{
    if (account.isCurrent()) ::showWaiting(account.queue.records(), m_memory, m_callbacks);
}

void RecordDelivery::add(
    AccountStorage& account, const char* route, QByteArray body, const QString& about)
{
    UnsentRecord record{.account = account.userID,
        .route = route,
        .body = std::move(body),
        .key = about,
        .date = m_services.clock.now(),
        .isOfStoredProject = account.storedProjectIDs.contains(QUuid(about)),
        .kind = recordRoute(route)->kind};
    m_addedIDs.push_back(record.id);
    if (m_isDrafting) {
        account.draftIDs.push_back(record.id);
        m_unsent.add(record);
    } else {
        account.queue.add(std::move(record));
    }
}

void RecordDelivery::replaceDraft(AccountStorage& account, const std::function<void()>& describe)
{
    for (const QUuid& id : std::exchange(account.draftIDs, {})) m_unsent.remove(id);
    m_isDrafting = true;
    describe();
    m_isDrafting = false;
}

void RecordDelivery::clearUserData(AccountStorage& account)
{
    m_unsent.removeAll(account.userID);
    add(account, userDataClear, {});
    account.unloadedSessions.clear();
    account.storedProjectIDs.clear();
}

Task<> RecordDelivery::send(AccountStorage& account, UnsentRecord record, std::stop_token stop)
{
    if (record.kind == StorageKind::Projects)
        co_return co_await sendToProject(account, record, stop);
    if (const auto own = sends.find(record.route); own != sends.end())
        co_return co_await (this->*own->second)(account, record, stop);
    co_await account.postText(record.route, record.body, stop);
    if (record.kind == StorageKind::UserData) {
        account.storedWorkingContext.emplace();
        account.storedUserProfile.emplace();
    }
    if (record.kind == StorageKind::UserData || record.kind == StorageKind::WorkflowMemory)
        account.storedWorkflowMemory.emplace();
}

Task<> RecordDelivery::sendToProject(
    AccountStorage& account, UnsentRecord record, std::stop_token stop)
{
    const QUuid projectID(record.key);
    // What was loaded holds until something else has changed there.
    auto stored = std::exchange(account.projectsForLateRecords, nullptr);
    if (!record.isLate)
        stored = nullptr;
    else if (!stored)
        stored = co_await loadProjects(account, stop);
    auto body = stored ? bodyForNow(record, *stored) : std::optional(record.body);
    if (body) {
        record.body = std::move(*body);
        if (record.route == projectMessagesAppend.path)
            co_await sendMessages(account, record, stop);
        else
            co_await account.postText(record.route, record.body, stop);
    }
    if (record.route == projectsCreate.path) account.storedProjectIDs.insert(projectID);
    if (stored && std::ranges::count(stored->projects, projectID, &QuillfernProject::id))
        account.projectsForLateRecords = stored;
}

Task<std::shared_ptr<const ProjectBundleResponse>> RecordDelivery::loadProjects(
    AccountStorage& account, std::stop_token stop)
{
    try {
        co_return co_await account.postAndRead(
            projectsList, {}, [](auto bundle) { return bundle; }, stop);
    } catch (const std::exception& error) {
        if (maySucceedLater(error)) throw;
        co_return nullptr; // nobody can tell: better an old record than none
    }
}

Task<> RecordDelivery::sendMessages(
    AccountStorage& account, UnsentRecord record, std::stop_token stop)
{
    auto body = bodyOf(record, projectMessagesAppend);
    auto& unloaded = account.unloadedSessions;
    if (unloaded.contains(body.sessionID)) {
        auto reply = co_await account.post(projectMessagesList, {body.sessionID}, stop);
        auto all = account.allMessages(body.sessionID, std::move(reply.messages));
        if (account.isCurrent()) m_memory.projects.replaceMessages(std::move(all), body.sessionID);
    }
    unloaded.renumber(body.messages);
    co_await account.post(projectMessagesAppend, body, stop);
}

Task<> RecordDelivery::sendSessionHistory(
    AccountStorage& account, UnsentRecord record, std::stop_token stop)
{
    // The reply is the whole list. What was changed since comes with a later one.
    const auto isWanted = [&account, &record] {
        return account.isCurrent() && account.queue.isOnly(record);
    };
    const auto read = [known = m_memory.sessionHistory.entries()](auto reply) {
        return normalizedSessionHistory(std::move(reply.entries), known);
    };
    const auto entries = co_await account.postAndRead(
        sessionHistorySync, bodyOf(record, sessionHistorySync), read, stop, isWanted);
    if (entries && isWanted()) m_memory.sessionHistory.replace(std::move(*entries));
}

Task<> RecordDelivery::sendScreenQuestion(
    AccountStorage& account, UnsentRecord record, std::stop_token stop)
{
    const auto reply = co_await account.post(
        screenQuestionHistorySync, bodyOf(record, screenQuestionHistorySync), stop);
    if (account.isCurrent() && account.queue.isOnly(record))
        m_memory.screenQuestions.merge(reply.entries);
}

Task<> RecordDelivery::sendWorkflowMemory(
    AccountStorage& account, UnsentRecord record, std::stop_token stop)
{
    auto& stored = account.storedWorkflowMemory;
    if (!stored || record.isLate)
        stored = (co_await account.load(workflowMemoryList, stop)).entries;
    const auto merged = GeminiLiveWorkflowMemoryStore::mergedEntries(
        bodyOf(record, workflowMemorySync).entries, *stored);
    const auto reply = co_await account.post(workflowMemorySync, {merged}, stop);
    if (account.isCurrent() && account.queue.isOnly(record))
        m_callbacks.onWorkflowMemoryLoaded(reply.entries);
}

Task<> RecordDelivery::sendWorkingContext(
    AccountStorage& account, UnsentRecord record, std::stop_token stop)
{
    auto& stored = account.storedWorkingContext;
    if (!stored || record.isLate) stored = co_await account.load(workingContextLoad, stop);
    auto context = bodyOf(record, workingContextSync).context;
    if (stored->context)
        context = withChanges(*stored->context, context,
            record.isLate || account.areProjectsLoaded ? Work::Known : Work::Unknown);
    if (context == stored->context) co_return;
    co_await account.post(workingContextSync, {context}, stop);
    stored->context = context;
}

Task<> RecordDelivery::sendUserProfile(
    AccountStorage& account, UnsentRecord record, std::stop_token stop)
{
    auto& stored = account.storedUserProfile;
    if (!stored || record.isLate) stored = co_await account.load(userProfileLoad, stop);
    auto profile = bodyOf(record, userProfileSync).profile;
    if (stored->profile) profile = withFacts(*stored->profile, profile);
    const auto reply = co_await account.post(userProfileSync, {profile}, stop);
    stored->profile = reply.profile.value_or(profile);
    if (account.isCurrent() && account.queue.isOnly(record))
        m_memory.userProfile.replaceSnapshot(stored->profile);
}

Task<> RecordDelivery::sendChallenge(
    AccountStorage& account, UnsentRecord record, std::stop_token stop)
{
    const auto challenge = bodyOf(record, challengeSync).record;
    if (record.isLate) {
        const auto all = co_await account.loadChallengeRecords(stop);
        const auto stored = std::ranges::find(all, challenge.id, &ChallengeRecord::id);
        if (stored != all.end() && isOlder(challenge, *stored)) co_return;
    }
    const auto before = m_memory.challenges.record(challenge.id);
    const auto reply = co_await account.post(challengeSync, {challenge}, stop);
    const ChallengeRecord stored = reply.record.value_or(challenge);
    const auto current = m_memory.challenges.record(stored.id);
    if (account.isCurrent() && account.queue.isOnly(record) && current && current == before
        && !isOlder(stored, *current))
        m_memory.challenges.applySyncReply(stored);
    if (account.unstoredLegacyChallenges.erase(challenge.id)
        && account.unstoredLegacyChallenges.empty())
        removeLegacyChallenges(account.userID);
}
