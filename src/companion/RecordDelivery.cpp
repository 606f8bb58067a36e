#include "RecordDelivery.h"

#include "LateRecords.h"
#include "LegacyChallenges.h"
#include "RecordRules.h"
#include "memory/GeminiLiveWorkflowMemoryStore.h"

using namespace StorageRoutes;

const std::map<QString, RecordDelivery::Send> RecordDelivery::sends = {
    {sessionHistorySync.path, &RecordDelivery::sendSessionHistory},
    {screenQuestionHistorySync.path, &RecordDelivery::sendScreenQuestion},
    {sessionHistoryClear.path, &RecordDelivery::clearSessionHistory},
    {screenQuestionHistoryClear.path, &RecordDelivery::clearScreenQuestions},
    {workflowMemoryClear.path, &RecordDelivery::clearWorkflowMemory},
    {workflowMemorySync.path, &RecordDelivery::sendWorkflowMemory},
    {workingContextSync.path, &RecordDelivery::sendWorkingContext},
    {userProfileSync.path, &RecordDelivery::sendUserProfile},
    {challengeSync.path, &RecordDelivery::sendChallenge},
};

namespace {

// For messages that come late: how many are before them may have changed.
void awaitNumbers(UnloadedSessions& sessions, const std::vector<UnsentRecord>& records)
{
    for (const UnsentRecord& record : records)
        if (record.route == projectMessagesAppend.path)
            sessions.add({{.id = bodyOf(record, projectMessagesAppend).sessionID}});
}

Task<> post(AccountStorage& account, UnsentRecord record, std::stop_token stop)
{
    co_await account.postText(*recordRoute(record.route), record.body, stop);
}

// What was added after the record was made stays.
template <typename Entry>
Task<> clearList(AccountStorage& account, UnsentRecord record,
    StorageRoute<EmptyRequest, EntriesResponse<Entry>> list, QDateTime Entry::* date,
    StorageRoute<DeleteRequest> deletion, std::stop_token stop)
{
    const auto olderIDs = [date, clearedAt = record.date](const auto& reply) {
        std::vector<QUuid> ids;
        for (const Entry& entry : reply.entries)
            if (entry.*date <= clearedAt) ids.push_back(entry.id);
        return ids.size() < reply.entries.size() ? std::optional(ids) : std::nullopt;
    };
    std::optional<std::vector<QUuid>> ids; // none for all
    try {
        if (record.isLate) ids = *co_await account.postAndRead(list, {}, olderIDs, stop);
    } catch (const std::exception& error) {
        if (maySucceedLater(error)) throw; // else nobody can read it anyway
    }
    if (!ids) co_return co_await post(account, record, stop);
    for (const QUuid& id : *ids) co_await account.post(deletion, {id}, stop);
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
        if (record.kind != StorageKind::Projects) continue;
        noteDate(QUuid(record.key), record.date);
        if (record.isOfStoredProject) account.storedProjectIDs.insert(QUuid(record.key));
    }
    awaitNumbers(account.unloadedSessions, records);
    account.queue.start(std::move(records));
    if (account.isCurrent()) showWaitingProjects(account.queue.records(), m_memory.projects);
    showWaiting(account);
}

void RecordDelivery::showWaiting(const AccountStorage& account)
{
    const std::vector waiting = account.queue.records(); // what is shown may add to them
    if (account.isCurrent()) ::showWaiting(waiting, m_memory, m_callbacks);
}

void RecordDelivery::showProjects(AccountStorage& account, ProjectBundleResponse stored)
{
    account.unloadedSessions.add(stored.sessions);
    for (const auto& project : stored.projects) account.storedProjectIDs.insert(project.id);
    auto all = withWaiting(std::move(stored), account.queue.records());
    for (const auto& project : all.projects) noteDate(project.id, project.updatedAt);
    for (const auto& session : all.sessions) noteDate(session.projectID, session.updatedAt);
    for (const auto& item : all.planItems) noteDate(item.projectID, item.updatedAt);
    m_memory.projects.applyServerProjects(std::move(all.projects), std::move(all.sessions),
        std::move(all.planItems), std::move(all.liveRuns));
}

