#include "RecordDelivery.h"

#include "LateRecords.h"

using namespace StorageRoutes;
using namespace std::chrono_literals;

const std::vector<RecordDelivery::Way> RecordDelivery::ways = {
    {userDataClear.path, &AccountStorage::projects, "Failed to clear all user data"},
    {projectsCreate.path, &AccountStorage::projects, "Failed to sync project"},
    {projectsUpdate.path, &AccountStorage::projects, "Failed to sync project details"},
    {projectsDelete.path, &AccountStorage::projects, "Failed to delete project"},
    {projectSessionsCreate.path, &AccountStorage::projects, "Failed to sync project session"},
    {projectMessagesAppend.path, &AccountStorage::projects, "Failed to sync project messages",
        &RecordDelivery::sendMessages},
    {projectPlanUpdate.path, &AccountStorage::projects, "Failed to sync project plan"},
    {projectLiveRunsStart.path, &AccountStorage::projects, "Failed to sync project live run"},
    {projectLiveRunsEnd.path, &AccountStorage::projects, "Failed to sync project live run end"},
    {sessionHistorySync.path, &AccountStorage::sessionHistory, "Failed to sync session history",
        &RecordDelivery::sendSessionHistory},
    {sessionHistoryDelete.path, &AccountStorage::sessionHistory,
        "Failed to delete server session history entry"},
    {sessionHistoryClear.path, &AccountStorage::sessionHistory,
        "Failed to clear server session history"},
    {screenQuestionHistorySync.path, &AccountStorage::screenQuestions,
        "Failed to sync screen question history", &RecordDelivery::sendScreenQuestion},
    {screenQuestionHistoryDelete.path, &AccountStorage::screenQuestions,
        "Failed to delete server screen question history entry"},
    {screenQuestionHistoryClear.path, &AccountStorage::screenQuestions,
        "Failed to clear server screen question history"},
};

namespace {

// They belong between what was before and what comes after.
bool clearsAll(const UnsentRecord& record) { return record.route.endsWith("/clear"); }

// Whether nothing is left of what `older` is about, when `record` is stored.
bool removes(const UnsentRecord& record, const UnsentRecord& older)
{
    if (record.route == userDataClear.path) return true;
    if (clearsAll(record)) return older.route.section('/', 0, 0) == record.route.section('/', 0, 0);
    return record.route.endsWith("/delete") && older.key == record.key;
}

bool isRefused(const AccountStorage& account, const UnsentRecord& record)
{
    return std::ranges::count(account.refusedRecords, record.id, &UnsentRecord::id);
}

void awaitNumbers(UnloadedSessions& sessions, const UnsentRecord& record)
{
    try {
        const auto body = bodyOf(record, projectMessagesAppend);
        sessions.add({{.id = body.sessionID}});
        sessions.addMessages(body.sessionID, body.messages);
    } catch (const JsonError&) {
        // Whoever sends it tells.
    }
}

// Its project could not be made yet.
bool waitsForProject(const AccountStorage& account, const UnsentRecord& record)
{
    if (account.storedProjectIDs.contains(QUuid(record.key))) return false;
    return std::ranges::any_of(account.refusedRecords, [&](const UnsentRecord& refused) {
        return refused.route == projectsCreate.path && refused.key == record.key
            && refused.id != record.id && record.route != projectsCreate.path
            && record.route != projectsDelete.path;
    });
}

}

void RecordDelivery::add(AccountStorage& account, const char* route, QByteArray body, QUuid about)
{
    const UnsentRecord record{.account = account.userID,
        .route = route,
        .body = std::move(body),
        .key = about.toString(),
        .date = m_clock.now(),
        .isOfStoredProject = account.storedProjectIDs.contains(about)};
    m_unsent.add(record);
    if (account.restoring.isRunning()) account.newRecordIDs.insert(record.id);
    if (m_isDrafting)
        account.draftIDs.push_back(record.id);
    else
        enqueue(account, record);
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
    account.mayRestore = false;
    m_unsent.removeAll(account.userID);
    add(account, userDataClear, {});
}

void RecordDelivery::enqueue(AccountStorage& account, UnsentRecord record, bool isOld)
{
    const auto way =
        std::ranges::find_if(ways, [&](const Way& way) { return record.route == way.route; });
    if (way == ways.end()) return;
    const auto shared = std::make_shared<UnsentRecord>(std::move(record));
    StorageQueue::Job job{.failureText = way->failureText,
        .run = [this, &account, &way = *way, shared](
                   std::stop_token stop) { return deliver(account, way, shared, stop); },
        .isOld = isOld};
    if (way->route == userDataClear.path)
        account.clearUserData(std::move(job));
    else
        (account.*(way->queue)).add(std::move(job));
}