bool RecordDelivery::showNews(AccountStorage& account, std::vector<ChallengeRecord> challenges,
    ProjectBundleResponse projects)
{
    const bool areProjectsNew = hasNews(withWaiting(projects, account.queue.records()),
        m_memory.projects, account.storedProjectIDs);
    if (areProjectsNew) showProjects(account, std::move(projects));
    std::erase_if(challenges, [this](const ChallengeRecord& record) {
        const auto known = m_memory.challenges.record(record.id);
        return known && !isOlder(*known, record);
    });
    // One by one: the challenge at hand here stays so while it is active. Else the latest one is.
    std::ranges::sort(challenges, std::greater(), [](const ChallengeRecord& record) {
        return std::pair(record.status != ChallengeStatus::Active, record.updatedAt);
    });
    for (auto& record : challenges) m_memory.challenges.applySyncReply(std::move(record));
    if (areProjectsNew) m_callbacks.onProjectsLoaded();
    return areProjectsNew;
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
    if (record.kind == StorageKind::Projects) record.date = noteDate(QUuid(about), record.date);
    if (!m_formerDraftIDs) {
        m_addedIDs.push_back(record.id);
        return account.queue.add(std::move(record));
    }
    QString subject = record.route + about;
    while (account.draftIDs.contains(subject)) subject += " again";
    if (const auto former = m_formerDraftIDs->extract(subject))
        record.id = former.mapped();
    else
        m_addedIDs.push_back(record.id);
    record.isDraft = true;
    account.draftIDs[subject] = record.id;
    m_unsent.add(record);
}

QDateTime RecordDelivery::noteDate(QUuid projectID, const QDateTime& date)
{
    QDateTime& latest = m_projectDates.try_emplace(projectID, date).first->second;
    return latest = std::max(latest, date);
}

void RecordDelivery::replaceDraft(AccountStorage& account, const std::function<void()>& describe)
{
    m_formerDraftIDs = std::exchange(account.draftIDs, {});
    describe();
    for (const auto& [subject, id] : *m_formerDraftIDs) m_unsent.remove(id);
    m_formerDraftIDs = std::nullopt;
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
    co_await post(account, record, stop);
    if (record.kind == StorageKind::UserData) {
        account.storedWorkingContext.emplace();
        account.projectsForLateRecords = std::nullopt;
    }
}

Task<> RecordDelivery::sendToProject(
    AccountStorage& account, UnsentRecord record, std::stop_token stop)
{
    auto& stored = account.projectsForLateRecords;
    if (stored && !isRecent(stored->loadedAt, m_services.clock.now())) stored = std::nullopt;
    if (record.isLate && !stored) co_await loadProjectsForLateRecords(account, stop);
    if (stored) {
        if (!account.storedProjectIDs.contains(QUuid(record.key))) record.isOfStoredProject = false;
        const auto body = bodyForNow(record, stored->bundle);
        if (!body) co_return;
        record.body = *body;
    }
    auto before = std::exchange(stored, std::nullopt); // without an answer nobody knows
    if (record.route == projectsCreate.path)
        co_await sendCreation(account, record, stop);
    else if (record.route == projectMessagesAppend.path)
        co_await sendMessages(account, record, stop);
    else
        co_await post(account, record, stop);
    stored = std::move(before);
    if (stored) applyRecord(stored->bundle, record);
}

Task<> RecordDelivery::loadProjectsForLateRecords(AccountStorage& account, std::stop_token stop)
{
    ProjectBundleResponse stored;
    try {
        stored = co_await account.loadProjects(stop);
    } catch (const std::exception& error) {
        if (maySucceedLater(error)) throw;
        co_return; // nobody can tell: better an old record than none
    }
    std::vector<ChallengeRecord> challenges;
    try {
        if (hasNews(withWaiting(stored, account.queue.records()), m_memory.projects,
                account.storedProjectIDs))
            challenges = co_await account.loadChallengeRecords(stop);
    } catch (const std::exception&) {
        // What waits isn't held up for them. They come with the next news.
    }
    const auto& waiting = account.queue.records();
    awaitNumbers(account.unloadedSessions, waiting);
    // Else the next change here would be made to what is out of date, and stored over the new.
    if (lacksProjectOfTalk(stored, waiting, m_memory.atWork))
        account.storedProjectIDs.erase(m_memory.atWork.selection()->projectID); // it is new again
    else if (account.isCurrent() && !account.queue.holds(StorageKind::UserData))
        showNews(account, std::move(challenges), stored);
    for (const auto& project : stored.projects) account.storedProjectIDs.insert(project.id);
    account.projectsForLateRecords = {std::move(stored), m_services.clock.now()};
}

// The server adds a creation's steps to those that it has, so that old ones would come back: a
// project that is stored gets them only if it has none.
Task<> RecordDelivery::sendCreation(
    AccountStorage& account, UnsentRecord record, std::stop_token stop)
{
    auto body = bodyOf(record, projectsCreate);
    const QUuid id = body.project.id;
    bool needsWhole = true;
    if (!body.planItems.empty() && account.storedProjectIDs.contains(id)) {
        body.planItems.clear();
        const auto hasNoPlan = [](const auto& reply) { return reply.planItems.empty(); };
        needsWhole = *co_await account.postAndRead(projectsCreate, body, hasNoPlan, stop);
    }
    if (needsWhole) co_await post(account, record, stop);
    account.storedProjectIDs.insert(id);
}

Task<> RecordDelivery::sendMessages(
    AccountStorage& account, UnsentRecord record, std::stop_token stop)
{
    auto body = bodyOf(record, projectMessagesAppend);
    auto& unloaded = account.unloadedSessions;
    if (unloaded.contains(body.sessionID)) {
        try {
            auto reply = co_await account.post(projectMessagesList, {body.sessionID}, stop);
            auto all = account.allMessages(body.sessionID, std::move(reply.messages));
            if (account.isCurrent())
                m_memory.projects.replaceMessages(std::move(all), body.sessionID);
        } catch (const std::exception& error) {
            if (maySucceedLater(error)) throw; // else what is new is stored without the old
        }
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

Task<> RecordDelivery::clearSessionHistory(
    AccountStorage& account, UnsentRecord record, std::stop_token stop)
{
    return clearList(account, std::move(record), sessionHistoryList,
        &GeminiLiveSessionHistoryEntry::endedAt, sessionHistoryDelete, stop);
}

Task<> RecordDelivery::clearScreenQuestions(
    AccountStorage& account, UnsentRecord record, std::stop_token stop)
{
    return clearList(account, std::move(record), screenQuestionHistoryList,
        &ScreenQuestionHistoryEntry::askedAt, screenQuestionHistoryDelete, stop);
}

// No route deletes a single one, so newer work keeps all of them.
Task<> RecordDelivery::clearWorkflowMemory(
    AccountStorage& account, UnsentRecord record, std::stop_token stop)
{
    if (record.isLate)
        for (const auto& entry : (co_await account.load(workflowMemoryList, stop)).entries)
            if (entry.updatedAt > record.date) co_return;
    co_await post(account, record, stop);
}

Task<> RecordDelivery::sendWorkflowMemory(
    AccountStorage& account, UnsentRecord record, std::stop_token stop)
{
    const auto stored = co_await account.load(workflowMemoryList, stop);
    const auto merged = GeminiLiveWorkflowMemoryStore::mergedEntries(
        bodyOf(record, workflowMemorySync).entries, stored.entries);
    const auto reply = co_await account.post(workflowMemorySync, {merged}, stop);
    if (account.isCurrent() && account.queue.isOnly(record))
        m_callbacks.onWorkflowMemoryLoaded(reply.entries);
}

Task<> RecordDelivery::sendWorkingContext(
    AccountStorage& account, UnsentRecord record, std::stop_token stop)
{
    auto& stored = account.storedWorkingContext;
    stored = co_await account.load(workingContextLoad, stop);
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
    const auto stored = co_await account.load(userProfileLoad, stop);
    auto profile = bodyOf(record, userProfileSync).profile;
    if (stored.profile) profile = withFacts(*stored.profile, profile);
    const auto reply = co_await account.post(userProfileSync, {profile}, stop);
    if (account.isCurrent() && account.queue.isOnly(record))
        m_memory.userProfile.replaceSnapshot(reply.profile.value_or(profile));
}

Task<> RecordDelivery::sendChallenge(
    AccountStorage& account, UnsentRecord record, std::stop_token stop)
{
    const auto challenge = bodyOf(record, challengeSync).record;
    std::optional<ChallengeRecord> newer;
    if (record.isLate)
        for (const auto& other : co_await account.loadChallengeRecords(stop))
            if (other.id == challenge.id && isOlder(challenge, other)) newer = other;
    const auto before = m_memory.challenges.record(challenge.id);
    if (!newer) newer = (co_await account.post(challengeSync, {challenge}, stop)).record;
    const ChallengeRecord stored = newer.value_or(challenge);
    const auto current = m_memory.challenges.record(stored.id);
    if (account.isCurrent() && account.queue.isOnly(record) && current && current == before
        && !isOlder(stored, *current))
        m_memory.challenges.applySyncReply(stored);
    if (account.unstoredLegacyChallenges.erase(challenge.id)
        && account.unstoredLegacyChallenges.empty())
        removeLegacyChallenges(account.userID);
}