Task<> RecordDelivery::deliver(AccountStorage& account, const Way& way,
    std::shared_ptr<UnsentRecord> record, std::stop_token stop)
{
    // Somebody has deleted meanwhile what it is about.
    if (record->isRefused && !isRefused(account, *record)) co_return;
    try {
        if (waitsForProject(account, *record)) co_return repeatLater(account, *record);
        if (co_await bringUpToDate(account, way, *record, stop))
            co_await (this->*way.send)(account, *record, stop);
    } catch (const std::exception& error) {
        if (stop.stop_requested()) throw;
        record->isLate = true;
        account.projectsForLateRecords = nullptr;
        if (isWorthRepeating(error)) throw;
        if (isTroubleOfService(error)) {
            if (clearsAll(*record)) throw ServiceInTrouble(error.what());
            repeatLater(account, *record);
        } else {
            forget(account, *record);
        }
        throw;
    }
    onStored(account, *record);
}

Task<bool> RecordDelivery::bringUpToDate(
    AccountStorage& account, const Way& way, UnsentRecord& record, std::stop_token stop)
{
    if (way.queue != &AccountStorage::projects || clearsAll(record)) co_return true;
    if (!record.isLate) {
        account.projectsForLateRecords = nullptr;
        co_return true;
    }
    auto& stored = account.projectsForLateRecords;
    try {
        if (!stored)
            stored = co_await account.postAndRead(
                projectsList, {}, [](auto bundle) { return bundle; }, stop);
    } catch (const std::exception& error) {
        if (isWorthRepeating(error) || isTroubleOfService(error)) throw;
        co_return true; // nobody can tell: better an old record than none
    }
    auto body = bodyForNow(record, *stored);
    if (body) record.body = std::move(*body);
    co_return body.has_value();
}

void RecordDelivery::forget(AccountStorage& account, const UnsentRecord& record)
{
    m_unsent.remove(record.id);
    std::erase_if(account.refusedRecords, [&](const auto& each) { return each.id == record.id; });
}

void RecordDelivery::onStored(AccountStorage& account, const UnsentRecord& record)
{
    forget(account, record);
    if (record.route == projectsCreate.path) account.storedProjectIDs.insert(QUuid(record.key));
    // Those that were refused before are older.
    for (const UnsentRecord& refused : std::vector(account.refusedRecords))
        if (removes(record, refused)) forget(account, refused);
}

void RecordDelivery::repeatLater(AccountStorage& account, UnsentRecord& record)
{
    record.isLate = true;
    if (!std::exchange(record.isRefused, true)) account.refusedRecords.push_back(record);
    if (account.repeating.isRunning()) return;
    account.repeating.start([this, &account](std::stop_token stop) -> Task<> {
        co_await m_clock.sleep(60s, stop);
        for (const auto& refused : account.refusedRecords) enqueue(account, refused, true);
    });
}

void RecordDelivery::restore(AccountStorage& account, std::vector<Promise<bool>> formerEnds)
{
    const Promise<bool> restored;
    account.startAfter(restored);
    // However it ends
    const std::shared_ptr<void> end(nullptr, [restored](void*) { restored.resolve(true); });
    account.restoring.start([this, &account, formerEnds, end](std::stop_token stop) -> Task<> {
        for (const auto& formerEnd : formerEnds) co_await formerEnd.result(stop);
        auto records = co_await m_unsent.load(account.userID, stop);
        if (!account.mayRestore) co_return;
        std::erase_if(records,
            [&](const UnsentRecord& record) { return account.newRecordIDs.contains(record.id); });
        for (const auto& record : records) {
            // How many messages are before them may have changed.
            if (record.route == projectMessagesAppend.path)
                awaitNumbers(account.unloadedSessions, record);
            enqueue(account, record, true);
        }
        if (account.isCurrent()) showWaiting(records, m_memory);
    });
}

// How each is sent

Task<> RecordDelivery::sendText(AccountStorage& account, UnsentRecord record, std::stop_token stop)
{
    co_await account.postText(record.route, record.body, stop);
}

Task<> RecordDelivery::sendMessages(
    AccountStorage& account, UnsentRecord record, std::stop_token stop)
{
    auto body = bodyOf(record, projectMessagesAppend);
    auto& unloaded = account.unloadedSessions;
    if (unloaded.contains(body.sessionID)) {
        auto reply = co_await account.post(projectMessagesList, {body.sessionID}, stop);
        auto all = unloaded.take(body.sessionID, std::move(reply.messages));
        if (account.isCurrent()) m_memory.projects.replaceMessages(std::move(all), body.sessionID);
    }
    unloaded.renumber(body.messages);
    co_await account.post(projectMessagesAppend, body, stop);
}

Task<> RecordDelivery::sendSessionHistory(
    AccountStorage& account, UnsentRecord record, std::stop_token stop)
{
    // The reply is the whole list. What was changed since comes with a later one.
    const auto isWanted = [&account] {
        return account.isCurrent() && account.sessionHistory.isLast();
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
    if (account.isCurrent() && account.screenQuestions.isLast())
        m_memory.screenQuestions.merge(reply.entries);
}
